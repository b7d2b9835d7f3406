import type { SynthModDestinationId, SynthModSourceId, TrackEffectKind } from "@corvane/sound-catalog";
import type { EffectLayoutTable } from "../engine/effectLayout.ts";
import type { PlanContinuity } from "../plan/envelope.ts";
import type { AudioHostError } from "./sidecarError.ts";
import type { AUDIO_ENGINE_ABI_VERSION } from "./version.ts";

/**
 * The state of the host, as an answer and as the event "diagnostics". The page ignores a record with one wrong field,
 * and null is wrong unless it is named here: what the host can't tell, it leaves out.
 */
export interface SidecarDiagnostics
  extends SidecarDeviceDiagnostics,
    SidecarTransportDiagnostics,
    SidecarCommandDiagnostics,
    SidecarLoadDiagnostics {
  engineReady: boolean;
  configured?: boolean;
  negotiation: {
    requestedVersion: number;
    acceptedVersion: typeof AUDIO_ENGINE_ABI_VERSION | null;
    minimumSupportedVersion: typeof AUDIO_ENGINE_ABI_VERSION;
    maximumSupportedVersion: typeof AUDIO_ENGINE_ABI_VERSION;
    backendMode: "native";
    error: AudioHostError | null;
  };
  lastError: AudioHostError | null;
  /** Of the open device's rate, or left out. */
  effectLayout?: EffectLayoutTable;
  /** Linear; 1 is full scale. */
  peakOutput: number;
  rmsOutput: number;
  calibrationActive: boolean;
  sampleBufferCount?: number;
  tracks?: SidecarTrackDiagnostics[];
  /** The track named by "set_diagnostics_focus"; 0 for none. */
  diagnosticsFocusTrackId?: number;
  /** Of one voice that sounds on the focused track. */
  synthModulation?: SynthModulationDiagnostics;
  preview?: { startId: number; state: "idle" | "waiting" | "playing" };
}

export interface SidecarDeviceDiagnostics {
  deviceOpen: boolean;
  deviceName: string | null;
  deviceId?: string | null;
  sampleRate: number;
  /** Null when the device was opened without asking for a rate. */
  requestedSampleRate?: number | null;
  engineSampleRate?: number | null;
  bufferFrames: number;
  estimatedOutputLatencyMs?: number;
  channels: number;
  inputDroppedFrames?: number;
}

/** Where on the timeline a take's first sound belongs; below 0 when that is before the timeline begins. */
export interface TakeStart {
  seconds: number;
  beat: number;
  /** At which that beat is counted. Another one may have been set since. */
  tempoBpm?: number;
}

export interface SidecarTransportDiagnostics {
  playing: boolean;
  transportSeconds?: number;
  transportBeats?: number;
  /** Null until the song plays under a take, which may begin with the count-in. */
  takeStart?: TakeStart | null;
  /** The clock that scheduled commands are timed by. */
  scheduleClockSeconds?: number;
  /** Each plan of the host gets a pair; the applied one catches up with the prepared one. */
  playbackPlanPreparedEpochSerial?: number;
  playbackPlanPreparedGeneration?: number;
  playbackPlanAppliedEpochSerial?: number;
  playbackPlanAppliedGeneration?: number;
  playbackPlanLastReplace?: PlanContinuity | null;
  planInstallCount?: number;
  planInstallLastMs?: number;
  planInstallPeakMs?: number;
  retireDeferralCount?: number;
  /** Starts that waited for their plan, and those that were given up since it never came. */
  fencedPlayDeferrals?: number;
  playIntentsDropped?: number;
  mailboxSupersedes?: number;
}

export interface SidecarCommandDiagnostics {
  lastCommandBatchSequence?: number;
  acceptedCommandTotal?: number;
  droppedCommandTotal?: number;
  droppedCommandCount?: number;
  commandBacklogOverflowCount?: number;
  lateScheduledCommandCount?: number;
  pendingScheduledCommandCount?: number;
  queuedScheduledCommandCount?: number;
  maxScheduledCommandCount?: number;
  scheduledCommandGroups?: { scheduleGroupId: string; pendingCount: number }[];
  activeSamplerVoiceCount?: number;
  activeSynthVoiceCount?: number;
  /** Those of the playing project alone. */
  activePlaybackSamplerVoiceCount?: number;
  activePlaybackSynthVoiceCount?: number;
  rejectedNoteOnCount?: number;
  failedNoteOnCommandCount?: number;
  stolenVoiceCount?: number;
}

/** Times are of one audio block. */
export interface SidecarLoadDiagnostics {
  /** Audio blocks so far. */
  processCount: number;
  underrunCount: number;
  overloadCount?: number;
  callbackLockMissCount?: number;
  nonFiniteOutputCount?: number;
  emergencyClampCount?: number;
  renderBudgetMs?: number;
  currentProcessMs?: number;
  peakProcessMs?: number;
  p95ProcessMs?: number;
  p99ProcessMs?: number;
  /** The part of the budget that is used, from 0 to 1. */
  processUtilization?: number;
  voiceRenderMs?: number;
  effectRenderMs?: number;
  spectrumRenderMs?: number;
  busRenderMs?: number;
  commandDrainMs?: number;
  mixSegmentCount?: number;
  peakMixSegmentCount?: number;
  effectiveEffectCount?: number;
  routedEffectCount?: number;
  tailActiveCount?: number;
  renderCostTopTracks?: {
    trackId: number;
    renderMs: number;
    voiceRenderMs: number;
    effectRenderMs: number;
    spectrumRenderMs: number;
  }[];
  renderCostTopEffects?: { trackId: number; slot: number; kind: TrackEffectKind | null; renderMs: number }[];
}

/** Exactly this many values, bin i at 40 · e^(i / 127 · ln 500) Hz, in dB. */
export const EFFECT_SPECTRUM_BINS = 128;

export interface SidecarTrackDiagnostics {
  trackId: number;
  peak: number;
  rms: number;
  active: boolean;
  enabledEffectCount: number;
  effectiveRenderCost: number;
  /** By effect kind number - 1, all nine kinds. */
  effectSpectrumDb?: (number[] | null)[];
  /** Older hosts report four of the kinds here instead. */
  spectrumDb?: number[];
  filterSpectrumDb?: number[];
  eqSpectrumDb?: number[];
  distortionSpectrumDb?: number[];
  /** Reductions are positive. */
  gainReductionDb?: number;
  compressorInputDb?: number;
  limiterInputDb?: number;
  limiterGainReductionDb?: number;
  renderMs?: number;
  voiceRenderMs?: number;
  effectRenderMs?: number;
  spectrumRenderMs?: number;
  effectSlotRenderMs?: number[];
}

export interface SynthEnvelopeDiagnostics {
  stage: "idle" | "delay" | "attack" | "decay" | "sustain" | "release";
  /** Of the stage, from 0 to 1. */
  progress: number;
  level: number;
}

export interface SynthModulationDiagnostics {
  trackId: number;
  voiceId: number;
  filterEnabled: boolean;
  sources: Record<SynthModSourceId, number>;
  /** From 0 to 1. */
  lfoPhases: [lfo1: number, lfo2: number];
  envelopes: Record<"amp" | "env2" | "env3", SynthEnvelopeDiagnostics>;
  /** What the voice sounds with, every route applied. */
  destinations: Record<
    | "filterCutoffHz"
    | "filterQ"
    | "oscAPitchCents"
    | "oscBPitchCents"
    | "oscALevel"
    | "oscBLevel"
    | "subLevel"
    | "noiseLevel"
    | "ampLevel"
    | "pan"
    | "oscAWaveformPosition"
    | "oscBWaveformPosition",
    number
  >;
  targetAmounts: Record<SynthModDestinationId, number>;
}
