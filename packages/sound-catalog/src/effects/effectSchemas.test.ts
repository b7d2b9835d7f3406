/*
 * Checks that the effect schemas and the normalising of a track's effects agree on their ranges,
 * and that the schemas refuse what they should. The ranges aren't written down here: they are
 * found by normalising extreme values and then tried on the schema. The other tests cover single
 * refusals, parameters returned unchanged, and the issues given for unknown names and repeated
 * effects.
 */
import { expect, test } from "vitest";
import { ZodError } from "zod";
import { TRACK_EFFECT_KINDS } from "./effectKinds.ts";
import {
  effectParamSchemaByKind,
  normalizeEffectParams,
  trackEffectsSchema,
  trackInsertOrderSchema,
} from "./effectSchemas.ts";
import { DEFAULT_TRACK_EFFECTS, normalizeTrackEffects } from "./normalizeTrackEffects.ts";

test("the schemas accept exactly the ranges that normalising clamps to, the filter's resonance apart", () => {
  for (const kind of TRACK_EFFECT_KINDS) {
    const accepts = (field: string, value: number) =>
      effectParamSchemaByKind[kind].safeParse({ [field]: value }).success;
    for (const [field, value] of Object.entries(DEFAULT_TRACK_EFFECTS[kind])) {
      // Left out are values that aren't numbers, the resonance, whose stored range is wider, and
      // fields that don't accept every number between their limits. The pattern matches whole
      // names, so "q" doesn't skip frequencyHz.
      if (
        typeof value !== "number" ||
        /^(q|quality|slopeDbOct)$/.test(field) ||
        (kind === "limiter" && field === "mode")
      )
        continue;
      // Normalising limits a value instead of refusing it, so a huge one comes back as the limit.
      const clamped = (extreme: number) =>
        (normalizeTrackEffects({ [kind]: { [field]: extreme } })[kind] as unknown as Record<string, number>)[field]!;
      const [min, max] = [clamped(-1e9), clamped(1e9)];
      // For a range of 0 to 1 this tries -0.000001, 0, 1 and 1.000001: only the two limits
      // themselves may pass.
      expect(
        [min - 1e-6, min, max, max + 1e-6].map((at) => accepts(field, at)),
        `${kind}.${field}`,
      ).toEqual([false, true, true, false]);
    }
  }
  // Stored resonance may run from 0.1 to 24, although 0.5 to 12 is what gets played.
  expect([0.05, 0.1, 24, 30].map((q) => effectParamSchemaByKind.filter.safeParse({ q }).success)).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

// Null doesn't count as a missing parameter, and an array doesn't count as an empty set of them.
test.each([
  ["filter", { slopeDbOct: 18 }],
  ["distortion", { quality: 0.5 }],
  ["limiter", { mode: 2 }],
  ["delay", { syncDivision: "1/32" }],
  ["eq", { lowDb: Number.NaN }],
  ["eq", { lowDb: null }],
  ["eq", []],
] as const)("%s refuses %j", (kind, params) => {
  expect(() => normalizeEffectParams(kind, params)).toThrow(ZodError);
});

test("parameters come back as given", () => {
  // 0.2 lies below the played minimum of 0.5 and still comes back as it is, neither clamped nor
  // completed.
  expect(normalizeEffectParams("filter", { q: 0.2 })).toEqual({ q: 0.2 });
  // The keys are compared because toEqual would overlook a field that is present but undefined.
  expect(Object.keys(normalizeEffectParams("delay", { wet: undefined, syncDivision: "1/8T" }))).toEqual([
    "syncDivision",
  ]);
});

test("one issue names all unknown parameters", () => {
  const { error } = effectParamSchemaByKind.reverb.safeParse({ sendLevel: 1, wet: 0.5, gain: 2 });
  expect(error?.issues).toMatchObject([{ code: "unrecognized_keys", keys: ["sendLevel", "gain"] }]);
});

test("every repeated effect of a chain is named, also in one that is too long", () => {
  const issues = (order: unknown) =>
    trackInsertOrderSchema.safeParse(order).error?.issues.map(({ path, message }) => [path[0], message]);
  // The first "eq" is fine; each later one is reported at its own index.
  expect(issues(["eq", "delay", "eq", "eq"])).toEqual([
    [2, 'Duplicate effect kind "eq" in insertOrder'],
    [3, 'Duplicate effect kind "eq" in insertOrder'],
  ]);
  // All nine kinds plus a second delay at index 9. The issue about the length concerns the whole
  // list, so its path is empty and path[0] is undefined.
  expect(issues([...TRACK_EFFECT_KINDS, "delay"])).toEqual([
    [9, 'Duplicate effect kind "delay" in insertOrder'],
    [undefined, expect.any(String)],
  ]);
  expect(issues([])).toBeUndefined();
});

test("a track's effects hold nothing but the chain and its kinds", () => {
  expect(trackEffectsSchema.parse({ insertOrder: ["eq"] })).toEqual({ insertOrder: ["eq"] });
  expect(trackEffectsSchema.safeParse({ phaser: {} }).success).toBe(false);
  // The path ends at the effect; the unknown name itself is listed in the issue's keys.
  expect(trackEffectsSchema.safeParse({ eq: { wet: 1 } }).error?.issues[0]?.path).toEqual(["eq"]);
});
