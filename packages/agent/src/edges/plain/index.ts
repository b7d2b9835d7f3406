// biome-ignore-all lint/performance/noReExportAll: the page's first script gets every channel that there is

export * from "./audioImport.ts";
export * from "./audioRecording.ts";
export * from "./audioSidecar.ts";
export * from "./generatedAudio.ts";
export * from "./identity.ts";
export * from "./launch.ts";
export * from "./mediaExport.ts";
export * from "./plainEdge.ts";
export type * from "./plainEdges.ts";
export * from "./support.ts";
export * from "./updates.ts";
export * from "./userPreferences.ts";
export * from "./userPresets.ts";
export * from "./window.ts";
