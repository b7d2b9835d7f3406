export * from "./bridgeFactory.ts";
export { getAudioEngineHealth, getPlaybackBridge, markMonitorPathCold, requestForcedWire } from "./engineSession.ts";
export * from "./followInstrumentInstalls.ts";
export * from "./idlePreload.ts";
export * from "./monitorTracks.ts";
export * from "./playbackOutput.ts";
export * from "./preparePlaybackSession.ts";
export * from "./projectSwitch.ts";
export { serializePlaybackWork } from "./serialWork.ts";
export { collectPlayableNotesByTrack, hasPlayableContent, listPlayableTrackIds } from "./songToPrepare.ts";
export {
  ensurePlaybackEngine,
  ensureSidecarAudioEngine,
  isSidecarAudioEngineUnavailableError,
  SidecarAudioEngineUnavailableError,
} from "./startEngine.ts";
