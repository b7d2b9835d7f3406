/*
 * Checks that one combined update does to a track what its two parts would do in turn. The first
 * tests compare the combined update itself, field by field, with an expected literal. Later ones
 * apply it with mergeTrackInstrumentSource and compare the outcome with that of the separate
 * updates, which also covers whole patches and removals followed by new changes.
 */
import { expect, test } from "vitest";
import { hashA, patchPlaying, projectAsset } from "../presets/testing/userPresets.ts";
import type { SynthModRoute } from "../synth/model/modRoute.ts";
import { curatedSynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatchUpdate } from "../synth/model/synthPatchUpdate.ts";
import { isCanonicalSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import { combineTrackInstrumentSourceUpdates } from "./combineInstrumentSourceUpdates.ts";
import { mergeTrackInstrumentSource } from "./mergeTrackInstrumentSource.ts";
import { normalizeTrackInstrumentSource, type TrackInstrumentSourceUpdate } from "./trackInstrumentSource.ts";

const kick = curatedSynthSampleReference("kick-transient");
const snare = curatedSynthSampleReference("snare-transient");

const combinePatches = (first: SynthPatchUpdate, second: SynthPatchUpdate) =>
  combineTrackInstrumentSourceUpdates({ synthPatch: first }, { synthPatch: second }).synthPatch;

test("the second update wins field by field", () => {
  const pan: SynthModRoute = { source: "lfo1", target: "pan", depth: 0.5 };
  const { source, target } = pan;
  // The removal stays in the result instead of cancelling out with the added route, since the
  // track it is applied to may already hold a route from lfo1 to pan.
  expect(
    combineTrackInstrumentSourceUpdates(
      { tone: 0.1, attack: 0.1, synthPatch: { filter: { q: 2 }, modMatrix: [pan] } },
      { tone: 0.2, synthPatch: { filter: { cutoffHz: 800 }, modMatrix: [{ source, target, remove: true }] } },
    ),
  ).toEqual({
    tone: 0.2,
    attack: 0.1,
    synthPatch: { filter: { q: 2, cutoffHz: 800 }, modMatrix: [{ source, target, remove: true }] },
  });
  // A whole patch replaces the changes before it, so the earlier masterLevel leaves no trace.
  expect(combinePatches({ masterLevel: 1 }, patchPlaying())).toEqual(patchPlaying());
});

test("pads and samples are taken whole", () => {
  const { asset } = projectAsset(hashA);
  const a = { asset: { ...asset, channels: 1 }, label: "A" };
  const b = { asset, label: "B" };
  // Pad 36 is in both updates and comes from the second, while 40 is only in the first and stays.
  // The null for 38 has to survive as well, because it still removes a pad once the update is
  // applied.
  expect(
    combineTrackInstrumentSourceUpdates(
      { drumPads: { 36: a, 40: a }, samplerSample: { ...a, rootMidiNote: 60 } },
      { drumPads: { 36: b, 38: null }, samplerSample: { ...b, rootMidiNote: 48 } },
    ),
  ).toEqual({ drumPads: { 36: b, 38: null, 40: a }, samplerSample: { ...b, rootMidiNote: 48 } });

  const first: SynthPatchUpdate = { oscA: { source: { mode: "sample", sampleRef: projectAsset(hashA) } } };
  expect(combinePatches(first, { oscA: { source: { mode: "sample", sampleRef: kick } } })).toEqual({
    oscA: { source: { mode: "sample", sampleRef: kick } },
  });
  // Switching to the waveform drops the earlier sampleRef, which would otherwise turn the
  // oscillator back to the sample.
  expect(combinePatches(first, { oscA: { source: { mode: "synth" } } })).toEqual({
    oscA: { source: { mode: "synth" } },
  });
});

test.each<[string, SynthPatchUpdate]>([
  ["a removed route", { modMatrix: [{ source: "env2", target: "filterCutoff", remove: true }] }],
  ["another sample", { oscA: { source: { mode: "sample", sampleRef: snare } } }],
  ["a waveform in place of a sample", { oscA: { source: { mode: "synth" } } }],
  ["a new route", { modMatrix: [{ source: "lfo1", target: "pan", depth: 0.5 }] }],
])("a whole patch takes the change that follows it: %s", (_, change) => {
  // The route here is the one that the first row removes. Simply laid over this patch, the removal
  // would end up as an entry of its modMatrix.
  const whole = {
    ...patchPlaying(projectAsset(hashA), kick),
    modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.5 } as const],
  };
  const combined = combinePatches(whole, change);
  expect(isCanonicalSynthPatch(combined)).toBe(true);
  const inTurn = mergeTrackInstrumentSource({ synthPatch: whole }, { synthPatch: change });
  // Starting from an empty track shows that the combined patch is complete by itself.
  expect(mergeTrackInstrumentSource({}, { synthPatch: combined })).toEqual(inTurn);
});

test.each<[string, TrackInstrumentSourceUpdate[]]>([
  ["the patch", [{ synthPatch: null }, { synthPatch: { filter: { q: 3 } } }, { synthPatch: { masterLevel: 0.5 } }]],
  ["the voice", [{ synthVoice: null }, { synthVoice: { gain: 0.5 } }]],
  ["the pads", [{ drumPads: null }, { drumPads: { 38: { ...projectAsset(hashA), label: "Snare" } } }]],
  [
    "the patch twice",
    [{ synthPatch: { sub: { level: 1 } } }, { synthPatch: null }, { synthPatch: { filter: { q: 3 } } }],
  ],
])("%s is gone before it is changed anew", (_, updates) => {
  // Each field holds a value that no update sets, so a forgotten removal shows. For the voice, the
  // combined update is gain 0.5 with synthVoice in removedFirst; without the latter, filterQ 2
  // would remain.
  const source = {
    synthPatch: { noise: { level: 0.4 } },
    synthVoice: { filterQ: 2 },
    drumPads: { 36: { ...projectAsset(hashA), label: "Kick" } },
  };
  const inTurn = updates.reduce(
    (played, update) => mergeTrackInstrumentSource(played, update),
    normalizeTrackInstrumentSource(source),
  );
  const [first, ...others] = updates;
  const fromTheLeft = others.reduce(combineTrackInstrumentSourceUpdates, first);
  // Grouping must not matter: (1+2)+3 above, 1+(2+3) here. reduceRight hands over the later update
  // first, so the arguments are swapped back.
  const fromTheRight = updates.reduceRight((later, earlier) => combineTrackInstrumentSourceUpdates(earlier, later));
  expect(mergeTrackInstrumentSource(source, fromTheLeft)).toEqual(inTurn);
  expect(mergeTrackInstrumentSource(source, fromTheRight)).toEqual(inTurn);
});

test("a key that would change what the result inherits is skipped", () => {
  // JSON.parse creates an own property named __proto__, whereas an object literal would set the
  // prototype, and the key would never be visited.
  const hostile = JSON.parse('{ "synthPatch": { "__proto__": { "masterLevel": 1 } } }');
  const combined = combineTrackInstrumentSourceUpdates({ synthPatch: { filter: { q: 2 } } }, hostile);
  // Reading the field also follows the prototype, so an inherited 1 would be noticed.
  expect(combined.synthPatch?.masterLevel).toBeUndefined();
});
