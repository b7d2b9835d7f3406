import type { Fields } from "../../effects/fields.ts";
import { deepFreeze } from "../../record.ts";
import { clampBoolean, clampNumber } from "../model/clamp.ts";
import { DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID, isKnownSynthOscillatorSampleId } from "../model/curatedSamples.ts";
import { clampWaveform } from "../model/nameSets.ts";
import {
  defaultSynthOscillatorSource,
  type SynthOscillatorSampleSource,
  type SynthOscillatorSource,
  type SynthOscillatorSynthSource,
} from "../model/oscillator.ts";
import { curatedSynthSampleReference, type SynthSampleReference } from "../model/sampleReference.ts";
import { clampWaveformPosition, waveformPositionFromLegacyWaveform } from "../model/waveformPosition.ts";
import { normalizeSynthSampleReference } from "./normalizeSampleReference.ts";

/** What an oscillator plays that is switched to a sample without a word about which. */
export const DEFAULT_SAMPLE_SOURCE: SynthOscillatorSampleSource = deepFreeze({
  mode: "sample",
  sampleRef: curatedSynthSampleReference(DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID),
  rootMidiNote: 60,
  pitchTracking: true,
});

const SAMPLE_WINDOW_MAX = { startMs: 5000, endMs: 5000, fadeInMs: 500, fadeOutMs: 500 } as const;
type SampleWindowField = keyof typeof SAMPLE_WINDOW_MAX;
const SAMPLE_WINDOW_FIELDS = Object.keys(SAMPLE_WINDOW_MAX) as SampleWindowField[];

/** A value that is no object gives the fallback as it is. */
export function normalizeOscillatorSource(input: unknown, fallback: SynthOscillatorSource): SynthOscillatorSource {
  if (typeof input !== "object" || input === null) return fallback;
  const given = input as Fields;
  return given.mode === "sample"
    ? normalizeSampleSource(given, fallback.mode === "sample" ? fallback : DEFAULT_SAMPLE_SOURCE)
    : normalizeSynthSource(given, fallback.mode === "synth" ? fallback : defaultSynthOscillatorSource());
}

/** Only the sample, its root note and its pitch tracking fall back: a window belongs to the sample it was cut for. */
export function normalizeSampleSource(
  given: Fields,
  fallback: SynthOscillatorSampleSource,
): SynthOscillatorSampleSource {
  const reference = legacySampleReference(given.sampleId) ?? given.sampleRef ?? fallback.sampleRef;
  return {
    mode: "sample",
    sampleRef: normalizeSynthSampleReference(reference),
    rootMidiNote: clampNumber(given.rootMidiNote, 0, 127, fallback.rootMidiNote),
    pitchTracking: clampBoolean(given.pitchTracking, fallback.pitchTracking),
    ...sampleWindow(given),
    playbackMode: given.playbackMode === "gate" ? "gate" : "oneShot",
  };
}

/** The start, end and fades that are given, each within its range. */
export function sampleWindow(given: Fields): Partial<Record<SampleWindowField, number>> {
  const window: Partial<Record<SampleWindowField, number>> = {};
  for (const field of SAMPLE_WINDOW_FIELDS) {
    if (given[field] !== undefined) window[field] = clampNumber(given[field], 0, SAMPLE_WINDOW_MAX[field], 0);
  }
  return window;
}

/** Older patches name their sample by a bare id. */
export function legacySampleReference(sampleId: unknown): SynthSampleReference | undefined {
  if (typeof sampleId !== "string" || sampleId === "") return undefined;
  return isKnownSynthOscillatorSampleId(sampleId)
    ? curatedSynthSampleReference(sampleId)
    : { kind: "unavailableLegacy", legacySampleId: sampleId };
}

function normalizeSynthSource(given: Fields, fallback: SynthOscillatorSynthSource): SynthOscillatorSynthSource {
  return {
    mode: "synth",
    waveformPosition: clampWaveformPosition(givenPosition(given), fallback.waveformPosition),
  };
}

/** Older patches name a waveform in place of its position. */
function givenPosition({ waveformPosition, waveform }: Fields): unknown {
  if (waveformPosition !== undefined || waveform === undefined) return waveformPosition;
  return waveformPositionFromLegacyWaveform(clampWaveform(waveform, "saw"));
}
