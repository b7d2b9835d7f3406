export * from "./device/deviceBootstrap.ts";
export type * from "./playbackBridge.ts";
export * from "./player/multiTrackPlayer.ts";
export * from "./player/playerTrackState.ts";
export * from "./player/playerTracks.ts";
