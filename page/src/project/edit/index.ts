// The clip of a take is as long as any that is made for its text.
export { lengthForScript as scriptTakeLengthBeats } from "../read/notes/clipLength.ts";
export {
  type AgentRevertOutcome,
  describeRevert,
  isOverwritten,
  mayOverwrite,
  queueAgentRevert,
  refreshAfterRevert,
} from "./agentRevert.ts";
export { markAgentProjectChangeSeen, trackChangeDisposition } from "./analytics/changeDisposition.ts";
export { trackLiveRecordingCommit, trackManualMidiEdit } from "./analytics/midiEditAnalytics.ts";
export { applyClipUpdate } from "./clips/applyClipUpdate.ts";
export {
  type AudioTrimMode,
  nudgeAudioTrimEdge,
  setAudioSourceDurationOps,
  setAudioSourceStartOps,
  slipAudioSourceOps,
  trimAudioClipByDuration,
  trimAudioClipLeftOps,
  trimAudioClipOps,
  trimAudioClipRightOps,
} from "./clips/audioTrims.ts";
export { keepFadeOut } from "./clips/clearSpanOps.ts";
export { commitActiveScript, writeClipScript } from "./clips/commitClipScript.ts";
export { copyOfClip, cutClip, duplicateClip, findPastePlace, type PastePlace, pasteClip } from "./clips/copyClip.ts";
export { createMidiClip } from "./clips/createMidiClip.ts";
export {
  bringCursorToChosenClip,
  endOfClips,
  findClipAt,
  moveCursorToStartOf,
  readCursorPlace,
  startOfClips,
} from "./clips/cursorPlace.ts";
export { isFadeCut, tellOfCoveredClips } from "./clips/cutFades.ts";
export { deleteClip } from "./clips/deleteClip.ts";
export {
  beatMeantBy,
  cutToSongStart,
  EARLIEST_HIT_SECONDS,
  earlyBeats,
  isCutOut,
  isOnGrid,
  isStray,
} from "./clips/earlyHit.ts";
export { ensureEditableClip } from "./clips/ensureEditableClip.ts";
export { beatsToRoomFor, findFreeClipStart } from "./clips/findFreeClipStart.ts";
export {
  goOnWithClip,
  onClipMade,
  openClip,
  placeCursorAt,
  reopenInsteadOf,
} from "./clips/openClip.ts";
export { splitClip } from "./clips/splitClip.ts";
export { applyClipOpsToList } from "./importing/applyClipOpsToList.ts";
export {
  commitRecordedAudioClip,
  durationSecondsToBeats,
  type PlacedAudioClip,
} from "./importing/commitRecordedAudioClip.ts";
export { ImportOpsBuilder } from "./importing/ImportOpsBuilder.ts";
export type { ImportBasis } from "./importing/importBasis.ts";
export {
  type ImportContent,
  type ImportedAudio,
  importedClipLengthBeats,
  importedContentName,
  type MidiContent,
  toClipAssetReference,
} from "./importing/importedContent.ts";
export { type ImportTiming, resolveImportTiming } from "./importing/importTiming.ts";
export { lastImportedBelow, type PlacedPart, planAudioImport, planMidiImport } from "./importing/planImports.ts";
export { type ImportedClips, importTracksAndClips, type TracksAndClipsPlan } from "./importing/runImportPlan.ts";
export {
  decideMidiImportPrompt,
  decideMidiImportTiming,
  type MidiImportSplitPreference,
} from "./midiImport/decideMidiImport.ts";
export { exportMidiTracksZip } from "./midiImport/exportMidiTracksZip.ts";
export { leftTooEarly } from "./midiImport/leftTooEarly.ts";
export { useMidiImportDecision } from "./midiImport/useMidiImportDecision.tsx";
export { useMidiUpload } from "./midiImport/useMidiUpload.ts";
export { type HistoryApplied, onHistoryApplied } from "./runHistoryStep.ts";
export { persistTransportStopModes, setTrackAutomationMode } from "./tracks/automationModes.ts";
export {
  addFirstTrack,
  createAudioTrack,
  createFirstTrack,
  createMidiTrack,
  nextAudioTrackName,
} from "./tracks/createTrack.ts";
export { deleteTrack } from "./tracks/deleteTrack.ts";
export { duplicateTrack, duplicateTracks } from "./tracks/duplicateTrack.ts";
export { clearRecordArms, noteAgentArms, setTrackRecordArmed, toggleTrackRecordArm } from "./tracks/recordArming.ts";
export { setTrackColor, updateTrack } from "./tracks/updateTrack.ts";
export { isRestoringHistory, redoLastChange, undoLastChange } from "./undoRedo.ts";
export { noteUserPlace, type UserPlace } from "./userPlace.ts";
