export { AudioAnalysisPortError, audioAnalysisCanceled } from "./analysis/audioAnalysisPortError.ts";
export { desktopAudioAnalysisPort } from "./analysis/desktopAudioAnalysisPort.ts";
export {
  hasAudioHostBridge,
  listAudioInputDevices,
  listAudioOutputDevices,
  loadAudioIoPreferences,
  type OutputIoPreferences,
  readOutputIoPreferences,
  saveAudioIoPreferences,
} from "./client/audioIo.ts";
export { createBridgeSidecarTransport } from "./client/bridgeSidecarTransport.ts";
export { isHostExitedEvent, isHostRestartedEvent } from "./client/hostEvents.ts";
export { SidecarClient } from "./client/sidecarClient.ts";
export { secondsPerBar, secondsPerBeat, secondsPerFeltBeat } from "./commands/beatDurations.ts";
export { CommandBatchQueue, type CommandBatchResult, type SendOptions } from "./commands/commandBatchQueue.ts";
export { buildAudioEngineConfig } from "./commands/engineConfig.ts";
export type { PlaybackAudioRequest } from "./commands/playbackAudioRequest.ts";
export { buildSamplerParamCommands, type SamplerParam } from "./commands/samplerParams.ts";
export type { ScheduleTimes } from "./commands/scheduleTimes.ts";
export { effectKindLabel } from "./diagnostics/effectKindLabel.ts";
export { bindEngineDiagnostics, getEngineDiagnostics, useEngineSampleRate } from "./diagnostics/engineDiagnostics.ts";
export { PlanApplyLagTracker } from "./diagnostics/planApplyLag.ts";
export {
  buildTrackEffectDescriptors,
  ENGINE_EFFECT_SLOTS,
  masterOutputLimiterDescriptor,
} from "./effects/effectDescriptors.ts";
export {
  isNoteDivision,
  nearestNoteDivision,
  noteDivisionSeconds,
  syncedDelaySeconds,
} from "./effects/noteDivisions.ts";
export { effectsLatencyFrames } from "./effects/trackLatency.ts";
export { AUDIO_IO_LATENCY_PRESETS, estimateOutputLatencyMs, formatDeviceStatusLine } from "./health/deviceStatus.ts";
export { DropoutWindow } from "./health/dropoutWindow.ts";
export {
  type EngineHealth,
  evaluateEngineHealth,
  isSameEngineHealth,
  PLAYBACK_START_FAILED_TITLE,
  shouldPublishEngineHealth,
} from "./health/engineHealth.ts";
export { exportEngineState } from "./health/exportEngineState.ts";
export { MockSidecarTransport } from "./inPageHost/mockSidecarTransport.ts";
export type { PageRequest, SidecarMessage, SidecarTransport } from "./sidecarTransport.ts";
export { clampStartToLoop, isPlaybackStartIgnored } from "./transport/loopStart.ts";
export { audioClockNow, resumePageAudioClock, tryGetPageAudioClock } from "./transport/pageAudioClock.ts";
export {
  bindPlaybackControls,
  getPlaybackControls,
  type NotesByTrack,
  type PlaybackControls,
  type PlaybackNote,
  type PlaybackPlanNotesMode,
  type PresetAuditionOptions,
} from "./transport/playbackControls.ts";
export { bindPlayheadClock, readPlayheadBeats } from "./transport/playheadClock.ts";
export { resolvePlayStartPosition, resolveStopPlayheadPosition } from "./transport/playheadRules.ts";
export {
  type InstrumentDownload,
  ownStartOf,
  type PlaybackReadiness,
  type PlaybackStartPhase,
  transportSlice,
  transportStore,
} from "./transport/transportSlice.ts";
export { buildTransportSnapshot, type TransportSnapshot } from "./transport/transportSnapshot.ts";
