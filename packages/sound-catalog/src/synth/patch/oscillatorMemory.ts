import { type Fields, fieldsOf } from "../../fields.ts";
import type { SynthOscillatorParams, SynthOscillatorSampleSource, SynthOscillatorSource } from "../model/oscillator.ts";
import { clampWaveformPosition, SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "../model/waveformPosition.ts";
import { DEFAULT_SAMPLE_SOURCE, legacySampleReference, normalizeSampleSource } from "./normalizeOscillatorSource.ts";

// An oscillator that plays a waveform remembers the sample it left, and one that plays a sample the position it left, so
// that switching back and forth loses nothing.

/** The position at which an oscillator becomes a waveform again. */
export function resolveLastSynthWaveformPosition(
  oscillator: SynthOscillatorParams,
  fallback = SYNTH_WAVEFORM_ANCHOR_POSITIONS.saw,
): number {
  const { lastSynthWaveformPosition, source } = oscillator;
  if (typeof lastSynthWaveformPosition === "number") return clampWaveformPosition(lastSynthWaveformPosition, fallback);
  return source.mode === "synth" ? source.waveformPosition : fallback;
}

export function normalizeLastSynthWaveformPosition(
  input: unknown,
  source: SynthOscillatorSource,
  fallback: SynthOscillatorParams,
): number | undefined {
  if (source.mode === "synth") return source.waveformPosition;
  const { lastSynthWaveformPosition } = fieldsOf(input);
  if (typeof lastSynthWaveformPosition === "number") {
    return clampWaveformPosition(lastSynthWaveformPosition, resolveLastSynthWaveformPosition(fallback));
  }
  return fallback.source.mode === "synth" ? fallback.source.waveformPosition : fallback.lastSynthWaveformPosition;
}

export function normalizeLastSampleSource(
  input: unknown,
  source: SynthOscillatorSource,
  fallback: SynthOscillatorParams,
): SynthOscillatorSampleSource | undefined {
  if (source.mode === "sample") return undefined;
  return (
    normalizeSampleSourceMemory(fieldsOf(input).lastSampleSource) ??
    normalizeSampleSourceMemory(fallback.lastSampleSource)
  );
}

/**
 * A remembered sample in full, since a patch that holds half of one can't be saved as a preset; none when it doesn't
 * say which sample it was.
 */
export function normalizeSampleSourceMemory(value: unknown): SynthOscillatorSampleSource | undefined {
  const given = fieldsOf(value);
  return given.mode === "sample" && namesSample(given)
    ? normalizeSampleSource(given, DEFAULT_SAMPLE_SOURCE)
    : undefined;
}

function namesSample({ sampleRef, sampleId }: Fields): boolean {
  return (sampleRef ?? legacySampleReference(sampleId)) !== undefined;
}
