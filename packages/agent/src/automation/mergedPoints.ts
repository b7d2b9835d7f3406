import { sortAutomationPoints, valuesEqual } from "@corvane/project-ops";
import { AUTOMATION_MAX_POINTS_PER_LANE, type AutomationPoint } from "@corvane/sound-catalog";

type Points = readonly AutomationPoint[];

/** From one beat to another. */
export type BeatSpan = readonly [from: number, to: number];

/** Where a change of a lane says which parts of it were recorded, within its metadata: a list of `BeatSpan`. */
export const RECORDED_SPANS_METADATA_KEY = "__recordedSpans";

/**
 * The points of a lane that two have changed since `base`. Where both changed a beat, mine hold, and so they do all through
 * what I recorded: of two rides over the same bars, half of each would be none.
 */
export function mergePoints(base: Points, mine: Points, theirs: Points, recorded: readonly BeatSpan[] = []): Points {
  if (valuesEqual(theirs, base) || valuesEqual(theirs, mine)) return mine;
  const changed = new Set([...without(mine, base), ...without(base, mine)].map(({ timeBeats }) => timeBeats));
  const isMine = ({ timeBeats }: AutomationPoint) =>
    changed.has(timeBeats) || recorded.some(([from, to]) => timeBeats >= from && timeBeats <= to);
  const merged = [...theirs.filter((point) => !isMine(point)), ...mine.filter(isMine)];
  return withinLimit(sortAutomationPoints(merged));
}

const without = (points: Points, others: Points) =>
  points.filter((point) => !others.some((other) => valuesEqual(other, point)));

/** Two halves may be more than a lane holds: then those go that are missed least. */
function withinLimit(points: Points): Points {
  const kept = [...points];
  while (kept.length > AUTOMATION_MAX_POINTS_PER_LANE) {
    let least = { index: 0, distance: Number.POSITIVE_INFINITY };
    for (let index = 1; index < kept.length - 1; index += 1) {
      const distance = distanceFromLine(kept[index - 1]!, kept[index]!, kept[index + 1]!);
      if (distance < least.distance) least = { index, distance };
    }
    kept.splice(least.index, 1);
  }
  return kept;
}

function distanceFromLine(from: AutomationPoint, point: AutomationPoint, to: AutomationPoint): number {
  const slope = (to.value - from.value) / (to.timeBeats - from.timeBeats || 1);
  return Math.abs(from.value + slope * (point.timeBeats - from.timeBeats) - point.value);
}
