export { AudioSidecarService } from "./audioSidecarService.ts";
export { startAwakeTimeout } from "./awakeTimeout.ts";
export { isAudioHostDown } from "./isAudioHostDown.ts";
export { type LocateContext, locateContextOf, nativeProgramCommand, resolveNativeProgram } from "./nativeProgram.ts";
export { allocateOfflineRenderOutputPath } from "./paths/offlineOutputPath.ts";
export { AUDIO_RECORDING_CAPTURE_DIR_NAME, resolveAudioRecordingAllowedRoots } from "./paths/recordingCapturePath.ts";
export { resolveSampleAssetAllowedPath, SampleAssetPathError } from "./paths/sampleAssetPath.ts";
export { registerAudioSidecarIpc } from "./registerAudioSidecarIpc.ts";
export {
  beforeAudioHostEnds,
  endAudioSidecarService,
  existingAudioSidecarService,
  getAudioSidecarService,
  setAudioSidecarSurroundings,
  shutdownAudioSidecarService,
} from "./sharedService.ts";
export {
  type AssetCatalog,
  inferProjectAssetExtension,
  type ListedAssets,
  listReviewedAssets,
  recordSoundAuthoringMetric,
  resolveVerifiedProjectAsset,
} from "./verifiedProjectAsset.ts";
