export { importAudioFileToTrack, runImportAudioCommand } from "./audioImport/importAudioFileToTrack.ts";
export { useAudioImport } from "./audioImport/useAudioImport.ts";
export {
  abortAudioCapture,
  checkAudioRecordingAvailable,
  commitAudioCaptureClip,
  startAudioCapture,
} from "./bridge/audioCaptureClient.ts";
export { pickAndImportAudio, requestUnreferencedAssetGc } from "./bridge/audioImportClient.ts";
export {
  createFileBrowserClient,
  type FileBrowserClient,
  getFileBrowserBridge,
} from "./bridge/fileBrowserClient.ts";
export { publicMediaErrorMessage } from "./bridge/mediaErrorMessages.ts";
export {
  type BrowserDragFile,
  endBrowserFileDrag,
  lastPathSegment,
  parseBrowserDragPayload,
  startBrowserFileDrag,
} from "./drops/browserFileDrag.ts";
export { fileRemedies } from "./drops/draggedFiles.ts";
export { dispatchDriverDrop, driverDropTargetMissing, useDriverDropListener } from "./drops/driverDrops.ts";
export { pathForDroppedFile } from "./drops/droppedFilePaths.ts";
export type { DropTrackMetrics } from "./drops/planDropPreview.ts";
export {
  type FileDropZoneProps,
  type LocateDropPoint,
  useArrangementFileDrop,
} from "./drops/useArrangementFileDrop.tsx";
export { useDocumentFileDropGuard } from "./drops/useDocumentFileDropGuard.ts";
export { explainUnusableSounds } from "./export/assessAudioExportReadiness.ts";
export { ExportMenu } from "./export/ExportMenu.tsx";
export { exportCommands, loadExportAudioSettings } from "./export/exportAndTell.ts";
export { exportTrackMidi } from "./export/exportMidi.ts";
export {
  cancelMediaExport,
  exportKindForAction,
  type MediaExportOutcome,
  onExportCommitting,
  PROJECT_CHANGED_MESSAGE,
  runMediaExport,
} from "./export/mediaExportClient.ts";
export { buildMixRenderPlan, buildStemRenderPlans, listMissingExportInstruments } from "./export/renderPlans.ts";
export { settleChanges, settleEdits } from "./export/settleProject.ts";
export { chooseDevices, chooseDevicesAndTell, isInstrumentComing, nearestPreset } from "./import/chooseDevices.ts";
export type { ImportFile } from "./import/importFiles.ts";
export { countImport, countPickedImport, isImporting, waitForImports } from "./import/importSession.ts";
export { snapBeatToGrid } from "./import/importTargets.ts";
export { type ImportTarget, type PlannedFile, planImportPlacements } from "./import/planImportPlacements.ts";
export { type SampleLoadOutcome, type SampleTargets, useFileBrowserImport } from "./import/useFileBrowserImport.ts";
export { discardImportedSamples, type ImportedSample, importSampleFiles } from "./samples/importSampleFiles.ts";
export { beginSoundChoice, type SoundChoice } from "./samples/soundChoices.ts";
export { type DroppedSamples, type SampleDropState, useSampleDrop } from "./samples/useSampleDrop.ts";
export { type SampleImport, useSampleImport } from "./samples/useSampleImport.ts";
