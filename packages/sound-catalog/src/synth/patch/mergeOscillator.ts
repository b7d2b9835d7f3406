import type { Fields } from "../../fields.ts";
import {
  defaultSynthOscillatorSource,
  type SynthOscillatorParams,
  type SynthOscillatorSampleSource,
  type SynthOscillatorSource,
} from "../model/oscillator.ts";
import type { SynthOscillatorSourceUpdate, SynthOscillatorUpdate } from "../model/synthPatchUpdate.ts";
import { clampWaveformPosition } from "../model/waveformPosition.ts";
import { normalizeSynthOscillatorParams } from "./normalizeOscillator.ts";
import { DEFAULT_SAMPLE_SOURCE, normalizeOscillatorSource } from "./normalizeOscillatorSource.ts";
import { normalizeSampleSourceMemory, resolveLastSynthWaveformPosition } from "./oscillatorMemory.ts";
import { pickDefined } from "./pickDefined.ts";

/** The oscillator after the update; what is unusable in it leaves the base's value. */
export function mergeSynthOscillatorParams(
  base: SynthOscillatorParams,
  update?: SynthOscillatorUpdate | null,
): SynthOscillatorParams {
  if (!update) return normalizeSynthOscillatorParams(base);
  const { source: left } = base;
  const lastPosition = left.mode === "synth" ? left.waveformPosition : resolveLastSynthWaveformPosition(base);
  const merged = {
    ...base,
    ...pickDefined(update),
    source: mergeOscillatorSource(left, update.source, lastPosition, base.lastSampleSource),
    // Both memories are given; normalising keeps the one that the new source has a use for.
    lastSynthWaveformPosition: clampWaveformPosition(update.lastSynthWaveformPosition, lastPosition),
    lastSampleSource:
      normalizeSampleSourceMemory(update.lastSampleSource) ?? (left.mode === "sample" ? left : base.lastSampleSource),
    unison: { ...base.unison, ...pickDefined(update.unison ?? {}) },
  };
  return normalizeSynthOscillatorParams(merged, base);
}

/**
 * The source after the update, in the mode that the update names or else in the one it had. A change of mode returns to
 * what is remembered of the other, except that a newly named sample starts afresh.
 */
export function mergeOscillatorSource(
  base: SynthOscillatorSource,
  update: SynthOscillatorSourceUpdate | null | undefined,
  lastPosition: number,
  lastSample: SynthOscillatorSampleSource | undefined,
): SynthOscillatorSource {
  if (!update) return base;
  const changes: Fields = pickDefined(update);
  if ((update.mode ?? base.mode) === "sample") {
    const remembered = changes.sampleRef === undefined ? lastSample : undefined;
    const from = base.mode === "sample" ? base : remembered;
    return normalizeOscillatorSource({ ...from, ...changes, mode: "sample" }, from ?? DEFAULT_SAMPLE_SOURCE);
  }
  // The position falls back instead of being merged in, or it would win over a waveform that the update names.
  const from = base.mode === "synth" ? base : defaultSynthOscillatorSource(lastPosition);
  return normalizeOscillatorSource({ ...changes, mode: "synth" }, from);
}
