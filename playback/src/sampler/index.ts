export type { ResolveSamplePath, SamplePathRequest } from "./hostSamples/hostSamples.ts";
export { sampleBufferRegistry } from "./hostSamples/sampleBufferRegistry.ts";
export {
  isProjectAssetRegistration,
  type ProjectAssetRegistration,
  type RegisterSampleAsset,
  type SampleRegistration,
  type SampleRegistrationResult,
} from "./hostSamples/sampleRegistration.ts";
export { sidecarSampleAssetId } from "./hostSamples/sidecarSampleAssetId.ts";
export {
  MultisampledInstrument,
  type SamplerPlanNote,
  takeUnusedSidecarSampleAssets,
} from "./instrument/multisampledInstrument.ts";
export type { SamplerPlanLayer } from "./instrument/noteLayers.ts";
export type { SamplerNoteRouting } from "./instrument/samplerVoices.ts";
export type { SampleShape } from "./instrument/sampleShape.ts";
export { adoptWhilePlaying, bindAdoptWhilePlayingRefresher, createAdoptWhilePlayingRefresher } from "./liveAdoption.ts";
export { macroToSeconds, midiToFrequencyHz, planNoteVelocity } from "./noteValues.ts";
export {
  bindPlaybackAudioRefresh,
  type PlaybackRefreshResult,
  requestPlaybackAudioRefresh,
} from "./playbackRefresh.ts";
export { registerProjectAudioAssets, registerProjectSampleAssetWithHost } from "./projectAudio/registerProjectAudio.ts";
export {
  curatedSynthSampleSource,
  curatedSynthSampleUrl,
  materializeCuratedSynthSample,
} from "./synth/curatedSynthSamples.ts";
export {
  assetIdOfSampleKey,
  SynthSampleBufferRegistry,
  type SynthSampleContext,
  synthSampleBufferKey,
} from "./synth/synthSampleBufferRegistry.ts";
