/*
 * Covers how an update is applied to a track's stored instrument: limits and defaults of the
 * macros, removal by null, voices that add up, and samples that a track may not hold. The last
 * group deals with synth patches, which are stored either whole or only as changes to a preset.
 * There, the stored changes are laid over the preset with mergeSynthPatch and must give the same
 * patch as editing the whole preset directly.
 */
import * as fc from "fast-check";
import { describe, expect, test } from "vitest";
import { SYNTH_FACTORY_PRESET_CATALOG } from "../presets/factoryPresets.ts";
import { embedded, hashA, patchPlaying, projectAsset } from "../presets/testing/userPresets.ts";
import { withModRouteDependenciesEnabled } from "../synth/model/modRouteDependencies.ts";
import { DEFAULT_SYNTH_PATCH, type SynthPatch } from "../synth/model/synthPatch.ts";
import type { SynthPatchUpdate } from "../synth/model/synthPatchUpdate.ts";
import { mergeSynthPatch } from "../synth/patch/mergeSynthPatch.ts";
import { mergeTrackInstrumentSource } from "./mergeTrackInstrumentSource.ts";
import { defaultSynthPatchForPreset } from "./presetPatch.ts";
import { normalizeTrackInstrumentSource, type TrackInstrumentSource } from "./trackInstrumentSource.ts";

const macros = { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 };
const pad = (label: string) => ({ asset: projectAsset(hashA).asset, label });

test("macros are limited, and anything but a number is the default", () => {
  expect(normalizeTrackInstrumentSource()).toStrictEqual(macros);
  // 30 is cut to 24 and 1.5 to 1. The text "1" isn't converted but gives the default 0.5, and the
  // unknown volume is dropped.
  expect(normalizeTrackInstrumentSource({ levelDb: 30, tone: 1.5, attack: "1", volume: 1 })).toStrictEqual({
    ...macros,
    levelDb: 24,
    tone: 1,
  });
  // An invalid number resets the macro to its default 0; it doesn't keep the stored 6.
  expect(mergeTrackInstrumentSource({ levelDb: 6 }, { levelDb: Number.NaN }).levelDb).toBe(0);
  expect(mergeTrackInstrumentSource({ levelDb: 6 }, { tone: 0 })).toStrictEqual({ ...macros, levelDb: 6, tone: 0 });
});

test("what an update sets to null is removed, what it doesn't name stays", () => {
  const source = {
    ...macros,
    synthVoice: { gain: 0.1 },
    synthPatch: { masterLevel: 0.3 },
    drumPads: { 36: pad("Kick"), 38: pad("Snare") },
    samplerSample: { ...pad("Kick"), rootMidiNote: 60 },
  };
  expect(mergeTrackInstrumentSource(source, {})).toStrictEqual(source);
  // Pads are changed one by one: 36 goes, 40 comes, and 38 stays though the update doesn't name
  // it. The strict comparison also fails if a removed pad is left behind as undefined.
  expect(mergeTrackInstrumentSource(source, { drumPads: { 36: null, 40: pad("Clap") } }).drumPads).toStrictEqual({
    38: pad("Snare"),
    40: pad("Clap"),
  });
  const all = { synthVoice: null, synthPatch: null, drumPads: null, samplerSample: null };
  expect(mergeTrackInstrumentSource(source, all)).toStrictEqual(macros);
});

test("changes to a voice add up", () => {
  const source = { synthVoice: { gain: 0.1, ampEnvelope: { attackMs: 1 } } };
  expect(mergeTrackInstrumentSource(source, { synthVoice: { ampEnvelope: { decayMs: 2 } } }).synthVoice).toStrictEqual({
    gain: 0.1,
    ampEnvelope: { attackMs: 1, decayMs: 2 },
  });
});

describe("a sample of the preset library", () => {
  const source = { synthPatch: patchPlaying(undefined, embedded(hashA)) };
  const refusal = expect.objectContaining({
    code: "EMBEDDED_REF_ON_TRACK",
    message: "Tracks cannot persist user-library sample blobs. Apply the preset so samples become project assets.",
  });

  test("is refused on a track", () => {
    expect(() => mergeTrackInstrumentSource({}, source)).toThrow(refusal);
    // The update touches only the tone, yet the merge throws, because the patch already on the
    // track would be stored again.
    expect(() => mergeTrackInstrumentSource(source, { tone: 1 })).toThrow(refusal);
  });

  // The refusal depends on what would be stored afterwards, not on what the track held before.
  // Otherwise such a track could never be repaired.
  test("can be removed from a track that has one", () => {
    expect(mergeTrackInstrumentSource(source, { synthPatch: null })).toStrictEqual(macros);
    const synthPatch = patchPlaying();
    expect(mergeTrackInstrumentSource(source, { synthPatch })).toStrictEqual({ ...macros, synthPatch });
  });
});

describe("a patch", () => {
  // The preset's patch is optional here, as it decides what a partial patch is completed from.
  const edit = (synthPatch: unknown, update: SynthPatchUpdate, presetPatch?: SynthPatch) =>
    mergeTrackInstrumentSource({ synthPatch }, { synthPatch: update }, presetPatch).synthPatch;

  test("that is whole stays whole, and gets what a new route needs", () => {
    const route = { source: "lfo1", target: "pan", depth: 0.5 } as const;
    const edited = edit(patchPlaying(), { modMatrix: [route] });
    // The route alone would do nothing while its LFO is off, so lfo1 is switched on along with it.
    expect(edited).toEqual({
      ...patchPlaying(),
      lfo1: { ...DEFAULT_SYNTH_PATCH.lfo1, enabled: true },
      modMatrix: [route],
    });
  });

  test("that is partial stays partial", () => {
    // Level 2 is limited to 1, and with no patch stored before, nothing is filled in around it.
    expect(edit(undefined, { oscA: { level: 2 } })).toStrictEqual({ oscA: { level: 1 } });
    // Without the preset's patch, an oscillator is completed from the default one.
    expect(edit({ filter: { cutoffHz: 1000 } }, { oscA: { level: 0.3 } })).toEqual({
      filter: { cutoffHz: 1000 },
      oscA: { ...DEFAULT_SYNTH_PATCH.oscA, level: 0.3, lastSynthWaveformPosition: 0 },
    });
  });

  test.each<[string, SynthPatchUpdate, SynthPatchUpdate]>([
    ["ravo.synth.factory.lead.01", { filter: { cutoffHz: 2000 } }, { oscB: { level: 0.6 } }],
    ["ravo.synth.factory.lead.02", { masterLevel: 0.1 }, { lfo1: { rateHz: 5 } }],
    ["Saw Wave", { filter: { cutoffHz: 2000 } }, { oscA: { octave: 1 } }],
    ["Square Wave", { oscA: { level: 0.4 } }, { oscA: { level: 0.5 } }],
  ])("of %s keeps the preset's oscillators and LFOs through a second edit", (presetId, first, second) => {
    const preset = defaultSynthPatchForPreset(presetId);
    const stored = edit(edit(undefined, first, preset), second, preset);
    // The stored changes must stand for both edits once they are laid over the preset. If the
    // second edit filled in an oscillator or LFO from the default patch, those values would cover
    // the preset's own and the two sides would differ.
    expect(mergeSynthPatch(preset, stored)).toEqual(mergeSynthPatch(mergeSynthPatch(preset, first), second));
  });

  test("that is kept as changes to its preset sounds as if the whole had been edited", async () => {
    // No key is required, so an update can name any subset of the fields, even none.
    const some = <T>(fields: { [K in keyof T]: fc.Arbitrary<T[K]> }) => fc.record(fields, { requiredKeys: [] });
    const level = fc.constantFrom(0, 0.25, 1);
    // The sources are partial on purpose: a sample mode without a sampleRef, or a position without
    // a mode, has to be resolved against what the patch already holds.
    const oscillator = some({
      enabled: fc.boolean(),
      level,
      source: fc.constantFrom({ mode: "synth" as const }, { mode: "sample" as const }, { waveformPosition: 1.5 }),
    });
    const lfo = some({ enabled: fc.boolean(), rateMode: fc.constantFrom("free" as const, "sync" as const) });
    const route = fc.record({
      source: fc.constantFrom("lfo1" as const, "lfo2" as const),
      target: fc.constant("pan" as const),
      depth: level,
    });
    // The tuple makes a modMatrix with exactly one route.
    const update = some({ oscA: oscillator, oscB: oscillator, lfo1: lfo, lfo2: lfo, modMatrix: fc.tuple(route) });
    await fc.assert(
      fc.property(fc.constantFrom(...SYNTH_FACTORY_PRESET_CATALOG), fc.array(update), ({ patch }, updates) => {
        // The same edits run along two paths: source keeps only the changes, whole keeps the full
        // patch. With an empty list of updates, both sides are just the preset.
        let source: TrackInstrumentSource = macros;
        let whole = mergeSynthPatch(patch);
        for (const synthPatch of updates) {
          source = mergeTrackInstrumentSource(source, { synthPatch }, patch);
          // mergeTrackInstrumentSource switches on what a route needs by itself, so this path has
          // to ask for it. It must look at whole as it was before this edit.
          whole = mergeSynthPatch(whole, withModRouteDependenciesEnabled(whole, synthPatch));
        }
        expect(mergeSynthPatch(patch, source.synthPatch)).toEqual(whole);
      }),
    );
  });
});
