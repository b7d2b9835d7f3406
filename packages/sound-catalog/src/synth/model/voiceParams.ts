import { FILTER_Q_MAX, FILTER_Q_MIN, type FilterMode } from "../../effects/effectKinds.ts";
import { deepFreeze, isRecord } from "../../record.ts";
import { clampBoolean, clampNumber } from "./clamp.ts";
import {
  normalizeAmpEnvelopeUpdate,
  normalizeFilterEnvelopeUpdate,
  normalizeSynthAmpEnvelope,
  normalizeSynthFilterEnvelope,
  type SynthEnvelope,
  type SynthFilterEnvelope,
} from "./envelopes.ts";
import { clampFilterMode, clampWaveform, FILTER_MODE_LOOKUP, type SynthWaveform, WAVEFORM_LOOKUP } from "./nameSets.ts";

/**
 * A synth track's sound from before there were patches. Projects still hold it, and choosing one of the plain waveform
 * presets writes it.
 */
export interface SynthVoiceParams {
  readonly waveform: SynthWaveform;
  readonly filterEnabled: boolean;
  readonly filterMode: FilterMode;
  readonly filterCutoffHz: number;
  readonly filterQ: number;
  readonly filterEnvelope: SynthFilterEnvelope;
  readonly ampEnvelope: SynthEnvelope;
  readonly gain: number;
}

export type SynthVoiceParamsUpdate = Partial<Omit<SynthVoiceParams, "ampEnvelope" | "filterEnvelope">> & {
  readonly ampEnvelope?: Partial<SynthEnvelope>;
  readonly filterEnvelope?: Partial<SynthFilterEnvelope>;
};

export const DEFAULT_SYNTH_VOICE_PARAMS: SynthVoiceParams = deepFreeze({
  waveform: "sine",
  filterEnabled: false,
  filterMode: "lowpass",
  filterCutoffHz: 4000,
  filterQ: 0.7,
  filterEnvelope: { amountOctaves: 0, attackMs: 5, decayMs: 400, sustain: 0.5, releaseMs: 150 },
  ampEnvelope: { delayMs: 0, attackMs: 8, decayMs: 300, sustain: 0.7, releaseMs: 150 },
  gain: 0.2,
});

export const SYNTH_WAVEFORM_VOICE_PARAMS: Readonly<Record<SynthWaveform, SynthVoiceParams>> = deepFreeze({
  sine: DEFAULT_SYNTH_VOICE_PARAMS,
  saw: {
    waveform: "saw",
    filterEnabled: true,
    filterMode: "lowpass",
    filterCutoffHz: 3500,
    filterQ: 1,
    filterEnvelope: { amountOctaves: 2, attackMs: 5, decayMs: 400, sustain: 0.3, releaseMs: 150 },
    ampEnvelope: { delayMs: 0, attackMs: 10, decayMs: 200, sustain: 0.6, releaseMs: 150 },
    gain: 0.18,
  },
  square: {
    waveform: "square",
    filterEnabled: true,
    filterMode: "lowpass",
    filterCutoffHz: 2000,
    filterQ: 0.7,
    filterEnvelope: { amountOctaves: 1.5, attackMs: 5, decayMs: 300, sustain: 0.4, releaseMs: 120 },
    ampEnvelope: { delayMs: 0, attackMs: 12, decayMs: 250, sustain: 0.5, releaseMs: 200 },
    gain: 0.16,
  },
  triangle: {
    waveform: "triangle",
    filterEnabled: true,
    filterMode: "lowpass",
    filterCutoffHz: 4000,
    filterQ: 0.5,
    filterEnvelope: { amountOctaves: 1, attackMs: 8, decayMs: 500, sustain: 0.5, releaseMs: 200 },
    ampEnvelope: { delayMs: 0, attackMs: 15, decayMs: 400, sustain: 0.6, releaseMs: 250 },
    gain: 0.2,
  },
});

/** A complete voice. What is missing comes from the default voice, whatever the waveform. */
export function normalizeSynthVoiceParams(input: unknown): SynthVoiceParams {
  const given = isRecord(input) ? input : {};
  const fallback = DEFAULT_SYNTH_VOICE_PARAMS;
  return {
    waveform: clampWaveform(given.waveform, fallback.waveform),
    filterEnabled: clampBoolean(given.filterEnabled, fallback.filterEnabled),
    filterMode: clampFilterMode(given.filterMode, fallback.filterMode),
    filterCutoffHz: clampCutoff(given.filterCutoffHz),
    filterQ: clampQ(given.filterQ),
    filterEnvelope: normalizeSynthFilterEnvelope(given.filterEnvelope, fallback.filterEnvelope),
    ampEnvelope: normalizeSynthAmpEnvelope(given.ampEnvelope, fallback.ampEnvelope),
    gain: clampGain(given.gain),
  };
}

/** The usable part of a partial voice: names and switches that say nothing valid are left out, numbers are limited. */
export function normalizeSynthVoiceParamsUpdate(input: unknown): SynthVoiceParamsUpdate {
  if (!isRecord(input)) return {};
  const ampEnvelope = normalizeAmpEnvelopeUpdate(input.ampEnvelope);
  const filterEnvelope = normalizeFilterEnvelopeUpdate(input.filterEnvelope);
  return {
    ...(WAVEFORM_LOOKUP.has(input.waveform) && { waveform: input.waveform as SynthWaveform }),
    ...(typeof input.filterEnabled === "boolean" && { filterEnabled: input.filterEnabled }),
    ...(FILTER_MODE_LOOKUP.has(input.filterMode) && { filterMode: input.filterMode as FilterMode }),
    ...(Object.hasOwn(input, "filterCutoffHz") && { filterCutoffHz: clampCutoff(input.filterCutoffHz) }),
    ...(Object.hasOwn(input, "filterQ") && { filterQ: clampQ(input.filterQ) }),
    ...(Object.hasOwn(input, "gain") && { gain: clampGain(input.gain) }),
    ...(ampEnvelope && { ampEnvelope }),
    ...(filterEnvelope && { filterEnvelope }),
  };
}

export function mergeSynthVoiceParams(
  base: SynthVoiceParams,
  updates?: SynthVoiceParamsUpdate | null,
): SynthVoiceParams {
  if (!updates) return normalizeSynthVoiceParams(base);
  return normalizeSynthVoiceParams({
    ...base,
    ...updates,
    ampEnvelope: { ...base.ampEnvelope, ...updates.ampEnvelope },
    filterEnvelope: { ...base.filterEnvelope, ...updates.filterEnvelope },
  });
}

function clampCutoff(value: unknown): number {
  return clampNumber(value, 20, 18000, DEFAULT_SYNTH_VOICE_PARAMS.filterCutoffHz);
}

function clampQ(value: unknown): number {
  return clampNumber(value, FILTER_Q_MIN, FILTER_Q_MAX, DEFAULT_SYNTH_VOICE_PARAMS.filterQ);
}

function clampGain(value: unknown): number {
  return clampNumber(value, 0, 1, DEFAULT_SYNTH_VOICE_PARAMS.gain);
}
