/*
 * Holds every preset against the schema of its own effect kind, then checks how presets are looked
 * up and copied. A new preset is covered without a change here, because the first test walks
 * through the catalog's ids.
 */
import { expect, test } from "vitest";
import { TRACK_EFFECT_KINDS } from "./effectKinds.ts";
import { effectPresetIdsForKind, getEffectPresetParams, isEffectPresetId } from "./effectPresets.ts";
import { normalizeEffectParams } from "./effectSchemas.ts";

test("every preset holds parameters that its effect accepts", () => {
  for (const kind of TRACK_EFFECT_KINDS) {
    for (const id of effectPresetIdsForKind(kind)) {
      const params = getEffectPresetParams(kind, id);
      // A value out of range or an unknown name would throw here.
      expect(normalizeEffectParams(kind, params)).toEqual(params);
      expect(params).not.toHaveProperty("route");
    }
  }
});

test("a preset is found by its exact name and among its own kind's only", () => {
  expect(effectPresetIdsForKind("eq")).toEqual(["Gentle Shelf", "Bright", "Warm", "Scoop", "Flat"]);
  expect(isEffectPresetId("reverb", "Plate")).toBe(true);
  expect(isEffectPresetId("eq", "Plate")).toBe(false);
  // The first differs from "Warm" only in case; the others are names that every plain object
  // inherits.
  for (const id of ["warm", "constructor", "toString", "__proto__"])
    expect(getEffectPresetParams("filter", id)).toBeNull();
});

test("changing a preset's copy leaves the preset alone", () => {
  const copy = getEffectPresetParams("eq", "Warm")!;
  // Would show up in the next lookup if the catalog's own object were handed out.
  copy.lowDb = 9;
  expect(getEffectPresetParams("eq", "Warm")).toEqual({ lowDb: 3, midDb: 1, highDb: -2.5 });
});
