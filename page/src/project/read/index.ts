export { assetPlayability, onAssetUnavailable } from "./assets/assetPlayability.ts";
export { bindProjectionChangeConsumer } from "./assets/assetPlayabilityTracking.ts";
export { type DrumPad, listDrumPads } from "./assets/drumPads.ts";
export { entityIntentSlice } from "./entityIntentSlice.ts";
export { importedTrackBaseName, sanitizeFileBaseName } from "./midiFiles/fileNames.ts";
export { type MidiImportLayout, midiImportLayout, midiImportTrackParts } from "./midiFiles/importLayout.ts";
export { mergedPartsNotice, midiImportNotices, otherTemposNotice, playsOtherSound } from "./midiFiles/importNotices.ts";
export { notesToMidiFile } from "./midiFiles/notesToMidiFile.ts";
export { hidesCutNotes, lengthAfterScriptEdit, resolveTakeClipLayout } from "./notes/clipLength.ts";
export { clipSourceNotes, getClipProjectedNotes, trackProjectedNotes } from "./notes/clipNotes.ts";
export {
  audioClipWindow,
  type BeatSpan,
  type ClipWindow,
  clipBeatToTimelineBeat,
  clipContentSpan,
  clipTimelineSpan,
  clipToTimelineBeat,
  type MidiClipWindow,
  midiClipWindow,
  midiWindowCoveringNotes,
  timelineToClipBeat,
} from "./notes/clipWindow.ts";
export {
  MIN_PERFORMED_NOTE_BEATS,
  type PerformedNoteView,
  performedClipNotes,
  toClipLocalNotes,
  toTimelineNotes,
  type VisibleNoteView,
  visibleClipNotes,
} from "./notes/noteView.ts";
export { assignPlaybackKeys, type KeyedNote, requireStablePlaybackKey } from "./notes/playbackKeys.ts";
export { MIDI_NOTE_MAX, projectRavoScriptToNotesWithId } from "./notes/projectScript.ts";
export { resolveOccurrenceLines, resolveOccurrences, type StaleOccurrences } from "./notes/resolveOccurrences.ts";
export { type RewrittenScript, rewriteScriptLines } from "./notes/rewriteScriptLines.ts";
export { buildScriptRevision, type NoteAddress, occurrencesAtLines } from "./notes/scriptRevision.ts";
export { getActiveMeter, getActiveTimeSignature } from "./notes/viewMeter.ts";
export {
  type DeviceUpdates,
  type InstrumentAssignment,
  resolveInstrumentAssignment,
} from "./parameters/instrumentChange.ts";
export { beginJointWrite, type JointWrite } from "./parameters/jointWrite.ts";
export type { ParameterDomain, ParameterTarget } from "./parameters/parameterDomain.ts";
export {
  applyParameterEdit,
  beginParameterOverlay,
  cancelParameterOverlay,
  commitParameterInteraction,
  type ParameterCommitResult,
  playParameterAtOnce,
  previewParameterInteraction,
  readTrackMixerValue,
} from "./parameters/parameterInteraction.ts";
export {
  getParameterOverlay,
  type ParameterInteractionState,
  type ParameterOverlay,
  parameterInteractionSlice,
  parameterInteractionStore,
  type TrackParameterOverlays,
} from "./parameters/parameterInteractionSlice.ts";
export {
  type ParameterRuntime,
  parameterRuntime,
  playbackRefresh,
  requestPlaybackRefresh,
} from "./parameters/parameterRuntime.ts";
export { createSidecarAudioClient } from "./parameters/sidecarAudioClient.ts";
export type { NoteOccurrence, NoteValues, ProjectedNote, ScriptRevision } from "./projectedNote.ts";
export {
  type EditorSessionTarget,
  type ProjectionSnapshot,
  projectionSlice,
  projectionStore,
} from "./projectionSlice.ts";
export { endedCrossfadesNotice, recordingsNotice } from "./recordingsNotice.ts";
export { scriptCommitPort } from "./scriptCommitPort.ts";
export { type AgentProjectSnapshot, buildAgentProjectSnapshot } from "./selectors/agentProjectSnapshot.ts";
export {
  useAppViewSelector,
  useAutomationLanes,
  useClip,
  useConfirmedRevision,
  useIsProjectRead,
  useProjectTrackIds,
  useProjectTracks,
  useProjectView,
  useProjectViewSelector,
  useSelectedTrackIds,
  useTrack,
  useTrackAutomationMode,
  useTrackClipIds,
  useTrackClips,
  useWorkingGeneration,
} from "./selectors/appViewHooks.ts";
export { type AutomationGesturePolicy, resolveAutomationGesturePolicy } from "./selectors/automationGesturePolicy.ts";
export { listRecordArmedTrackIds, resolveInputTrackIds, resolvePrimaryInputTrackId } from "./selectors/inputTracks.ts";
export { listProjectAssetReferences, type ProjectAssetReferences } from "./selectors/projectAssetReferences.ts";
export {
  countTrackAutomationLanes,
  isProjectClip,
  isProjectTrack,
  type LanesView,
  listMasterAutomationLaneIds,
  listProjectClips,
  listProjectTrackIds,
  listProjectTracks,
  listTrackAutomationLaneIds,
  listTrackClipIds,
  listTrackClips,
  listTrackSources,
  projectHasContent,
  type TracksView,
} from "./selectors/projectMembership.ts";
export { getProjectView, getWorkingGeneration, type ProjectView, selectProjectView } from "./selectors/projectView.ts";
export {
  clickSelectTrack,
  getSelectedTrackIds,
  resolveGestureTrackIds,
  selectTrack,
} from "./selectors/trackListSelection.ts";
export {
  DEFAULT_TRACK_VOLUME,
  isAudioClip,
  selectInstrumentIdsByTrack,
  selectNotesByTrack,
  type TrackMix,
  trackDeviceKind,
  trackMixOf,
} from "./selectors/trackRecords.ts";
export {
  clampPan,
  dbToFaderPosition,
  FADER_MAX_DB,
  faderPositionToDb,
  faderPositionToDbRaw,
  faderPositionToDisplayDb,
  faderPositionToGain,
  formatDbLabel,
  formatPanLabel,
} from "./settings/faderTaper.ts";
export {
  projectSettingsUpdater,
  useLoopRegionHandlers,
  useProjectSettingsUpdater,
} from "./settings/projectSettingHooks.ts";
