export * from "./analysisCache.ts";
export * from "./audioFileTypes.ts";
export * from "./importAudioFile.ts";
export * from "./mediaErrors.ts";
export * from "./peakCache.ts";
export * from "./registerAudioImportIpc.ts";
export * from "./registerAudioRecordingIpc.ts";
export * from "./writeFilePeaks.ts";
