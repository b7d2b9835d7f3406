export * from "./audioSidecarEvents.ts";
export * from "./channelFamilies.ts";
export * from "./createDesktopBridge.ts";
export * from "./cryptoPolyfill.ts";
export * from "./diagnosticChannel.ts";
export * from "./mediaDevices.ts";
export type * from "./pageChannel.ts";
export * from "./startBridge.ts";
