import { expect, it } from "vitest";
import { mergePoints } from "./mergedPoints.ts";

it("keeps two lanes' worth of points within what a lane holds, and their shape", () => {
  const lane = (offset: number, height: number) =>
    Array.from({ length: 300 }, (_, index) => ({
      timeBeats: index * 2 + offset,
      value: index === 150 ? height : index / 1000,
    }));
  const merged = mergePoints([], lane(0, 5), lane(1, -5));
  expect(merged).toHaveLength(512);
  expect(merged.filter(({ value }) => Math.abs(value) === 5)).toHaveLength(2);
  expect([merged[0], merged.at(-1)]).toEqual([lane(0, 5)[0], lane(1, -5).at(-1)]);
});
