/*
 * Checks how updates change a patch, first with single cases and then with random sequences. Most
 * cases concern the oscillator, which remembers its last waveform position while it plays a sample
 * and its last sample while it plays a waveform, so that a change of mode can return to either.
 * The later tests send updates through the schema before merging. There the result must pass the
 * guard for canonical patches, so merging may not leave half-filled or superfluous fields behind.
 */
import * as fc from "fast-check";
import { describe, expect, test } from "vitest";
import { SYNTH_MOD_SOURCE_IDS, type SynthModRoute } from "../model/modRoute.ts";
import type { SynthOscillatorSampleSource } from "../model/oscillator.ts";
import type { SynthOscillatorSourceUpdate, SynthOscillatorUpdate } from "../model/synthPatchUpdate.ts";
import { mergeSynthOscillatorParams } from "./mergeOscillator.ts";
import { mergeSynthLfoParams, mergeSynthPatch } from "./mergeSynthPatch.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";
import { isCanonicalSynthPatch } from "./synthPatchGuards.ts";
import { synthPatchUpdateSchema } from "./synthPatchUpdateSchema.ts";

const route: SynthModRoute = { source: "lfo1", target: "pan", depth: 0.5 };
/**
 * The values differ from the defaults, so that a merge which falls back to a default can be told
 * from one that keeps the base.
 */
const base = normalizeSynthPatch({
  filter: { enabled: true, cutoffHz: 2000, q: 3 },
  amp: { envelope: { delayMs: 5, attackMs: 70, decayMs: 90, sustain: 0.1, releaseMs: 30 } },
  lfo1: { enabled: true, rateMode: "sync", syncDivision: "1/4", rateHz: 3 },
  modMatrix: [route],
  masterLevel: 0.6,
});

test.each([undefined, null, {}, { filter: undefined, masterLevel: undefined }, { modMatrix: [] }])(
  "%j changes nothing",
  (update) => {
    // A field set to undefined counts as not named. An empty matrix update doesn't clear the
    // matrix either, because its entries are changes to routes and not the new list.
    expect(mergeSynthPatch(base, update)).toStrictEqual(base);
  },
);

test("an update changes what it names", () => {
  const update = {
    filter: { cutoffHz: 800, q: undefined },
    amp: { envelope: { attackMs: 20 } },
    lfo1: { rateHz: 7 },
    modMatrix: [{ source: "lfo1", target: "pan", remove: true }],
  } as const;
  // The LFO stays synced although its free rate changes, and the route goes because its entry has
  // the same source and target and asks for removal.
  expect(mergeSynthPatch(base, update)).toStrictEqual({
    ...base,
    filter: { ...base.filter, cutoffHz: 800 },
    amp: { ...base.amp, envelope: { ...base.amp.envelope, attackMs: 20 } },
    lfo1: { ...base.lfo1, rateHz: 7 },
    modMatrix: [],
  });
});

// The cutoff goes to the default 4000, not to the base's 2000, while the oscillator's level stays
// at the 0.9 it had before the update.
test("an unusable value leaves the LFO's and the oscillator's own, elsewhere the default patch's", () => {
  const nothing = Number.NaN;
  expect(mergeSynthLfoParams(base.lfo1, { rateHz: nothing })).toStrictEqual(base.lfo1);
  const loud = mergeSynthPatch(base, { oscA: { level: 0.9 } });
  const merged = mergeSynthPatch(loud, { oscA: { level: nothing }, filter: { cutoffHz: nothing } });
  expect(merged.oscA.level).toBe(0.9);
  expect(merged.filter.cutoffHz).toBe(4000);
});

const curated = (sourceId: string) => ({ kind: "curated", sourceId }) as const;
const kick = curated("kick-transient");
const snare = curated("snare-transient");
/**
 * The settings a sample gets when nothing but its reference is known. Comparing with this shows
 * that no setting was carried over from another sample.
 */
const sampleOf = (sampleRef: SynthOscillatorSampleSource["sampleRef"]): SynthOscillatorSampleSource => ({
  mode: "sample",
  sampleRef,
  rootMidiNote: 60,
  pitchTracking: true,
  playbackMode: "oneShot",
});
/**
 * The other root note and the start time mark this sample, so a test can see whether its settings
 * were remembered or reset.
 */
const cutKick = { ...sampleOf(kick), rootMidiNote: 48, startMs: 120 };

describe("an oscillator that plays a waveform", () => {
  const { oscA } = normalizeSynthPatch({
    oscA: { source: { mode: "synth", waveformPosition: 1.5 }, lastSampleSource: cutKick },
  });

  // Each row gives the update, the source expected after it and the waveform position expected to
  // be remembered. Changing startMs alone builds on the remembered kick and keeps its root note
  // 48. Naming the snare drops that memory, so the root note is 60 again and there is no start
  // time.
  test.each<[string, SynthOscillatorUpdate, SynthOscillatorSampleSource, number]>([
    ["returns to its sample", { source: { mode: "sample" } }, cutKick, 1.5],
    ["changes the sample it returns to", { source: { mode: "sample", startMs: 5 } }, { ...cutKick, startMs: 5 }, 1.5],
    ["starts a new sample afresh", { source: { mode: "sample", sampleRef: snare } }, sampleOf(snare), 1.5],
    ["is told where to return to", { source: { mode: "sample" }, lastSynthWaveformPosition: 0.5 }, cutKick, 0.5],
  ])("%s", (_, update, source, lastSynthWaveformPosition) => {
    // Once the sample plays, it is no longer kept as a memory. The key has to be taken out,
    // because the strict comparison tells a missing key from an undefined one.
    const { lastSampleSource: _memory, ...rest } = oscA;
    expect(mergeSynthOscillatorParams(oscA, update)).toStrictEqual({ ...rest, source, lastSynthWaveformPosition });
  });

  // Without a mode the oscillator goes on playing its waveform, so a sample reference alone
  // changes nothing. The last row asks for a remembered position of 1 but gets 1.5: while a
  // waveform plays, the memory follows its position.
  test.each<[string, SynthOscillatorUpdate, number]>([
    ["moves", { source: { waveformPosition: 0.25 } }, 0.25],
    ["stays when the update has a sample but no mode", { source: { sampleRef: snare } }, 1.5],
    ["stays when only its memory is to change", { lastSynthWaveformPosition: 1 }, 1.5],
  ])("%s", (_, update, position) => {
    expect(mergeSynthOscillatorParams(oscA, update)).toStrictEqual({
      ...oscA,
      source: { mode: "synth", waveformPosition: position },
      lastSynthWaveformPosition: position,
    });
  });

  test("gets a sample when it never had one", () => {
    const { source } = mergeSynthPatch(base, { oscB: { source: { mode: "sample" } } }).oscB;
    // With neither a base sample nor a remembered one, the merge starts from the default sample
    // source.
    expect(source).toStrictEqual(sampleOf(curated("synth_oneshot_pluck_c4")));
  });
});

describe("an oscillator that plays a sample", () => {
  const { oscA } = normalizeSynthPatch({ oscA: { source: cutKick, lastSynthWaveformPosition: 1.5 } });

  // Unlike a change of mode, a new reference given to an oscillator that already plays a sample
  // keeps the settings: the snare takes over root note 48 and the start at 120 ms. A position
  // without a mode is ignored and doesn't reach the memory either.
  test.each<[string, SynthOscillatorSourceUpdate, SynthOscillatorSampleSource]>([
    ["puts another in its place", { sampleRef: snare }, { ...cutKick, sampleRef: snare }],
    ["stays when the update has a position but no mode", { waveformPosition: 3 }, cutKick],
  ])("%s", (_, source, expected) => {
    expect(mergeSynthOscillatorParams(oscA, { source })).toStrictEqual({ ...oscA, source: expected });
  });

  // The remembered 1.5 serves only as a fallback. If it were merged in as a position, it would win
  // over the triangle in the second row, since a position goes before a name, as the third row
  // shows.
  test.each<[string, SynthOscillatorSourceUpdate, number]>([
    ["returns to its waveform", { mode: "synth" }, 1.5],
    ["becomes a named waveform", { mode: "synth", waveform: "triangle" }, 1],
    ["takes a position before a name", { mode: "synth", waveform: "sine", waveformPosition: 2.5 }, 2.5],
  ])("%s and remembers the sample", (_, source, position) => {
    expect(mergeSynthOscillatorParams(oscA, { source })).toStrictEqual({
      ...oscA,
      source: { mode: "synth", waveformPosition: position },
      lastSynthWaveformPosition: position,
      lastSampleSource: cutKick,
    });
  });

  // The position is removed from the oscillator itself, because the shared one above was given 1.5
  // to remember.
  test("becomes a saw when it never had a waveform", () => {
    const { lastSynthWaveformPosition: _, ...neverSynth } = oscA;
    const { source } = mergeSynthOscillatorParams(neverSynth, { source: { mode: "synth" } });
    expect(source).toStrictEqual({ mode: "synth", waveformPosition: 2 });
  });
});

// A reference is what makes a memory usable. With the kick alone the other settings are filled in;
// with a root note alone there is no sample to return to, and the whole memory is dropped.
test("an accepted memory of a sample is complete or not there at all", () => {
  const memoryAfter = (lastSampleSource: object) => {
    const patch = mergeSynthPatch(base, synthPatchUpdateSchema.parse({ oscA: { lastSampleSource } }));
    expect(isCanonicalSynthPatch(patch)).toBe(true);
    return patch.oscA.lastSampleSource;
  };
  expect(memoryAfter({ mode: "sample", sampleRef: kick })).toStrictEqual(sampleOf(kick));
  expect(memoryAfter({ mode: "sample", rootMidiNote: 48 })).toBeUndefined();
});

test("whatever updates are accepted, the patch stays one that can be saved", async () => {
  // Makes a generator whose fields may each be absent, as in a real partial update. Absent is not
  // the same as undefined, which is why sampleRef below lists undefined as a value of its own.
  const some = <T>(fields: { [Key in keyof T]: fc.Arbitrary<T[Key]> }) => fc.record(fields, { requiredKeys: [] });
  const between = (min: number, max: number) => fc.double({ min, max, noNaN: true });
  const sampleFields = {
    sampleRef: fc.constantFrom(kick, snare, undefined),
    rootMidiNote: fc.integer({ min: 0, max: 127 }),
    pitchTracking: fc.boolean(),
    startMs: between(0, 5000),
    fadeOutMs: between(0, 500),
  };
  // Either kind of source may come without its mode, so sample fields also meet an oscillator that
  // plays a waveform, and the reverse. A generated memory always has its mode.
  const oscillator = some({
    source: fc.oneof(
      some({ mode: fc.constant("synth"), waveformPosition: between(0, 3), waveform: fc.constantFrom("saw", "sine") }),
      some({ mode: fc.constant("sample"), ...sampleFields }),
    ),
    lastSynthWaveformPosition: between(0, 3),
    lastSampleSource: fc.record({ mode: fc.constant("sample"), ...sampleFields }, { requiredKeys: ["mode"] }),
    octave: fc.integer({ min: -2, max: 2 }),
  });
  // Some of this is accepted but can't stay as it is: env2 has no delay, the division may be any
  // short string, and the matrix entries may be incomplete, switched off or name a source outside
  // the current list.
  const update = some({
    oscA: oscillator,
    oscB: oscillator,
    env2: some({ envelope: some({ delayMs: between(0, 5000), attackMs: between(0, 5000) }) }),
    lfo1: some({ rateMode: fc.constantFrom("sync", "free"), syncDivision: fc.string({ minLength: 1, maxLength: 16 }) }),
    modMatrix: fc.array(
      some({
        source: fc.constantFrom("off", "filterEnv", ...SYNTH_MOD_SOURCE_IDS),
        target: fc.constantFrom("off", "pan", "filterCutoff"),
        depth: between(-1, 1),
        remove: fc.constant(true),
      }),
    ),
  });
  await fc.assert(
    fc.property(fc.array(update), (updates) => {
      // Each run starts from the same base and carries its patch through the whole sequence, so an
      // update also meets the memories and routes that earlier ones left.
      let patch = base;
      for (const accepted of updates) {
        patch = mergeSynthPatch(patch, synthPatchUpdateSchema.parse(accepted));
        // Checked after each step, so a bad state can't be hidden by a later update that happens
        // to repair it.
        expect(isCanonicalSynthPatch(patch)).toBe(true);
        // Normalizing a merged patch again must change nothing, or a patch would differ after
        // being read back through the normalizer.
        expect(normalizeSynthPatch(patch)).toStrictEqual(patch);
      }
    }),
  );
});
