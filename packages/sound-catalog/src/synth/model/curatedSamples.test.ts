/*
 * Pins the built-in sample ids and their order, their lookup by exact id, and the freezing of the
 * catalogue.
 */
import { expect, test } from "vitest";
import {
  DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID,
  getSynthCuratedSource,
  isKnownSynthOscillatorSampleId,
  SYNTH_CURATED_SOURCE_CATALOG,
  SYNTH_OSCILLATOR_SAMPLE_IDS,
} from "./curatedSamples.ts";

test("samples are found by their exact id only", () => {
  expect(SYNTH_OSCILLATOR_SAMPLE_IDS).toEqual([
    "lofi-c4-one-shot",
    "square-saw-c4-one-shot",
    "kick-transient",
    "snare-transient",
    "synth_oneshot_pluck_c4",
    "synth_oneshot_click_a4",
  ]);
  expect(isKnownSynthOscillatorSampleId(DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID)).toBe(true);
  expect(getSynthCuratedSource("synth_oneshot_click_a4")?.label).toBe("Click A4");
  // A label, another case, a leading space and values that are no strings must all miss: the
  // lookup neither trims nor converts.
  for (const other of ["Pluck C4", "KICK-TRANSIENT", " kick-transient", "", 3, null, undefined]) {
    expect(isKnownSynthOscillatorSampleId(other)).toBe(false);
    expect(getSynthCuratedSource(other)).toBeNull();
  }
});

test("nobody can change the catalogue", () => {
  const [sample] = SYNTH_CURATED_SOURCE_CATALOG;
  // The nested objects are checked one by one, since Object.isFrozen looks at one level and a
  // shallow freeze would pass for the array alone.
  for (const shared of [SYNTH_CURATED_SOURCE_CATALOG, sample, sample.asset, sample.tags, sample.provenance]) {
    expect(Object.isFrozen(shared)).toBe(true);
  }
});
