/*
 * Checks the joined parameter list and the ways to query it: unique ids, sound ranges, lookups,
 * filters and the guard for fixed lists. Effect ranges are compared with what the effects' own
 * normalizer does to stored values, and device paths with the instrument part of the list.
 */
import { expect, test } from "vitest";
import { normalizeTrackEffects } from "../effects/normalizeTrackEffects.ts";
import { DEVICE_PARAMETER_PATHS, isDeviceParameterPath } from "./deviceParameterPaths.ts";
import { FX_PARAM_SPECS } from "./fxParamSpecs.ts";
import {
  assertParamSpecTargetIds,
  filterParamSpecs,
  getParamSpecById,
  listParamSpecTargetIds,
  lookupEffectParamSpec,
  lookupInstrumentParamSpec,
  lookupMidiCcParamSpec,
  PARAM_SPEC_ALLOWLIST,
} from "./paramSpecAllowlist.ts";

test("every parameter has an id of its own and a default within its range", () => {
  // A set drops repeated ids, so equal sizes mean that there are none.
  expect(new Set(PARAM_SPEC_ALLOWLIST.map((spec) => spec.targetId)).size).toBe(PARAM_SPEC_ALLOWLIST.length);
  for (const spec of PARAM_SPEC_ALLOWLIST) {
    // Strictly less: a parameter with a single possible value would fail.
    expect(spec.min).toBeLessThan(spec.max);
    expect(spec.default).toBeGreaterThanOrEqual(spec.min);
    expect(spec.default).toBeLessThanOrEqual(spec.max);
  }
});

test("an effect's parameter has the range and default that the effect itself has", () => {
  for (const { targetId, effectKind, min, max, default: defaultValue } of FX_PARAM_SPECS) {
    const param = targetId.split(".")[2]!;
    // "sendLevel" exists only in automation; the effect's record holds that level as "wet", so
    // there is no field of that name to read back.
    if (param === "sendLevel" || param === "timeMode") continue;
    // Normalizes an effect with just this one field given and reads the field back.
    const stored = (value?: number) =>
      (normalizeTrackEffects({ [effectKind!]: { [param]: value } })[effectKind!] as unknown as Record<string, number>)[
        param
      ];
    // Values far outside are expected to be clamped to min and max, and a missing one to become
    // the default.
    expect([stored(-1e9), stored(), stored(1e9)], targetId).toEqual([min, defaultValue, max]);
  }
});

test("a parameter is found by its id, and by what it belongs to and its name there", () => {
  // Compares by identity: both lookups must return the same object, not equal copies.
  expect(lookupEffectParamSpec("delay", "timeMode")).toBe(getParamSpecById("effect.delay.timeMode"));
  expect(lookupEffectParamSpec("spectrum", "decay")).toBeUndefined();
  const voices = lookupInstrumentParamSpec("synth", "oscA.unison.voices");
  expect(voices).toMatchObject({ displayName: "Osc A Unison Voices", min: 1, max: 8 });
  expect(voices).toBe(getParamSpecById("instrument.synth.oscA.unison.voices"));
  expect(lookupMidiCcParamSpec(10)).toMatchObject({ displayName: "Expression (CC10)", default: 127 });
  expect(lookupMidiCcParamSpec(11)).toBeUndefined();
});

test("filters narrow the list and keep its order", () => {
  expect(filterParamSpecs()).toEqual(PARAM_SPEC_ALLOWLIST);
  // An empty exclusion list excludes nothing.
  expect(filterParamSpecs({ exclude: { finalSegments: [] } })).toEqual(PARAM_SPEC_ALLOWLIST);
  expect(filterParamSpecs({ category: "effect", exclude: { finalSegments: ["sendLevel"] } })).toHaveLength(19);
  // The predicate drops the wet level by its id and the times by their unit.
  expect(
    listParamSpecTargetIds({
      targetIdPrefix: "effect.reverb.",
      exclude: { predicate: (targetId, spec) => targetId.endsWith("wet") || spec.unit === "seconds" },
    }),
  ).toEqual(["effect.reverb.sendLevel"]);
});

test("a fixed list that no longer matches the parameters is refused", () => {
  // Only the first unknown id is reported, so "x" isn't in the message.
  expect(() => assertParamSpecTargetIds(["track.pan", "track.width", "x"], "SOME_LIST")).toThrow(
    "SOME_LIST: targetId not on ParamSpec allowlist: track.width",
  );
});

test("only the instruments' parameters can be set by path, each by its exact text", () => {
  // Order counts here too.
  expect(DEVICE_PARAMETER_PATHS).toEqual(listParamSpecTargetIds({ category: "instrument" }));
  expect(isDeviceParameterPath("instrument.synth.amp.envelope.delayMs")).toBe(true);
  // In turn: an envelope without this parameter, a section instead of a parameter, a leading
  // space, and a parameter of the mixer.
  for (const path of [
    "instrument.synth.env2.envelope.delayMs",
    "instrument.synth.oscA",
    " instrument.drums.tone",
    "track.pan",
  ]) {
    expect(isDeviceParameterPath(path)).toBe(false);
  }
});
