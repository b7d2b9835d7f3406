export { type CalibrationTone, clampToneFrequency, clampToneGain } from "./engine/calibrationTone.ts";
export {
  type AudioEngineCommandBatch,
  type CommandBatchResult,
  SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH,
  staleBatchSequenceMessage,
  validateAudioEngineCommandBatch,
} from "./engine/commandBatch.ts";
export type {
  AudioEngineCommand,
  HeldAutomation,
  InstrumentParamTarget,
  MetronomeClicks,
  SampleBuffer,
  SetTransportCommand,
  ToneWaveform,
  TrackMixParams,
} from "./engine/commands.ts";
export {
  type AudioEngineConfig,
  SIDECAR_DEFAULT_SAMPLE_RATE,
  SIDECAR_ENGINE_MAX_BLOCK_SIZE,
  SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK,
  SIDECAR_ENGINE_MAX_SAMPLE_RATE,
  SIDECAR_ENGINE_MAX_SYNTH_VOICES,
  SIDECAR_ENGINE_MAX_TRACKS,
  SIDECAR_ENGINE_MAX_VOICES,
  SIDECAR_ENGINE_MIN_SAMPLE_RATE,
  validateAudioEngineConfig,
} from "./engine/config.ts";
export { EFFECT_BUS_IDS, type EffectDescriptor } from "./engine/effectDescriptor.ts";
export { effectLatencyFrames, MAX_LOOKAHEAD_FRAMES } from "./engine/effectLatency.ts";
export {
  buildEffectLayoutTable,
  EFFECT_KIND_NUMBERS,
  EFFECT_LAYOUT_KIND_COUNT,
} from "./engine/effectLayout.ts";
export { assertEffectLayoutTables, checkHostEffectLayout } from "./engine/effectLayoutCheck.ts";
export {
  buildLoadedPreviewStart,
  buildNotesPreviewStart,
  buildPreviewStop,
  buildSetPreviewGain,
  PREVIEW_MAX_GAIN,
  type PreviewNote,
  type PreviewStartCommand,
  type PreviewTiming,
} from "./engine/previewCommands.ts";
export type {
  SamplerEnvelope,
  SamplerFilter,
  SamplerModulation,
  SamplerVoiceLayer,
  SynthLfoWire,
  SynthOscillatorSourceWire,
  SynthOscillatorWire,
  SynthPatchWire,
  SynthVoiceLayer,
  VoiceScope,
} from "./engine/voices.ts";
export {
  bitDepthsForFormat,
  DEFAULT_EXPORT_AUDIO_SETTINGS,
  describeExportAudioSettings,
  EXPORT_AUDIO_FORMATS,
  EXPORT_BIT_DEPTHS,
  EXPORT_MP3_BITRATES_KBPS,
  EXPORT_SAMPLE_RATES,
  type ExportAudioFormat,
  type ExportAudioSettings,
  exportAudioFormatLabel,
  exportBitDepthLabel,
  exportBitrateLabel,
  exportSampleRateLabel,
  FLAC_BIT_DEPTHS,
  MP3_SAMPLE_RATES,
  sampleRatesForFormat,
  withExportFormat,
} from "./export/audioSettings.ts";
export {
  lastJsonLine,
  parseRavoEncodeOutput,
  type RavoEncodeEncoding,
  type RavoEncodeRequest,
  type RavoEncodeResult,
  ravoEncodeArgs,
} from "./export/encoderProtocol.ts";
export { type ExportEncoding, exportEncodingFromSettings } from "./export/encoding.ts";
export type { AudioDeviceInfo, OpenDeviceOptions, OpenedDevice } from "./host/audioDevice.ts";
export {
  AUDIO_IO_SAMPLE_RATES,
  type AudioIoBufferFrames,
  type AudioIoPreferences,
  clampRecordingOffsetMs,
  DEFAULT_AUDIO_IO_BUFFER_FRAMES,
  DEFAULT_AUDIO_IO_PREFERENCES,
  isAudioIoBufferFrames,
  isAudioIoSampleRate,
  MAX_RECORDING_OFFSET_MS,
  parseAudioIoPreferencePatch,
  resolveAudioIoPreferences,
} from "./host/audioIoPreferences.ts";
export { SIDECAR_COMMAND_TYPES } from "./host/commandTypes.ts";
export {
  EFFECT_SPECTRUM_BINS,
  type SidecarCommandDiagnostics,
  type SidecarDeviceDiagnostics,
  type SidecarDiagnostics,
  type SidecarLoadDiagnostics,
  type SidecarTrackDiagnostics,
  type SidecarTransportDiagnostics,
  type SynthEnvelopeDiagnostics,
  type SynthModulationDiagnostics,
  type TakeStart,
} from "./host/diagnostics.ts";
export {
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
  RAVO_AUDIO_HOST_AUTH_TOKEN_ENV,
} from "./host/environment.ts";
export type {
  SidecarEvent,
  SidecarEventLine,
  SidecarEventName,
  SidecarEvents,
  SidecarExitedPayload,
  SidecarRestartedPayload,
} from "./host/events.ts";
export type { InputCaptureStopPayload, StartInputCaptureOptions } from "./host/inputCapture.ts";
export {
  AUDIO_HOST_STDERR_MAX_LINE_BYTES,
  AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES,
  buildAuthHandshakeLine,
  buildSidecarRequestLine,
  SIDECAR_MAX_NDJSON_LINE_BYTES,
  type SidecarResponse,
} from "./host/lines.ts";
export { NdjsonLineReader } from "./host/ndjsonLineReader.ts";
export { oggPages } from "./host/oggPages.ts";
export type { SidecarReply, SidecarRequests, SidecarRequestType } from "./host/requests.ts";
export {
  buildProjectAudioContentAssetId,
  EXPORT_SAMPLE_BUFFER_ID_BASE,
  EXPORT_SAMPLE_INSTRUMENT_ID,
  isExportLocalSampleAssetId,
  isExportSampleBufferId,
  isSampleAssetFormat,
  isSampleAssetRegistration,
  isSampleAssetUsage,
  type SampleAssetFormat,
  type SampleAssetRegistration,
  type SampleAssetRegistrationResult,
  type SampleAssetUsage,
  validateSampleAssetRegistration,
} from "./host/sampleAsset.ts";
export type {
  DecodedListeningPcm,
  DecodeListeningPcmOptions,
  NormalizeSoundOptions,
  PreviewLoadFileOptions,
  ProbedSampleFile,
  ProbeSampleFileOptions,
  SampleFilePeaks,
  SidecarPreviewLoadedPayload,
} from "./host/sampleFileJobs.ts";
export {
  type AudioHostError,
  type AudioHostErrorCode,
  AudioSidecarError,
  type AudioSidecarIpcResult,
  INCOMPLETE_SOUND_MESSAGE,
  toAudioSidecarIpcError,
} from "./host/sidecarError.ts";
export {
  AUDIO_ENGINE_ABI_VERSION,
  AUDIO_HOST_REBUILD_COMMAND,
  assertEngineAbiSupported,
  assertProtocolVersionSupported,
  SIDECAR_PROTOCOL_VERSION,
  type SidecarVersionPayload,
  sidecarProtocolMismatchMessage,
} from "./host/version.ts";
export {
  type SidecarAnalyzeOfflineRequest,
  type SidecarOfflineAnalysisTarget,
  validateSidecarAnalyzeOfflineRequest,
} from "./offline/analysis.ts";
export {
  isSidecarOfflineAnalysisResult,
  type SidecarOfflineAnalysisFinding,
  type SidecarOfflineAnalysisMixTrack,
  type SidecarOfflineAnalysisResult,
} from "./offline/analysisResult.ts";
export {
  assertSidecarOfflineOutputWithinLimits,
  estimateSidecarOfflineOutputBytes,
  SIDECAR_OFFLINE_MAX_DURATION_SECONDS,
  SIDECAR_OFFLINE_MAX_OUTPUT_BYTES,
  type SidecarOfflineOutputSize,
  type SidecarOfflineWorkspacePolicy,
  type SidecarRenderOfflineRequest,
  type SidecarRenderOfflineResponse,
  validateSidecarRenderOfflineRequest,
} from "./offline/render.ts";
export {
  resolveSidecarOfflineTailDurationSeconds,
  SIDECAR_OFFLINE_MAX_TAIL_SECONDS,
  type SidecarOfflineTailPolicy,
} from "./offline/tail.ts";
export { effectKindFromPlanTrack, playbackAutomationTargetIdentityKey } from "./plan/automation.ts";
export { resolveEffectInstanceAutomationLanes } from "./plan/effectInstances.ts";
export {
  isPlaybackPlanEnvelope,
  isSidecarPlaybackPlanLifecycleResponsePayload,
  type PlanContinuity,
  type PlanTransportFence,
  type PlaybackPlanAppliedPayload,
  type PlaybackPlanEnvelope,
  playbackPlanEnvelopeOf,
  type SidecarPlaybackPlanLifecycleResponsePayload,
} from "./plan/envelope.ts";
export { PlanFenceTracker } from "./plan/fence.ts";
export {
  playbackPlanAutomationInstrumentMidiLanes,
  playbackPlanAutomationMixLanes,
  playbackPlanContentOffsetClip,
  playbackPlanRestartRegression,
  playbackPlanSimpleSynthClip,
} from "./plan/fixtures.ts";
export {
  PLAYBACK_PLAN_MAX_AUTOMATION_LANES,
  PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE,
  PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK,
  PLAYBACK_PLAN_MAX_DURATION_BEATS,
  PLAYBACK_PLAN_MAX_PAYLOAD_BYTES,
  PLAYBACK_PLAN_MAX_PLAYBACK_RATE,
  PLAYBACK_PLAN_MAX_TOTAL_EVENTS,
  PLAYBACK_PLAN_MAX_VOICE_GROUPS_PER_TRACK,
  PLAYBACK_PLAN_MIN_DURATION_BEATS,
  PLAYBACK_PLAN_MIN_PLAYBACK_RATE,
  PLAYBACK_PLAN_SCHEMA_VERSION,
  PLAYBACK_PLAN_VOICE_ID_STRIDE,
} from "./plan/limits.ts";
export type {
  PlaybackAudioRegionEvent,
  PlaybackAutomationLane,
  PlaybackAutomationPoint,
  PlaybackAutomationTarget,
  PlaybackEventLane,
  PlaybackInstrumentProgram,
  PlaybackPlan,
  PlaybackPlanEvent,
  PlaybackPlanTrack,
  PlaybackSampleHandleRef,
  PlaybackSamplerEvent,
  PlaybackSynthEvent,
  PlaybackTempoMapSegment,
} from "./plan/playbackPlan.ts";
export { clampLayerGain, clampPlaybackRate, playbackRateWithinPlanBounds } from "./plan/ranges.ts";
export { describeEventLaneError } from "./plan/shape.ts";
export { isStableId, sanitizePlanId } from "./plan/stableId.ts";
export {
  assertPlaybackPlanPayloadFits,
  countPlaybackPlanEvents,
  tryValidatePlaybackPlan,
  tryValidatePlaybackPlanContent,
  validatePlaybackPlan,
  validatePlaybackPlanContent,
  validatePlaybackPlanPayloadSize,
  validatePlaybackPlanVoiceDensity,
} from "./plan/validation.ts";
export { isCount, isNonNegativeInteger, isPositiveInteger, isU32, U32_MAX, utf8ByteLength } from "./values.ts";
