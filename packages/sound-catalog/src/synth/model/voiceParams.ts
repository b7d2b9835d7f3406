/*
 * Turns input of unknown shape into a complete voice or into a partial update, and merges the two.
 * The flat fields follow one rule set, and the two envelopes have their own normalizers. Merging
 * lays the update over the base and sends the result through the full normalizer, so what comes
 * out is complete and in range. The constants are frozen deeply because they are shared: the
 * default voice is also the fallback for normalizing and the preset for sine.
 */
import { choiceRule, type FieldValues, normalizeFields } from "../../fieldRules.ts";
import { fieldsOf } from "../../fields.ts";
import { deepFreeze, isRecord } from "../../record.ts";
import {
  normalizeAmpEnvelopeUpdate,
  normalizeFilterEnvelopeUpdate,
  normalizeSynthAmpEnvelope,
  normalizeSynthFilterEnvelope,
  type SynthEnvelope,
  type SynthFilterEnvelope,
} from "./envelopes.ts";
import { SYNTH_WAVEFORMS, type SynthWaveform } from "./nameSets.ts";
import { SYNTH_FILTER_FIELDS, SYNTH_MASTER_LEVEL } from "./synthFields.ts";

/**
 * The filter and gain rules are the patch's own, so a voice and a patch accept the same ranges and
 * share these defaults.
 */
export const SYNTH_VOICE_FIELDS = {
  waveform: choiceRule(SYNTH_WAVEFORMS, "sine"),
  filterEnabled: SYNTH_FILTER_FIELDS.enabled,
  filterMode: SYNTH_FILTER_FIELDS.mode,
  filterCutoffHz: SYNTH_FILTER_FIELDS.cutoffHz,
  filterQ: SYNTH_FILTER_FIELDS.q,
  gain: SYNTH_MASTER_LEVEL,
};

/**
 * A synth track's sound from before there were patches. Projects still hold it, and choosing one of the plain waveform
 * presets writes it.
 */
export interface SynthVoiceParams extends Readonly<FieldValues<typeof SYNTH_VOICE_FIELDS>> {
  readonly filterEnvelope: SynthFilterEnvelope;
  readonly ampEnvelope: SynthEnvelope;
}

/**
 * The envelopes are taken out and added again as partial ones, since a plain Partial would still
 * demand a whole envelope once one is named.
 */
export type SynthVoiceParamsUpdate = Partial<Omit<SynthVoiceParams, "ampEnvelope" | "filterEnvelope">> & {
  readonly ampEnvelope?: Partial<SynthEnvelope>;
  readonly filterEnvelope?: Partial<SynthFilterEnvelope>;
};

/**
 * Written out in full instead of being derived from the rules, so a default changed there has to
 * be changed here as well.
 */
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

/**
 * Complete voices, not differences from the default. Normalizing never looks here: a voice that
 * says only saw gets the default's closed-off settings such as a disabled filter, not the saw
 * preset's enabled one at 3500 Hz.
 */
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
  const given = fieldsOf(input);
  const fallback = DEFAULT_SYNTH_VOICE_PARAMS;
  // The gain is taken out so that it can be put back after the envelopes, which gives the result
  // the same key order as the default voice.
  const { gain, ...settings } = normalizeFields(SYNTH_VOICE_FIELDS, given, fallback);
  return {
    ...settings,
    filterEnvelope: normalizeSynthFilterEnvelope(given.filterEnvelope, fallback.filterEnvelope),
    ampEnvelope: normalizeSynthAmpEnvelope(given.ampEnvelope, fallback.ampEnvelope),
    gain,
  };
}

/** The usable part of a partial voice: names and switches that say nothing valid are left out, numbers are limited. */
export function normalizeSynthVoiceParamsUpdate(input: unknown): SynthVoiceParamsUpdate {
  // Input that is no record, such as the string "saw", is an update that changes nothing.
  if (!isRecord(input)) return {};
  // Both calls give undefined when nothing usable remains, and the spreads below then add no key
  // at all.
  const ampEnvelope = normalizeAmpEnvelopeUpdate(input.ampEnvelope);
  const filterEnvelope = normalizeFilterEnvelopeUpdate(input.filterEnvelope);
  // Normalizing fills in each field, so the filter below has to find those that were really given.
  // A number stays if the input has the field, even when its value had to be replaced: filterQ
  // "wide" gives 0.7. A name or switch stays only if it came through unchanged: waveform "noise"
  // turns into "sine", differs from the input and is left out.
  const settings = Object.entries(normalizeFields(SYNTH_VOICE_FIELDS, input, DEFAULT_SYNTH_VOICE_PARAMS));
  return {
    ...Object.fromEntries(
      settings.filter(([field, value]) =>
        typeof value === "number" ? Object.hasOwn(input, field) : value === input[field],
      ),
    ),
    ...(ampEnvelope && { ampEnvelope }),
    ...(filterEnvelope && { filterEnvelope }),
  };
}

/**
 * The envelopes are spread separately because the outer spread would replace a whole envelope by
 * the few fields of the update. The update covers the base before normalizing, so an unknown
 * waveform in it ends as sine, not as the base's waveform.
 */
export function mergeSynthVoiceParams(
  base: SynthVoiceParams,
  updates?: SynthVoiceParamsUpdate | null,
): SynthVoiceParams {
  // The base is normalized even when there is nothing to merge, so both paths return a new,
  // complete voice.
  if (!updates) return normalizeSynthVoiceParams(base);
  return normalizeSynthVoiceParams({
    ...base,
    ...updates,
    ampEnvelope: { ...base.ampEnvelope, ...updates.ampEnvelope },
    filterEnvelope: { ...base.filterEnvelope, ...updates.filterEnvelope },
  });
}
