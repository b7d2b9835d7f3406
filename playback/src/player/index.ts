export {
  type BlockedSynthSampleNote,
  bindSynthSampleNoteOnBlockedHandler,
  playbackBridgeFactory,
} from "./bridgeFactory.ts";
export { getAudioEngineHealth, getPlaybackBridge, markMonitorPathCold, requestForcedWire } from "./engineSession.ts";
export { followInstrumentInstalls } from "./followInstrumentInstalls.ts";
export { getIdlePreloadInFlight, productPlaybackIdlePreload, takeIdlePreloadInFlight } from "./idlePreload.ts";
export {
  ensureMonitorTrackReady,
  isMonitorTrackReady,
  prewarmNativeMonitorTrack,
  syncMonitorTrack,
} from "./monitorTracks.ts";
export {
  COUNT_IN_TONE_GROUP,
  refreshPlaybackOutputConfiguration,
  scheduleUtilityTone,
  stopPlaybackSession,
  waitForPlaybackStopCleanup,
} from "./playbackOutput.ts";
export { preparePlaybackSession } from "./preparePlaybackSession.ts";
export { beginProjectSwitchReset, hardResetPlaybackEngine, waitForProjectSwitchReset } from "./projectSwitch.ts";
export { serializePlaybackWork } from "./serialWork.ts";
export { collectPlayableNotesByTrack, hasPlayableContent, listPlayableTrackIds } from "./songToPrepare.ts";
export {
  ensurePlaybackEngine,
  ensureSidecarAudioEngine,
  isSidecarAudioEngineUnavailableError,
  SidecarAudioEngineUnavailableError,
} from "./startEngine.ts";
