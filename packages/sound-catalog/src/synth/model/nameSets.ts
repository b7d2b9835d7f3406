/*
 * Keeps the names of waveforms and filter modes as lists, which give the types, and as sets, which
 * check values at run time. The clamp functions return a known name unchanged and the fallback for
 * anything else.
 */
import { FILTER_MODES, type FilterMode } from "../../effects/effectKinds.ts";

export const SYNTH_WAVEFORMS = ["sine", "saw", "square", "triangle"] as const;
export type SynthWaveform = (typeof SYNTH_WAVEFORMS)[number];

export const SYNTH_LFO_WAVEFORMS = ["sine", "triangle", "saw", "square", "sampleHold"] as const;
export type SynthLfoWaveform = (typeof SYNTH_LFO_WAVEFORMS)[number];

// Sets of unknown: they are asked about values of any kind.
export const WAVEFORM_LOOKUP: ReadonlySet<unknown> = new Set(SYNTH_WAVEFORMS);
export const FILTER_MODE_LOOKUP: ReadonlySet<unknown> = new Set(FILTER_MODES);
export const LFO_WAVEFORM_LOOKUP: ReadonlySet<unknown> = new Set(SYNTH_LFO_WAVEFORMS);

/**
 * Names must match exactly: "Saw" gives the fallback, and so does "sampleHold", which only LFOs
 * have.
 */
export function clampWaveform(value: unknown, fallback: SynthWaveform): SynthWaveform {
  return WAVEFORM_LOOKUP.has(value) ? (value as SynthWaveform) : fallback;
}

export function clampFilterMode(value: unknown, fallback: FilterMode): FilterMode {
  return FILTER_MODE_LOOKUP.has(value) ? (value as FilterMode) : fallback;
}
