/*
 * Tests `editEffectChainInputSchema` from outside: one table of operations that must pass
 * unchanged, and one of operations with the exact issues they must raise. Order and wording count,
 * because agents are told their mistakes by these messages.
 */
import { expect, it } from "vitest";
import { editEffectChainInputSchema } from "./effectChainEdits.ts";

/**
 * Custom issues are shown by message and the others by code, which keeps most of Zod's own wording
 * out of the tables. Range faults of effect params still show it, since they are passed on as
 * custom issues.
 */
function edit(...operations: unknown[]): string[] {
  const issues = editEffectChainInputSchema.safeParse({ trackId: "t1", operations }).error?.issues ?? [];
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

/**
 * Nine kinds: index 9 is therefore the last one accepted and 10 is too_big, and a reorder of ten
 * ids is too_big as well.
 */
const ALL_KINDS = ["filter", "eq", "compressor", "distortion", "limiter", "chorus", "delay", "reverb", "spectrum"];

// A reorder may name an id twice or leave some out; the schema doesn't ask for a permutation.
it.each([
  { op: "add", kind: "delay" },
  { op: "add", kind: "delay", effectInstanceId: "delay", index: 9, params: {} },
  { op: "add", kind: "reverb", presetId: "Plate", params: { wet: 1 } },
  { op: "add", kind: "spectrum" },
  { op: "remove", effectInstanceId: "spectrum" },
  { op: "reorder", effectInstanceIds: ALL_KINDS },
  { op: "reorder", effectInstanceIds: ["eq", "eq"] },
  { op: "set_bypass", effectInstanceId: "eq", bypassed: false },
  { op: "set_route", effectInstanceId: "delay", route: "send" },
  { op: "apply_preset", effectInstanceId: "filter", presetId: "Tele" },
  { op: "set_params", effectInstanceId: "filter", params: { cutoffHz: 20, mode: "notch" } },
])("accepts %j", (operation) => {
  const input = { trackId: "t1", operations: [operation] };
  // Equality with the input shows that parsing writes in neither a default instance id nor
  // normalized params.
  expect(editEffectChainInputSchema.parse(input)).toEqual(input);
});

// The first row raises three issues, as the tests of an add don't stop at the first fault.
// "Filter" raises one despite its bad param, because without a known kind there is nothing to test
// params against. "constructor" and "toString" are names that plain objects inherit, so a careless
// lookup would find them.
it.each([
  [
    { op: "add", kind: "reverb", effectInstanceId: "delay-2", presetId: "Hall ", params: { "": 1 } },
    [
      'effectInstanceId: effectInstanceId "delay-2" must match kind "reverb" under the flat unique-kind model',
      'presetId: Unknown preset "Hall " for effect kind "reverb". There are: Plate, Hall',
      'params: Unknown reverb effect param key "". There are: enabled, decaySeconds, wet, route, preDelayMs, size, dampingHz, lowCutHz, width',
    ],
  ],
  [
    { op: "add", kind: "spectrum", presetId: "Warm" },
    ['presetId: Unknown preset "Warm" for effect kind "spectrum". There are: none'],
  ],
  [{ op: "add", kind: "delay", index: 10 }, ["index: too_big"]],
  [{ op: "add", kind: "delay", index: -1 }, ["index: too_small"]],
  [
    { op: "reorder", effectInstanceIds: ["eq", "constructor"] },
    ['effectInstanceIds.1: Unknown effect instance id "constructor" (expected a TrackEffectKind under the flat model)'],
  ],
  [{ op: "reorder", effectInstanceIds: [...ALL_KINDS, "eq"] }, ["effectInstanceIds: too_big"]],
  [
    { op: "set_params", effectInstanceId: "Filter", params: { nothing: 1 } },
    ['effectInstanceId: Unknown effect instance id "Filter" (expected a TrackEffectKind under the flat model)'],
  ],
  [
    { op: "set_route", effectInstanceId: "eq", route: "send" },
    ["route: set_route is only valid for chorus/delay/reverb (got eq)"],
  ],
  [
    { op: "apply_preset", effectInstanceId: "eq", presetId: "toString" },
    ['presetId: Unknown preset "toString" for effect kind "eq". There are: Gentle Shelf, Bright, Warm, Scoop, Flat'],
  ],
  [
    { op: "set_params", effectInstanceId: "filter", params: { drive: 1, cutoffHz: 10, tone: 1 } },
    [
      "params.cutoffHz: Too small: expected number to be >=20",
      'params: Unknown filter effect param key "drive, tone". There are: enabled, cutoffHz, q, mix, mode, slopeDbOct',
    ],
  ],
  [
    { op: "set_params", effectInstanceId: "filter", params: {} },
    ["params: set_params.params must include at least one parameter"],
  ],
])("refuses %j", (operation, issues) => {
  // The valid operation in front moves the tested one to index 1, which proves that paths carry
  // the right index and that a good neighbour adds no issue.
  const valid = { op: "remove", effectInstanceId: "eq" };
  expect(edit(valid, operation)).toEqual(issues.map((issue) => `operations.1.${issue}`));
});
