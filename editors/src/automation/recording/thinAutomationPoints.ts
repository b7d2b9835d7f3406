import type { AutomationPoint } from "@corvane/sound-catalog";

type Points = readonly AutomationPoint[];

/** Of the range of what was recorded. Farther off, it would be another curve. */
const WORST_TOLERANCE = 1 / 4;

/**
 * Leaves out the points that are missed least, until all curves together have no more than `room`. Their ends stay. Where
 * there is too little room for the curves to be known again, more points than that are left.
 */
export function thinAutomationPoints(curves: readonly Points[], room: number): readonly Points[] {
  const values = curves.flat().map(({ value }) => value);
  const highest = values.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);
  const range = highest - values.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
  let thinned = curves;
  const worst = range * WORST_TOLERANCE;
  for (let tolerance = range / 4096; thinned.flat().length > room && tolerance < worst; tolerance *= 1.5) {
    thinned = curves.map((points) => withinTolerance(points, tolerance));
  }
  return thinned;
}

/** The fewest points whose lines pass all others at no more than the tolerance. */
function withinTolerance(points: Points, tolerance: number): Points {
  const kept = new Set<number>([0, points.length - 1]);
  const pending: (readonly [number, number])[] = [[0, points.length - 1]];
  for (let run = pending.pop(); run; run = pending.pop()) {
    const [first, last] = run;
    const farthest = farthestFromLine(points, first, last);
    if (!farthest || farthest.distance <= tolerance) continue;
    kept.add(farthest.index);
    pending.push([first, farthest.index], [farthest.index, last]);
  }
  return points.filter((_, index) => kept.has(index));
}

function farthestFromLine(points: Points, first: number, last: number) {
  const [from, to] = [points[first], points[last]];
  if (!from || !to) return undefined;
  const slope = (to.value - from.value) / (to.timeBeats - from.timeBeats || 1);
  let farthest: { readonly index: number; readonly distance: number } | undefined;
  for (let index = first + 1; index < last; index += 1) {
    const { timeBeats, value } = points[index]!;
    const distance = Math.abs(from.value + slope * (timeBeats - from.timeBeats) - value);
    if (!farthest || distance > farthest.distance) farthest = { index, distance };
  }
  return farthest;
}
