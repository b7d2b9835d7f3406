import type { AutomationPoint } from "@corvane/sound-catalog";

type Points = readonly AutomationPoint[];

/** How a lane plays. Heights go from 0 to 1: a step of one size is heard alike wherever it is. */
export interface LaneHeights {
  ofValue(value: number): number;
  /** Of what is played between two points. */
  between(from: AutomationPoint, to: AutomationPoint, beat: number): number;
}

// Of the range of what was recorded:
/** Nobody hears in a move that it is so little off. */
const FINEST_TOLERANCE = 1 / 64;
/** Farther off, it would be another curve. */
const WORST_TOLERANCE = 1 / 8;

/**
 * Leaves out the points that nobody would miss, and then those that are missed least, until all curves together have no
 * more than `room`. Their ends stay. Where there is too little room for the curves to be known again, more points than that
 * are left.
 */
export function thinAutomationPoints(curves: readonly Points[], room: number, lane: LaneHeights): readonly Points[] {
  const heights = curves.flat().map(({ value }) => lane.ofValue(value));
  const highest = heights.reduce((a, b) => Math.max(a, b), 0);
  const range = highest - heights.reduce((a, b) => Math.min(a, b), 1);
  let thinned = curves;
  for (let tolerance = FINEST_TOLERANCE; tolerance < WORST_TOLERANCE; tolerance *= 1.5) {
    thinned = thinned.map((points) => withinTolerance(points, tolerance * range, lane));
    if (thinned.flat().length <= room) break;
  }
  return thinned;
}

/** A curve is thinned in pieces of so many points: in one piece, one with many equal swings would take seconds. */
const PIECE_POINTS = 2000;

/** Few points whose lines pass all others at no more than the tolerance. */
function withinTolerance(points: Points, tolerance: number, lane: LaneHeights): Points {
  const heights = points.map(({ value }) => lane.ofValue(value));
  const pending: (readonly [number, number])[] = [];
  for (let first = 0; first < points.length; first += PIECE_POINTS) {
    pending.push([first, Math.min(first + PIECE_POINTS, points.length - 1)]);
  }
  const kept = new Set(pending.flat());
  for (let run = pending.pop(); run; run = pending.pop()) {
    const [first, last] = run;
    let farthest = { index: first, distance: tolerance };
    for (let index = first + 1; index < last; index += 1) {
      const played = lane.between(points[first]!, points[last]!, points[index]!.timeBeats);
      const distance = Math.abs(played - heights[index]!);
      if (distance > farthest.distance) farthest = { index, distance };
    }
    if (farthest.index === first) continue;
    kept.add(farthest.index);
    pending.push([first, farthest.index], [farthest.index, last]);
  }
  return points.filter((_, index) => kept.has(index));
}
