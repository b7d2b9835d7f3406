import { defaultsOf, type FieldValues, normalizeField, normalizeFields } from "../../fieldRules.ts";
import type { Fields } from "../../fields.ts";
import { deepFreeze } from "../../record.ts";
import { DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID, isKnownSynthOscillatorSampleId } from "../model/curatedSamples.ts";
import { clampWaveform } from "../model/nameSets.ts";
import {
  defaultSynthOscillatorSource,
  type SynthOscillatorSampleSource,
  type SynthOscillatorSource,
  type SynthOscillatorSynthSource,
} from "../model/oscillator.ts";
import { curatedSynthSampleReference, type SynthSampleReference } from "../model/sampleReference.ts";
import { SYNTH_SAMPLE_FIELDS, SYNTH_SAMPLE_PLAYBACK_MODE, SYNTH_SAMPLE_WINDOW_FIELDS } from "../model/synthFields.ts";
import { clampWaveformPosition, waveformPositionFromLegacyWaveform } from "../model/waveformPosition.ts";
import { normalizeSynthSampleReference } from "./normalizeSampleReference.ts";

/** What an oscillator plays that is switched to a sample without a word about which. */
export const DEFAULT_SAMPLE_SOURCE: SynthOscillatorSampleSource = deepFreeze({
  mode: "sample",
  sampleRef: curatedSynthSampleReference(DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID),
  ...defaultsOf(SYNTH_SAMPLE_FIELDS),
});

/** A stored root note may lie between two keys, and sounds there. */
const STORED_SAMPLE_FIELDS = {
  ...SYNTH_SAMPLE_FIELDS,
  rootMidiNote: { ...SYNTH_SAMPLE_FIELDS.rootMidiNote, isWhole: false },
};

const SAMPLE_WINDOW_FIELDS = Object.keys(SYNTH_SAMPLE_WINDOW_FIELDS) as (keyof typeof SYNTH_SAMPLE_WINDOW_FIELDS)[];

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
    ...normalizeFields(STORED_SAMPLE_FIELDS, given, fallback),
    ...sampleWindow(given),
    playbackMode: normalizeField(SYNTH_SAMPLE_PLAYBACK_MODE, given.playbackMode),
  };
}

/** The start, end and fades that are given, each within its range. */
export function sampleWindow(given: Fields): Partial<FieldValues<typeof SYNTH_SAMPLE_WINDOW_FIELDS>> {
  const window: Partial<FieldValues<typeof SYNTH_SAMPLE_WINDOW_FIELDS>> = {};
  for (const field of SAMPLE_WINDOW_FIELDS) {
    if (given[field] !== undefined) window[field] = normalizeField(SYNTH_SAMPLE_WINDOW_FIELDS[field], given[field]);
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
