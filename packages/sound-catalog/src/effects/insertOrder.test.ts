/*
 * Pins down how a stored chain of effects is read. The table feeds `normalizeInsertOrder` absent,
 * readable and damaged orders. The other tests cover slot lookup and the turning of a chain into
 * instances.
 */
import { expect, test } from "vitest";
import { TRACK_EFFECT_KINDS } from "./effectKinds.ts";
import { effectInstancesFromInsertOrder, normalizeInsertOrder, resolveEffectKindAtSlot } from "./insertOrder.ts";

test.each([
  [undefined, []],
  [null, []],
  [[], []],
  [
    ["delay", "filter"],
    ["delay", "filter"],
  ],
  [["delay", "delay"], TRACK_EFFECT_KINDS],
  [["delay", 3], TRACK_EFFECT_KINDS],
  [["delay", "Reverb"], TRACK_EFFECT_KINDS],
  // biome-ignore lint/suspicious/noSparseArray: a hole is no effect
  [[, "delay"], TRACK_EFFECT_KINDS],
  ["delay", TRACK_EFFECT_KINDS],
  [{ 0: "delay" }, TRACK_EFFECT_KINDS],
])("the stored order %j", (order, expected) => {
  const kinds = normalizeInsertOrder(order);
  expect(kinds).toEqual(expected);
  // Appending to the result and reading the same input again proves that the caller owns the
  // array: neither the stored order nor the shared default list changes with it.
  kinds.push("eq");
  expect(normalizeInsertOrder(order)).toEqual(expected);
});

test("a slot outside the chain holds no effect", () => {
  const at = (slot: number) => resolveEffectKindAtSlot(["eq", "reverb"], slot);
  // 2 and -1 are integers that index nothing; 0.5 and NaN are turned away before the lookup.
  expect([0, 1, 2, -1, 0.5, Number.NaN].map(at)).toEqual(["eq", "reverb", undefined, undefined, undefined, undefined]);
});

test("only an effect that is switched off is bypassed", () => {
  expect(effectInstancesFromInsertOrder(["eq", "delay"], { eq: false })).toEqual([
    { id: "eq", kind: "eq", order: 0, bypassed: true },
    { id: "delay", kind: "delay", order: 1, bypassed: false },
  ]);
  expect(effectInstancesFromInsertOrder(["eq"])[0]!.bypassed).toBe(false);
});
