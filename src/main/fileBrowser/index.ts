export * from "./driverDrop.ts";
export * from "./fileBrowserError.ts";
export * from "./registerFileBrowserIpc.ts";
export * from "./sources.ts";
export * from "./stageSource.ts";
