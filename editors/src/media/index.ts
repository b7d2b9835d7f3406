export * from "./audioImport/importAudioFileToTrack.ts";
export * from "./audioImport/useAudioImport.ts";
export * from "./bridge/audioCaptureClient.ts";
export * from "./bridge/audioImportClient.ts";
export * from "./bridge/fileBrowserClient.ts";
export * from "./bridge/mediaErrorMessages.ts";
export * from "./drops/browserFileDrag.ts";
export * from "./drops/draggedFiles.ts";
export { dispatchDriverDrop, driverDropTargetMissing, useDriverDropListener } from "./drops/driverDrops.ts";
export { pathForDroppedFile } from "./drops/droppedFilePaths.ts";
export type { DropTrackMetrics } from "./drops/planDropPreview.ts";
export * from "./drops/useArrangementFileDrop.tsx";
export * from "./drops/useDocumentFileDropGuard.ts";
export { ExportMenu } from "./export/ExportMenu.tsx";
export { exportCommands, loadExportAudioSettings } from "./export/exportAndTell.ts";
export { type ExportOutcome, runTrackBounceExport } from "./export/exportAudio.ts";
export { exportTrackMidi } from "./export/exportMidi.ts";
export {
  cancelMediaExport,
  exportKindForAction,
  type MediaExportOutcome,
  onExportCommitting,
  runMediaExport,
} from "./export/mediaExportClient.ts";
export { notifyExportResult } from "./export/notifyExportResult.ts";
export { buildMixRenderPlan, buildStemRenderPlans } from "./export/renderPlans.ts";
export * from "./import/chooseDevices.ts";
export type * from "./import/importFiles.ts";
export * from "./import/importFilesIntoArrangement.ts";
export * from "./import/importTargets.ts";
export * from "./import/planImportPlacements.ts";
export * from "./import/useFileBrowserImport.ts";
export * from "./samples/importSampleFiles.ts";
export * from "./samples/soundChoices.ts";
export * from "./samples/useSampleDrop.ts";
export * from "./samples/useSampleImport.ts";
