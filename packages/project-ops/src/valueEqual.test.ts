/*
 * Runs a table of value pairs through valuesEqual in both orders, since its member comparison
 * walks the left record and then merely counts what the right one holds.
 */
import { expect, it } from "vitest";
import { valuesEqual } from "./valueEqual.ts";

it.each([
  [{ a: 1, b: [{ c: 2 }] }, { b: [{ c: 2 }], a: 1 }, true],
  [{ a: undefined }, {}, true],
  [0, -0, true],
  [Number.NaN, null, true],
  [undefined, undefined, true],
  [undefined, null, false],
  [{ a: null }, {}, false],
  [{ toString: null }, { a: null }, false],
  [[1, 2], [2, 1], false],
  ["1", 1, false],
])("compares %o and %o as JSON would have them", (left, right, equal) => {
  expect(valuesEqual(left, right)).toBe(equal);
  expect(valuesEqual(right, left)).toBe(equal);
});
