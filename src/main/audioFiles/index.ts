export { readAudioAnalysisCache, writeAudioAnalysisCache } from "./analysisCache.ts";
export {
  type AudioImportRepository,
  importAudioFileForProject,
  type ProbedAudioFile,
  probeAudioFileForImport,
  sanitizeClipName,
  storeProbedAudioFile,
} from "./importAudioFile.ts";
export { isIncompleteSound, mapMediaIpcError } from "./mediaErrors.ts";
export { AUDIO_PEAK_CACHE_VERSION, readPeakCacheEntry, writePeakCacheEntry } from "./peakCache.ts";
export { registerAudioImportIpc } from "./registerAudioImportIpc.ts";
export { registerAudioRecordingIpc } from "./registerAudioRecordingIpc.ts";
export { type ProbeSampleFile, writeAudioPeakCacheForFile } from "./writeFilePeaks.ts";
