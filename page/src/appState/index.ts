export {
  type AppView,
  afterAppViewUpdates,
  batchAppViewUpdates,
  getAppView,
  subscribeAppViewChanges,
} from "./appView.ts";
export {
  type AudioClipTiming,
  type AudioSourceWindowMetrics,
  areAudioWindowsContiguous,
  audioGainLinear,
  audioSourceWindowMetrics,
  type PlacedAudio,
  resolveAudioClipTiming,
  sourceSecondsAtBeat,
  type VisibleAudioWindow,
  visibleAudioWindow,
} from "./audioClipWindows.ts";
export { advanceAudioGeneration } from "./audioProjection.ts";
export { isCursorAtUndoneCopy, readChosen } from "./chosen.ts";
export {
  type CompositionPatch,
  type CompositionSettings,
  DEFAULT_COMPOSITION_SETTINGS,
} from "./compositionSettings.ts";
export { compositionSlice, compositionStore, onCompositionLayoutZoom } from "./compositionSlice.ts";
export { type DetailViewMode, type DetailViewVisibility, detailViewModeOf } from "./detailView.ts";
export {
  assignedInstrumentDisplayId,
  type InstrumentOfTrack,
  instrumentBaseId,
  isUserSampleInstrumentId,
  normalizeInstrumentDisplayId,
  trackInstrumentDisplayId,
} from "./instrumentDisplayId.ts";
export { onPlaybackAssetsReported, reportPlaybackAssets } from "./playbackAssetReport.ts";
export {
  type AppState,
  appStorePort,
  arrangementLayoutPort,
  type ProjectTransport,
  soundNamePort,
  transportPort,
} from "./ports.ts";
export type { ProjectListState } from "./projectList.ts";
export { setProjectReplica } from "./projectReplica.ts";
export {
  type ArrangementCursor,
  type ClipboardClip,
  type CopiedClip,
  chosenClipIdOf,
  type EditorTarget,
  selectionSlice,
  selectionStore,
} from "./selectionSlice.ts";
export { type DesktopPage, type ShellState, shellSlice, shellStore } from "./shellSlice.ts";
export { singleTrackSelection } from "./trackSelection.ts";
