import { fieldsOf } from "../../effects/fields.ts";
import { clampBoolean, clampNumber } from "../model/clamp.ts";
import {
  defaultOscillatorParams,
  type SynthOscillatorParams,
  type SynthOscillatorUnison,
} from "../model/oscillator.ts";
import { clampInteger } from "./clampInteger.ts";
import { normalizeOscillatorSource } from "./normalizeOscillatorSource.ts";
import { normalizeLastSampleSource, normalizeLastSynthWaveformPosition } from "./oscillatorMemory.ts";

export function normalizeSynthOscillatorParams(
  input: unknown,
  fallback: SynthOscillatorParams = defaultOscillatorParams(),
): SynthOscillatorParams {
  const given = fieldsOf(input);
  const source = normalizeOscillatorSource(given.source, fallback.source);
  const lastSynthWaveformPosition = normalizeLastSynthWaveformPosition(given, source, fallback);
  const lastSampleSource = normalizeLastSampleSource(given, source, fallback);
  return {
    enabled: clampBoolean(given.enabled, fallback.enabled),
    source,
    // A key without a value would make the patch refused wherever it must be complete.
    ...(lastSynthWaveformPosition !== undefined && { lastSynthWaveformPosition }),
    ...(lastSampleSource && { lastSampleSource }),
    level: clampNumber(given.level, 0, 1, fallback.level),
    octave: clampInteger(given.octave, -2, 2, fallback.octave),
    coarseSemitones: clampInteger(given.coarseSemitones, -48, 48, fallback.coarseSemitones),
    fineCents: clampNumber(given.fineCents, -100, 100, fallback.fineCents),
    unison: normalizeOscillatorUnison(given.unison, fallback.unison),
  };
}

export function normalizeOscillatorUnison(input: unknown, fallback: SynthOscillatorUnison): SynthOscillatorUnison {
  const given = fieldsOf(input);
  return {
    voices: clampInteger(given.voices, 1, 8, fallback.voices),
    detuneCents: clampNumber(given.detuneCents, 0, 100, fallback.detuneCents),
    spread: clampNumber(given.spread, 0, 1, fallback.spread),
  };
}
