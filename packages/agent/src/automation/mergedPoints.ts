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
  const changed = changedBeats(base, mine);
  const isMine = ({ timeBeats }: AutomationPoint) =>
    changed.has(timeBeats) || recorded.some(([from, to]) => timeBeats >= from && timeBeats <= to);
  const merged = [...theirs.filter((point) => !isMine(point)), ...mine.filter(isMine)];
  return withinLimit(sortAutomationPoints(merged));
}

/**
 * A lane's points with what a step did to them taken from `from` to `to`, and what others have drawn since. Where they have
 * changed what the step had put in a point's place, that doesn't come back beside it.
 */
export function restorePoints(live: Points, from: Points, to: Points): Points {
  const [own, theirs] = [changedBeats(from, to), changedBeats(from, live)];
  const ownOf = (points: Points) => points.filter(({ timeBeats }) => own.has(timeBeats));
  const [made, former] = [ownOf(from), ownOf(to)];
  // A gesture that moves points keeps their number.
  const successorOf = ({ timeBeats }: AutomationPoint, index: number) =>
    made.length === former.length ? made[index] : nearest(made, timeBeats);
  const gone = new Set(former.filter((point, index) => theirs.has(successorOf(point, index)?.timeBeats ?? -1)));
  const returning = to.filter((point) => !gone.has(point));
  return mergePoints(from, live, returning);
}

/**
 * The points of a lane without an edit that had led from `found` to `left`. What others have put in the place of its points
 * since goes as well: the former ones would come back among theirs.
 */
export function takeBackPoints(found: Points, left: Points, present: Points): Points {
  const [own, theirs] = [changedBeats(found, left), changedBeats(left, present)];
  const isOwn = ({ timeBeats }: AutomationPoint) => own.has(timeBeats);
  const isTheirs = ({ timeBeats }: AutomationPoint) => theirs.has(timeBeats);
  const [made, gone, anew] = [left.filter(isOwn), left.filter(isTheirs), present.filter(isTheirs)];
  // Who has only given them other values has put nothing in their place: what else is new there was drawn beside them.
  const beats = new Set(present.map(({ timeBeats }) => timeBeats));
  const areReplaced = made.every(isTheirs) && made.some(({ timeBeats }) => !beats.has(timeBeats));
  const staying = present.filter((point) => !isTheirs(point));
  const isBeside = (one: AutomationPoint, other: AutomationPoint) => {
    const [from, to] = [one.timeBeats, other.timeBeats].toSorted((a, b) => a - b) as [number, number];
    return !staying.some(({ timeBeats }) => timeBeats > from && timeBeats < to);
  };
  // A gesture that moves points keeps their number, and seldom takes one past another.
  const isInPlace = (point: AutomationPoint, index: number) =>
    gone.length === anew.length ? isOwn(gone[index]!) && isBeside(gone[index]!, point) : areReplaced;
  const replacing = new Set(found.some(isOwn) ? anew.filter(isInPlace) : []);
  return mergePoints(
    left,
    found,
    present.filter((point) => !replacing.has(point)),
  );
}

function nearest(points: Points, beat: number): AutomationPoint | undefined {
  const distance = ({ timeBeats }: AutomationPoint) => Math.abs(timeBeats - beat);
  return points.toSorted((one, other) => distance(one) - distance(other))[0];
}

/** Points at the same beat make a jump, and mean something only together. */
function changedBeats(before: Points, after: Points): ReadonlySet<number> {
  const [earlier, later] = [before, after].map((points) => Map.groupBy(points, ({ timeBeats }) => timeBeats));
  const beats = [...earlier!.keys(), ...later!.keys()];
  return new Set(beats.filter((beat) => !valuesEqual(earlier!.get(beat), later!.get(beat))));
}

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
