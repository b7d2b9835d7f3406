/*
 * Tests how a modulation matrix is normalized, updated, combined and compared, first with fixed
 * examples and then with random ones. Two forms of update run through all of it: keyed entries,
 * which set or remove single source and target pairs, and whole lists of slots, which replace the
 * matrix. An OFF_SLOT in a list marks the second form.
 */
import * as fc from "fast-check";
import { describe, expect, test } from "vitest";
import {
  applyKeyedToSlots,
  applySynthModMatrixUpdate,
  combineSynthModMatrixUpdates,
  diffSynthModMatrix,
  normalizeKeyedEntry,
  normalizeSlot,
  normalizeSynthModMatrix,
  OFF_SLOT,
  type SynthModMatrixEntry,
} from "./modMatrix.ts";
import { type SynthModRoute, type SynthModRouteUpdate, synthModRouteKey } from "./modRoute.ts";

const a: SynthModRoute = { source: "lfo1", target: "pan", depth: 0.5 };
const b: SynthModRoute = { source: "env2", target: "filterCutoff", depth: 0.2 };
const c: SynthModRoute = { source: "velocity", target: "ampLevel", depth: 0.3 };
/**
 * Names the pair only; a removal carries no depth.
 */
const without = ({ source, target }: SynthModRoute): SynthModRouteUpdate => ({ source, target, remove: true });

test("a stored matrix becomes one route for each pair", () => {
  const stored = [
    { ...a, depth: 0.6 },
    OFF_SLOT,
    { source: "filterEnv", target: "filterCutoff", depth: 0.2 },
    { ...a, depth: 0.7 },
    { source: "lfo1", target: "toString", depth: 1 },
    null,
    { ...c, depth: 0 },
  ];
  // The two routes from lfo1 to pan add up to 1.3 and are limited to 1. The source "filterEnv"
  // comes out as "env2", the empty slot and the unusable entries vanish, and a route with depth 0
  // stays.
  expect(normalizeSynthModMatrix(stored)).toEqual([{ ...a, depth: 1 }, b, { ...c, depth: 0 }]);
  expect(normalizeSynthModMatrix({ 0: a, length: 1 })).toEqual([]);
});

// A slot has a position to keep, so it stays with depth 0; a keyed entry has none and can be left
// out. Text is not converted to a number in either case.
test("a depth that is no number empties a slot and drops a keyed entry", () => {
  expect(normalizeSlot({ ...a, depth: 2 }).depth).toBe(1);
  expect(normalizeSlot({ ...a, depth: "0.5" }).depth).toBe(0);
  expect(normalizeKeyedEntry({ ...a, depth: "0.5" })).toBeUndefined();
  expect(normalizeKeyedEntry({ ...a, depth: undefined })).toBeUndefined();
  expect(normalizeKeyedEntry({ ...a, remove: true })).toStrictEqual(without(a));
});

// An entry with an unknown target makes the list a replacement as well, which is why the last case
// loses both a and b.
describe("an update", () => {
  test.each<[string, unknown[], SynthModRoute[]]>([
    ["that is empty changes nothing", [], [a, b]],
    ["with one empty slot clears the matrix", [OFF_SLOT], []],
    ["removes a route", [without(a), without(c)], [b]],
    ["sets a route in its place and appends a new one", [c, { ...a, depth: -0.1 }], [{ ...a, depth: -0.1 }, b, c]],
    ["with an unknown target replaces the matrix", [c, { ...a, target: "reverb" }], [c]],
  ])("%s", (_, update, expected) => {
    expect(applySynthModMatrixUpdate([a, b], update)).toEqual(expected);
  });

  test("still removes after it was combined with another", () => {
    // The removal must survive although it cancels the first update, because the matrix that it
    // will meet may already hold the pair.
    expect(combineSynthModMatrixUpdates([a], [without(a), c])).toEqual([without(a), c]);
    // The first update replaces the matrix, so the result has to go on doing so; the removed route
    // leaves an empty slot behind.
    expect(combineSynthModMatrixUpdates([OFF_SLOT, a], [without(a), c])).toEqual([OFF_SLOT, OFF_SLOT, c]);
    expect(combineSynthModMatrixUpdates([a], [OFF_SLOT, b])).toEqual([OFF_SLOT, b]);
    expect(combineSynthModMatrixUpdates(undefined, null)).toBeUndefined();
  });

  // The new depth goes into the first slot of the pair and the others are emptied; left alone,
  // they would be added to it. The number of slots stays the same.
  test("reaches every slot of a pair", () => {
    const slots = [a, OFF_SLOT, a];
    expect(applyKeyedToSlots(slots, [without(a)])).toEqual([OFF_SLOT, OFF_SLOT, OFF_SLOT]);
    expect(applyKeyedToSlots(slots, [{ ...a, depth: 0.1 }])).toEqual([{ ...a, depth: 0.1 }, OFF_SLOT, OFF_SLOT]);
  });
});

// Keyed entries can neither reorder routes nor insert one between others, since new ones are
// appended. Such differences come out as the full list with an OFF_SLOT at the end, which makes it
// a replacement.
test.each<[string, SynthModRoute[], SynthModRoute[], SynthModMatrixEntry[]]>([
  ["another order", [a, b], [b, a], [b, a, OFF_SLOT]],
  ["a new depth and a new route", [a, b], [a, { ...b, depth: 1 }, c], [{ ...b, depth: 1 }, c]],
  ["one route less", [a, b, c], [b, c], [without(a)]],
  ["no routes", [a, b], [], [without(a), without(b)]],
  ["a new route in between", [a, b], [a, c, b], [a, c, b, OFF_SLOT]],
  ["one of two that added up", [a, { ...a, depth: 0.1 }], [{ ...a, depth: 0.1 }], [{ ...a, depth: 0.1 }, OFF_SLOT]],
])("the difference to %s", (_, from, to, expected) => {
  expect(diffSynthModMatrix(from, to)).toEqual(expected);
});

describe("for any matrix", () => {
  // Only 3 × 2 = 6 pairs, so that lists of up to six entries often repeat one.
  const pair = {
    source: fc.constantFrom("lfo1", "lfo2", "env2"),
    target: fc.constantFrom("pan", "filterCutoff"),
  };
  const route = fc.record({ ...pair, depth: fc.constantFrom(-1, -0.25, 0, 0.5) });
  const removal = fc.record({ ...pair, remove: fc.constant(true) });
  const stored = fc.array(fc.oneof({ weight: 9, arbitrary: route }, fc.constant(OFF_SLOT)), { maxLength: 6 });
  const update = fc.array(fc.oneof({ weight: 9, arbitrary: fc.oneof(route, removal) }, fc.constant(OFF_SLOT)), {
    maxLength: 6,
  });

  test("the difference leads from one to the other", async () => {
    await fc.assert(
      fc.property(stored, stored.map(normalizeSynthModMatrix), (from, to) => {
        // The target is normalized beforehand, because applying an update yields a normalized
        // matrix; the start may hold repeated pairs and empty slots.
        expect(applySynthModMatrixUpdate(from, diffSynthModMatrix(from, to))).toEqual(to);
      }),
    );
  });

  test("two updates in one do what they do one after the other", async () => {
    // Order is left out of the comparison: a route that is removed and then set again in turn
    // moves to the end, while a combined update may leave it in place.
    const sorted = (routes: SynthModRoute[]) =>
      routes.toSorted((x, y) => (synthModRouteKey(x) < synthModRouteKey(y) ? -1 : 1));
    await fc.assert(
      fc.property(stored, update, update, (routes, first, second) => {
        // Nothing to combine gives undefined, and an empty update stands in for it, as that
        // changes nothing.
        const combined = combineSynthModMatrixUpdates(first, second) ?? [];
        const inTurn = applySynthModMatrixUpdate(applySynthModMatrixUpdate(routes, first), second);
        expect(sorted(applySynthModMatrixUpdate(routes, combined))).toEqual(sorted(inTurn));
      }),
    );
  });
});
