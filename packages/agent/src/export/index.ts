export * from "./canonicalMidi.ts";
export * from "./diskFailure.ts";
export * from "./exportableContent.ts";
export * from "./exportReadiness.ts";
export * from "./readinessBinding.ts";
