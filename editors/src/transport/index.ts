export * from "./commands/sharedTransport.ts";
export type * from "./commands/transportCommand.ts";
export * from "./controls/applyDesktopAudioIoPreferences.ts";
export * from "./engine/initPlaybackEngine.ts";
export * from "./run/samplerReadiness.ts";
export * from "./run/startWaitLabel.ts";
