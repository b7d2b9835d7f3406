/*
 * Checks the factory catalogue as a whole: its ids and their order, that its patches are
 * canonical, that copies are independent, and which curated samples a preset needs. The loops run
 * over the catalogue itself, so a new preset is checked too, once its id is in the expected list.
 */
import { expect, test } from "vitest";
import { routeDependencyIssues } from "../synth/model/modRouteDependencies.ts";
import { isCanonicalSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import { FACTORY_KEYS_BELL } from "./factoryPresetRecords.ts";
import {
  copySynthFactoryPresetPatch,
  getSynthFactoryPreset,
  isSynthFactoryPresetId,
  SYNTH_FACTORY_PRESET_CATALOG,
  synthFactoryPresetCuratedSampleIds,
} from "./factoryPresets.ts";

test("there are two presets in each category, and every route of theirs can be heard", () => {
  const ids = ["bass", "lead", "pad", "pluck", "keys", "fx"].flatMap((category) => [
    `ravo.synth.factory.${category}.01`,
    `ravo.synth.factory.${category}.02`,
  ]);
  // Compares the order as well, so a preset moved within the catalogue fails here.
  expect(SYNTH_FACTORY_PRESET_CATALOG.map(({ id }) => id)).toEqual(ids);
  for (const { id, category, patch } of SYNTH_FACTORY_PRESET_CATALOG) {
    expect(id).toContain(`.${category}.`);
    expect(isCanonicalSynthPatch(patch)).toBe(true);
    // A route is only of use if what it depends on is switched on in the patch; any issue found
    // would show up in the list.
    expect(patch.modMatrix.flatMap((route) => routeDependencyIssues(patch, route))).toEqual([]);
  }
});

test("a copied patch shares nothing with the catalogue", () => {
  // Collects the value and every object and array nested in it, at any depth.
  const partsOf = (value: unknown): unknown[] =>
    typeof value === "object" && value ? [value, ...Object.values(value).flatMap(partsOf)] : [];
  for (const { id, patch } of SYNTH_FACTORY_PRESET_CATALOG) {
    const copy = copySynthFactoryPresetPatch(id);
    expect(copy).toStrictEqual(patch);
    // The catalogue is frozen all the way down, so a frozen part in the copy would be one that it
    // shares.
    expect(partsOf(copy).filter(Object.isFrozen)).toEqual([]);
  }
});

test("ids are matched exactly", () => {
  expect(getSynthFactoryPreset("ravo.synth.factory.pluck.02")?.name).toBe("Filter Pluck");
  // Includes values that aren't strings, which the lookups have to turn down without throwing.
  for (const id of ["", "Sine Wave", "ravo.synth.factory.BASS.01", 1, null]) {
    expect(isSynthFactoryPresetId(id)).toBe(false);
    expect(getSynthFactoryPreset(id)).toBeNull();
  }
  expect(() => copySynthFactoryPresetPatch("lead")).toThrow("Unknown synth factory preset id: lead");
});

test("the curated samples of a preset are those that sound", () => {
  const idsByName = SYNTH_FACTORY_PRESET_CATALOG.map((preset) => [
    preset.name,
    synthFactoryPresetCuratedSampleIds(preset),
  ]);
  expect(idsByName.filter(([, ids]) => ids.length > 0)).toEqual([
    ["Warm Bass", ["synth_oneshot_click_a4"]],
    ["Sample Pluck", ["synth_oneshot_pluck_c4"]],
    ["Bell Keys", ["lofi-c4-one-shot"]],
    ["Impact Hit", ["kick-transient"]],
  ]);
  const { patch } = FACTORY_KEYS_BELL;
  // Puts the sample of oscillator B into A as well, to show that the list isn't freed of
  // duplicates.
  const both = { ...patch, oscA: patch.oscB };
  expect(synthFactoryPresetCuratedSampleIds({ patch: both })).toEqual(["lofi-c4-one-shot", "lofi-c4-one-shot"]);
  // The sample is still named in the patch, but a disabled oscillator doesn't play it.
  const silent = { ...patch, oscB: { ...patch.oscB, enabled: false } };
  expect(synthFactoryPresetCuratedSampleIds({ patch: silent })).toEqual([]);
});
