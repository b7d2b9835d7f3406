/*
 * Compares `LeftmostAtLeast` with a plain search on random lists, small numbers making ties and
 * misses common.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { LeftmostAtLeast } from "./leftmostAtLeast.ts";

test("hands out what a search through the whole list would find", async () => {
  const numbers = fc.array(fc.nat(20), { maxLength: 40 });
  await fc.assert(
    fc.property(numbers, numbers, (values, thresholds) => {
      const list = new LeftmostAtLeast(values);
      const left: (number | undefined)[] = [...values];
      for (const threshold of thresholds) {
        const expected = left.findIndex((value) => value !== undefined && value >= threshold);
        expect(list.take(threshold)).toBe(expected);
        // Emptied, not removed, so that later places still match those of the original list.
        if (expected >= 0) left[expected] = undefined;
      }
    }),
  );
});
