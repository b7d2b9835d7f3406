/*
 * Checks how points of a lane are merged, restored and taken back after others have changed it.
 * Each case gives the lane at three moments and compares the whole result, so the order of the
 * points counts as well.
 */
import { expect, it } from "vitest";
import { mergePoints, restorePoints, takeBackPoints } from "./mergedPoints.ts";

it("keeps two lanes' worth of points within what a lane holds, and their shape", () => {
  const lane = (offset: number, height: number) =>
    Array.from({ length: 300 }, (_, index) => ({
      timeBeats: index * 2 + offset,
      value: index === 150 ? height : index / 1000,
    }));
  // The base is empty and the lanes take even and odd beats, so no beat meets another: 600 points
  // come together and 88 must go. The spikes lie far from the line between their neighbours, and
  // the two ends are never candidates.
  const merged = mergePoints([], lane(0, 5), lane(1, -5));
  expect(merged).toHaveLength(512);
  expect(merged.filter(({ value }) => Math.abs(value) === 5)).toHaveLength(2);
  expect([merged[0], merged.at(-1)]).toEqual([lane(0, 5)[0], lane(1, -5).at(-1)]);
});

type Points = Parameters<typeof restorePoints>[0];

const at = (...beats: number[]): Points => beats.map((timeBeats) => ({ timeBeats, value: 0 }));

// In the last row three points return for four, so each looks for the nearest of those: 0 and 1
// find 0.5, which is untouched; 9 is as near to 8.5 as to 9.5, takes the first, finds it deleted
// and stays away.
it.each<[string, Record<"from" | "to" | "live" | "undone", Points>]>([
  ["moved, beside a new one", { to: at(0, 2), from: at(0, 4), live: at(0, 4, 6), undone: at(0, 2, 6) }],
  ["moved, and others have moved it on", { to: at(0, 2), from: at(0, 4), live: at(0, 6), undone: at(0, 6) }],
  ["deleted", { to: at(0, 2), from: at(0), live: at(0, 6), undone: at(0, 2, 6) }],
  [
    "put in the place of others, of which some were changed since",
    { to: at(0, 1, 9), from: at(0.5, 8, 8.5, 9.5), live: at(0.5, 7, 9.5), undone: at(0, 1, 7) },
  ],
])("takes back points that were %s", (_, { live, from, to, undone }) => {
  expect(restorePoints(live, from, to)).toEqual(undone);
});

it("leaves the points that others have drawn beside an edit's, also where they have changed or deleted some of those", () => {
  const [found, left, changed] = [1, 2, 3].map((value) => ({ timeBeats: 0, value }));
  expect(takeBackPoints([found!], [left!], [changed!, ...at(32)])).toEqual([found, ...at(32)]);
  // Here 4 went and 32 came, but 8 still stands between them, so 32 doesn't count as the moved 4
  // and stays.
  expect(takeBackPoints(at(0, 2), at(0, 4, 8), at(0, 8, 32))).toEqual(at(0, 2, 32));
});
