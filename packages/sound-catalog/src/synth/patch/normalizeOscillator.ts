/*
 * Builds complete oscillator settings from any input, taking what is missing or unusable from a
 * fallback oscillator. The source is settled first, because what the oscillator remembers of its
 * other sources depends on what it plays now.
 */
import { normalizeFields } from "../../fieldRules.ts";
import { fieldsOf } from "../../fields.ts";
import {
  defaultOscillatorParams,
  type SynthOscillatorParams,
  type SynthOscillatorUnison,
} from "../model/oscillator.ts";
import { SYNTH_OSCILLATOR_FIELDS, SYNTH_UNISON_FIELDS } from "../model/synthFields.ts";
import { normalizeOscillatorSource } from "./normalizeOscillatorSource.ts";
import { normalizeLastSampleSource, normalizeLastSynthWaveformPosition } from "./oscillatorMemory.ts";

export function normalizeSynthOscillatorParams(
  input: unknown,
  fallback: SynthOscillatorParams = defaultOscillatorParams(),
): SynthOscillatorParams {
  const given = fieldsOf(input);
  const { enabled, ...settings } = normalizeFields(SYNTH_OSCILLATOR_FIELDS, given, fallback);
  // Both memories below take this settled source, not the given one, so they agree with what the
  // oscillator will really play.
  const source = normalizeOscillatorSource(given.source, fallback.source);
  const lastSynthWaveformPosition = normalizeLastSynthWaveformPosition(given, source, fallback);
  const lastSampleSource = normalizeLastSampleSource(given, source, fallback);
  return {
    enabled,
    source,
    // A key without a value would make the patch refused wherever it must be complete.
    ...(lastSynthWaveformPosition !== undefined && { lastSynthWaveformPosition }),
    ...(lastSampleSource && { lastSampleSource }),
    ...settings,
    unison: normalizeOscillatorUnison(given.unison, fallback.unison),
  };
}

export function normalizeOscillatorUnison(input: unknown, fallback: SynthOscillatorUnison): SynthOscillatorUnison {
  // Input that is no object counts as having no fields and gives the fallback. Voices are limited
  // to a whole number: 8.6 becomes 8.
  return normalizeFields(SYNTH_UNISON_FIELDS, fieldsOf(input), fallback);
}
