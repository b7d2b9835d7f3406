import type { SynthPatch, SynthWaveform } from "@corvane/sound-catalog";

/** Who started a voice: the transport, the user's own playing, or a tone such as the metronome's. */
const VOICE_SCOPES = ["playback", "monitor", "utility"] as const;
export type VoiceScope = (typeof VOICE_SCOPES)[number];

export function isOptionalVoiceScope(value: unknown): value is VoiceScope | undefined {
  return value === undefined || VOICE_SCOPES.includes(value as VoiceScope);
}

interface Voice {
  /** The engine's number of the track, not the project's track id. */
  trackId: number;
  /** Unique among the track's live voices of its scope. */
  voiceId: number;
  voiceScope?: VoiceScope;
  pan: number;
}

export interface SamplerEnvelope {
  delayMs: number;
  attackMs: number;
  holdMs: number;
  decayMs: number;
  sustain: number;
  releaseMs: number;
}

export interface SamplerFilter {
  enabled: boolean;
  frequencyHz: number;
  q: number;
}

/** How far something moves a sample's sound. */
interface SamplerDepths {
  pitchCents: number;
  filterCents: number;
}

/** What moves a sample's pitch and filter while it sounds. */
export interface SamplerModulation {
  /** At its top it has its whole effect. It rises fast at first, and falls evenly. */
  envelope?: SamplerEnvelope & SamplerDepths;
  /** They swing as far up as down. */
  lfos?: readonly (SamplerDepths & { delayMs: number; rateHz: number })[];
}

/** One sample of one note. */
export interface SamplerVoiceLayer extends Voice {
  bufferId: number;
  startFrame: number;
  /** Linear, with the note's velocity in it already. */
  gain: number;
  playbackRate: number;
  loopStartFrame: number | null;
  loopEndFrame: number | null;
  envelope: SamplerEnvelope;
  filter: SamplerFilter;
  modulation?: SamplerModulation;
  /** Releases the voice by itself after this time. */
  holdDurationMs?: number;
}

type PatchOscillator = SynthPatch["oscA"];
type SampleSource = Extract<PatchOscillator["source"], { mode: "sample" }>;

export type SynthOscillatorSourceWire =
  | Extract<PatchOscillator["source"], { mode: "synth" }>
  | (Omit<SampleSource, "sampleRef"> & {
      sampleId: string;
      /** The sample's buffer in the host, once it is registered. */
      bufferId?: number;
    });

export type SynthOscillatorWire = Omit<PatchOscillator, "source" | "lastSynthWaveformPosition" | "lastSampleSource"> & {
  source: SynthOscillatorSourceWire;
};

export type SynthLfoWire = Omit<SynthPatch["lfo1"], "syncDivision"> & {
  /** Instead of `rateHz` when the rate follows the tempo. */
  syncPeriodBeats?: number;
};

/** A synthesizer patch as the engine takes it. */
export interface SynthPatchWire extends Omit<SynthPatch["amp"], "envelope"> {
  patchVersion: 2;
  /** Linear gain of the track's instrument level. */
  gain: number;
  masterLevel: number;
  oscA: SynthOscillatorWire;
  oscB: SynthOscillatorWire;
  sub: SynthPatch["sub"];
  noise: Omit<SynthPatch["noise"], "type">;
  lfo1: SynthLfoWire;
  lfo2: SynthLfoWire;
  modMatrix: SynthPatch["modMatrix"];
  /** Absent when the patch's filter is off. */
  filter?: SynthPatch["filter"] & { enabled: true };
  ampEnvelope: SynthPatch["amp"]["envelope"];
  env2: SynthPatch["env2"];
  env3: SynthPatch["env3"];
}

export interface SynthVoiceLayer extends SynthPatchWire, Voice {
  frequencyHz: number;
  pitchMidi: number;
  /** From 0 to 1. */
  velocity: number;
  /** The waveform nearest to oscillator A's shape. */
  waveform: SynthWaveform;
}
