export { engineRestartNotice, subscribeEngineRestartEvents } from "./health/engineRestarts.ts";
export type { PendingPlaybackTrack } from "./plan/pendingTracks.ts";
export type { PlanInstallReport } from "./plan/planSender.ts";
export type { BridgeResult, PlaybackBridge, UtilityToneRequest } from "./playbackBridge.ts";
export { auditionPreset } from "./player/auditionPreset.ts";
export { getSharedMultiTrackPlayer, MultiTrackPlayer, readEngineBeats } from "./player/multiTrackPlayer.ts";
export { getDiagnosticsSnapshot, normalizeEngineDiagnostics } from "./player/playerDiagnostics.ts";
export type { InstrumentLoadFailure } from "./player/playerTracks.ts";
export { createPlaybackBridge, SidecarPlaybackBridge } from "./sidecarPlaybackBridge.ts";
