/*
 * Checks how ticks become bars and beats: meter changes go through `meterSegments`, and the
 * resulting list feeds the position lookups, so segments and lookups must share one ppq. Expected
 * beats are rounded to thousandths, hence the cases one tick before a bar.
 */
import { expect, test } from "vitest";
import { barsElapsed, countsFileBars, meterSegments, positionAt, timelinePositionAt } from "./fileTimeline.ts";

const meterAt = (ticks: number, signature: string) => {
  const [numerator = 4, denominator = 4] = signature.split("/").map(Number);
  return { ticks, numerator, denominator };
};

// At 3840 ticks a quarter, tick 15359 is beat 4.9997 of 4/4, which rounds to 5 and so becomes 2:1.
test.each<[signature: string, ppq: number, ticks: number, bar: number, beat: number]>([
  ["6/8", 480, 720, 1, 2],
  ["6/8", 480, 1440, 2, 1],
  ["3/8", 480, 720, 1, 2.5],
  ["3/8", 480, 1440, 2, 1],
  ["2/2", 480, 960, 2, 1],
  ["4/4", 3840, 3839, 1, 2],
  ["4/4", 3840, 15359, 2, 1],
  ["4/4", 96, 32, 1, 1.333],
])("in %s at %d ticks, tick %d is %d:%d", (signature, ppq, ticks, bar, beat) => {
  expect(positionAt(ticks, meterSegments([meterAt(0, signature)], ppq), ppq)).toEqual({ bar, beat, segment: 0 });
});

test("a change begins a bar, and of two on one tick the later counts", () => {
  const changes = [meterAt(4800, "6/8"), meterAt(4800, "3/4"), meterAt(6240, "7/8")];
  const segments = meterSegments(changes, 480);
  // No change stands at 0, so a 4/4 segment is put first. Tick 4800 is 2.5 of its bars, and the
  // cut third bar still counts: 1 + 3 = 4.
  expect(segments.map(({ ticks, bar }) => [ticks, bar])).toEqual([
    [0, 1],
    [4800, 4],
    [4800, 4],
    [6240, 5],
  ]);
  expect(segments.map(countsFileBars)).toEqual([true, true, true, false]);
  const places = [4799, 4800, 5280, 6240, 9600].map((ticks) => positionAt(ticks, segments, 480));
  expect(places).toEqual([
    { bar: 3, beat: 2.998, segment: 0 },
    { bar: 4, beat: 1, segment: 2 },
    { bar: 4, beat: 2, segment: 2 },
    { bar: 5, beat: 1, segment: 3 },
    { bar: 6, beat: 1, segment: 3 },
  ]);
  // A bar counts as soon as one tick of it has passed.
  expect([0, 1, 4800, 4801, 6240, 6241].map((ticks) => barsElapsed(ticks, segments, 480))).toEqual([0, 1, 3, 4, 4, 5]);
  expect(timelinePositionAt(160, segments, 480)).toEqual({ bar: 1, beat: 1.333, quarterNotes: 0.333333 });
});

test("a tick that rounds up to a new meter lies in it", () => {
  const segments = meterSegments([meterAt(0, "4/4"), meterAt(15360, "6/8"), meterAt(15360, "3/4")], 3840);
  // Segment 2, not 1: both changes lie on tick 15360, and the later one holds.
  expect(positionAt(15359, segments, 3840)).toEqual({ bar: 2, beat: 1, segment: 2 });
});
