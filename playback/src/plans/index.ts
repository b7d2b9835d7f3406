export { analyzeSelectedSourcePeak } from "./analysis/analyzeSelectedSourcePeak.ts";
export { type AudioAnalysisServices, audioAnalysisServicesPort } from "./analysis/audioAnalysisServices.ts";
export { AudioAnalysisSessionCache } from "./analysis/audioAnalysisSessionCache.ts";
export { buildAnalysisRenderRequest } from "./analysis/buildAnalysisRenderRequest.ts";
export { leaseAnalysisResources } from "./analysis/leaseAnalysisResources.ts";
export { SongTooLargeError, tooManyNotes } from "./build/planLimits.ts";
export {
  type EngineTrackRouting,
  isSamePreset,
  isSamplerRouting,
  type RoutingBuilder,
  type RoutingRequest,
  routingRequestOf,
  trackRouting,
} from "./build/planRouting.ts";
export { collectNotesByTrack } from "./notes/collectNotesByTrack.ts";
export {
  clipLoopWindowBeats,
  dropNotesStartingIn,
  getLoopReplaceMute,
  isLoopReplaceRecording,
  type LoopReplaceMute,
  setLoopReplaceMute,
} from "./notes/loopReplace.ts";
export { assertSongFits } from "./offline/assertExportFits.ts";
export { buildExportRenderRequest, type ExportRenderOptions } from "./offline/buildExportRenderRequest.ts";
export { listMissingInstruments } from "./offline/listMissingInstruments.ts";
export type { PlaybackClipRecord, PlaybackProjectSnapshot, PlaybackTrackRecord } from "./playbackProjectSnapshot.ts";
export { buildPlaybackProjectSnapshot, type PlaybackProjectState } from "./project/buildPlaybackProjectSnapshot.ts";
export {
  DEFAULT_PLAYBACK_STATE_OWNERS,
  type PlaybackStateOwners,
  pinPlaybackStateOwners,
  readPlaybackStateOwners,
} from "./project/playbackStateOwners.ts";
export {
  playbackTrackRecord,
  playedInstrumentSource,
  resolveTrackPlaybackParams,
  type TrackPlaybackParams,
} from "./project/trackPlaybackParams.ts";
export {
  type DesiredPlaybackRuntime,
  readDesiredPlaybackRuntime,
  snapshotPresetIdsByTrack,
} from "./project/trackProjections.ts";
export { createSamplePathResolver } from "./samplePaths/createSamplePathResolver.ts";
export { waitWhileInstrumentInstalling } from "./samples/missingInstruments.ts";
export {
  readSharedMultiTrackPlayer,
  type SharedMultiTrackPlayer,
  setSharedMultiTrackPlayer,
} from "./sharedMultiTrackPlayer.ts";
export {
  buildEngineSynthPatch,
  buildSynthVoiceLayer,
  type OscillatorBufferIds,
  withOscillatorBufferIds,
} from "./synth/engineSynthPatch.ts";
export { resolveTrackSynthPatch, type SynthSource } from "./synth/trackSynthPatch.ts";
