/*
 * Checks the resolved destination table: ranges and spans, row counts, the errors for incomplete
 * rows, and the summary text built from the targets.
 */
import { expect, test } from "vitest";
import { paramRange, resolveDestination, SYNTH_MOD_DESTINATIONS, synthModDestination } from "./modDestinations.ts";
import { MOD_SOURCE_LOOKUP, MOD_TARGET_LOOKUP, SYNTH_MOD_ROUTE_CAPACITY } from "./modRoute.ts";
import { summarizeSynthModTargets } from "./modSummary.ts";

// The spans show each way to get one: 10 is stated in the row, log2(12 / 0.5) is derived for an
// octave curve, and 100 - (-100) = 200 for a linear one.
test.each([
  ["filterCutoff", { min: 20, max: 18000, unit: "Hz", span: 10, requires: "filter" }],
  ["filterQ", { min: 0.5, max: 12, unit: "normalized", span: Math.log2(24) }],
  ["oscAFine", { min: -100, max: 100, unit: "cents", span: 200, fixedRow: false }],
  ["pan", { min: -1, max: 1, span: 2, touch: [], requires: undefined }],
  ["ampLevel", { span: 1, touch: ["masterLevel", "amp.velocityToAmp"] }],
  ["oscBSampleStart", { min: 0, max: 5000, unit: "ms", span: 1, timing: "noteOn", touch: ["oscB.source.startMs"] }],
  ["lfo2Rate", { span: 12, requires: "lfo2", requiresFreeRate: true }],
])("%s has its range from its parameter unless it has its own", (id, facts) => {
  expect(synthModDestination(id)).toMatchObject(facts);
});

// A new row has to be counted here. The 17 note-on rows, for instance, are 12 times, 3 sustains
// and 2 sample starts.
test("the table is whole", () => {
  const count = (test: (destination: (typeof SYNTH_MOD_DESTINATIONS)[number]) => boolean) =>
    SYNTH_MOD_DESTINATIONS.filter(test).length;
  expect(new Set(SYNTH_MOD_DESTINATIONS.map(({ id }) => id)).size).toBe(41);
  expect(SYNTH_MOD_DESTINATIONS.slice(0, 12).every(({ fixedRow }) => fixedRow)).toBe(true);
  expect(count(({ fixedRow }) => fixedRow)).toBe(12);
  expect(count(({ timing }) => timing === "noteOn")).toBe(17);
  expect(count(({ curve }) => curve === "linear")).toBe(18);
  expect(count(({ curve }) => curve === "time")).toBe(12);
  expect([MOD_SOURCE_LOOKUP.size, MOD_TARGET_LOOKUP.size, SYNTH_MOD_ROUTE_CAPACITY]).toEqual([10, 42, 369]);
});

// The table is resolved while its module loads, so either error would surface on import and not at
// the first note.
test("a row without a range stops the load", () => {
  const row = { id: "x", label: "", title: "", curve: "linear", timing: "continuous", touch: [] } as const;
  expect(() => resolveDestination(row)).toThrow("Synth mod destination x has no range");
  expect(() => paramRange("oscC.level")).toThrow("No synth param spec for oscC.level");
});

// Each name before a plus goes with each one after it: 4 for the filter, 2 × 7 for the
// oscillators, 6 for the amp, 2 × 4 for the envelopes, 2 × 3 for the LFOs and 3 single ones make
// 41.
test("the agent's summary names every target once", () => {
  expect(summarizeSynthModTargets()).toBe(
    "filter+Cutoff|Q|Keytrack|Velocity; " +
      "oscA|oscB+Level|WaveformPosition|Pitch|Fine|UnisonDetune|UnisonSpread|SampleStart; " +
      "amp+Level|Delay|Attack|Decay|Sustain|Release; env2|env3+Attack|Decay|Sustain|Release; " +
      "lfo1|lfo2+Rate|Phase|Fade; subLevel; noiseLevel; pan",
  );
});
