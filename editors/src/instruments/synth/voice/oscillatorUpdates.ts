import { curatedSynthSampleSource } from "@corvane/playback/sampler";
import {
  SYNTH_CURATED_SOURCE_CATALOG,
  SYNTH_WAVEFORM_ANCHOR_POSITIONS,
  type SynthOscillatorParams,
  type SynthOscillatorSampleSource,
  type SynthOscillatorSource,
  type SynthOscillatorSourceUpdate,
  type SynthOscillatorUpdate,
  type SynthPatch,
} from "@corvane/sound-catalog";

export type OscillatorKey = "oscA" | "oscB";

/** The whole oscillator, with the change: what is stored may be no more than a layer over a preset. */
export function oscillatorWith(
  oscillator: SynthOscillatorParams,
  { source, unison, ...change }: SynthOscillatorUpdate,
): SynthOscillatorUpdate {
  const isSameMode = source !== undefined && (source.mode ?? oscillator.source.mode) === oscillator.source.mode;
  return {
    ...oscillator,
    ...change,
    source: isSameMode
      ? ({ ...oscillator.source, ...source } as SynthOscillatorSourceUpdate)
      : (source ?? oscillator.source),
    unison: { ...oscillator.unison, ...unison },
  };
}

/** An oscillator that is switched on can be heard. */
export const switchOscillator = ({ enabled, level }: SynthOscillatorParams): SynthOscillatorUpdate =>
  enabled ? { enabled: false } : { enabled: true, ...(level <= 0 && { level: 0.5 }) };

/** Returns to what the oscillator played in that mode; nothing when it is in it. */
export function switchSourceMode(
  { source, lastSampleSource, lastSynthWaveformPosition }: SynthOscillatorParams,
  mode: SynthOscillatorSource["mode"],
): SynthOscillatorUpdate | undefined {
  if (source.mode === mode) return undefined;
  if (source.mode === "synth") {
    return {
      lastSynthWaveformPosition: source.waveformPosition,
      source: lastSampleSource ?? curatedSynthSampleSource(SYNTH_CURATED_SOURCE_CATALOG[0]!.id),
    };
  }
  const waveformPosition = lastSynthWaveformPosition ?? SYNTH_WAVEFORM_ANCHOR_POSITIONS.sine;
  return { source: { mode: "synth", waveformPosition } };
}

/** The whole patch: a change to a part of it can take nothing away. */
export const patchWithoutSampleEnd = (patch: SynthPatch, key: OscillatorKey): SynthPatch => ({
  ...patch,
  [key]: { ...patch[key], source: { ...patch[key].source, endMs: undefined } },
});

/** A built-in sample in place of the one that plays, cut and faded as that was. */
export function curatedSourceInPlaceOf(sampleId: string, source: SynthOscillatorSource): SynthOscillatorSampleSource {
  const chosen = curatedSynthSampleSource(sampleId);
  if (source.mode !== "sample") return chosen;
  const { startMs, endMs, fadeInMs, fadeOutMs } = source;
  return { ...chosen, startMs, endMs, fadeInMs, fadeOutMs };
}
