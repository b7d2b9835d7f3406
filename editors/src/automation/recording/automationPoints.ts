// Arithmetic of recorded points, which always run in straight lines. None of it changes the list it is given.
import type { AutomationPoint } from "@corvane/sound-catalog";

type Points = readonly AutomationPoint[];

/** Nearer to each other, in beats, two points are at the same time. */
const SAME_BEAT = 1e-9;
const SAME_VALUE = 1e-6;

/** How shortly before a move its old value is written down, and how shortly after it: too short to be heard as a slide. */
export const HOLD_BEATS = 1 / 960;

export const sortAutomationPoints = (points: Points): AutomationPoint[] =>
  points.toSorted((a, b) => a.timeBeats - b.timeBeats);

export const linearPoint = (timeBeats: number, value: number): AutomationPoint => ({
  timeBeats,
  value,
  curveToNext: "linear",
});

/** Undefined for an empty list. */
export function automationPointsValueAt(points: Points, beat: number): number | undefined {
  const sorted = sortAutomationPoints(points);
  const next = sorted.findIndex(({ timeBeats }) => timeBeats >= beat);
  if (next <= 0) return sorted.at(next)?.value;
  return valueOnLine(sorted[next - 1]!, sorted[next]!, beat);
}

function valueOnLine(from: AutomationPoint, to: AutomationPoint, beat: number): number {
  const span = to.timeBeats - from.timeBeats;
  return span < SAME_BEAT ? to.value : from.value + ((to.value - from.value) * (beat - from.timeBeats)) / span;
}

export function upsertAutomationPoint(points: Points, beat: number, value: number): Points {
  const at = Math.max(0, beat);
  const last = points.at(-1);
  // As nearly always: a fader that is held for minutes has thousands of points, and gets sixty more each second.
  if (last && at - last.timeBeats > SAME_BEAT) return [...points, linearPoint(at, value)];
  const others = points.filter(({ timeBeats }) => Math.abs(timeBeats - at) > SAME_BEAT);
  return sortAutomationPoints([...others, linearPoint(at, value)]);
}

export const truncateAutomationPointsAt = (points: Points, beat: number): Points =>
  points.filter(({ timeBeats }) => timeBeats < beat - SAME_BEAT);

/** Without the points that a straight line passes through anyway. */
export function simplifyAutomationPoints(points: Points): Points {
  let kept: AutomationPoint[] = [];
  for (const point of sortAutomationPoints(points)) {
    const last = kept.at(-1);
    if (last && point.timeBeats - last.timeBeats <= SAME_BEAT) kept.pop();
    kept.push(point);
  }
  for (let before = Number.POSITIVE_INFINITY; kept.length > 2 && kept.length < before; ) {
    before = kept.length;
    kept = withoutPointsOnLines(kept);
  }
  return kept;
}

function withoutPointsOnLines(points: Points): AutomationPoint[] {
  const kept = [points[0]!];
  for (let index = 1; index < points.length - 1; index += 1) {
    if (!isOnLine(kept.at(-1)!, points[index]!, points[index + 1]!)) kept.push(points[index]!);
  }
  return [...kept, points.at(-1)!];
}

function isOnLine(from: AutomationPoint, point: AutomationPoint, to: AutomationPoint): boolean {
  if (to.timeBeats - from.timeBeats > SAME_BEAT) {
    return Math.abs(valueOnLine(from, to, point.timeBeats) - point.value) <= SAME_VALUE;
  }
  return Math.abs(from.value - point.value) <= SAME_VALUE && Math.abs(point.value - to.value) <= SAME_VALUE;
}

/** Lays the recorded points over what the lane had from `start` to `end`. */
function replaceSpan(base: Points, recorded: Points, start: number, end: number): Points {
  const isBefore = ({ timeBeats }: AutomationPoint) => timeBeats < start - SAME_BEAT;
  const isAfter = ({ timeBeats }: AutomationPoint) => timeBeats > end + SAME_BEAT;
  const inside = recorded.filter((point) => !isBefore(point) && !isAfter(point));
  return simplifyAutomationPoints([...base.filter(isBefore), ...inside, ...base.filter(isAfter)]);
}

export function spliceGesturePoints(
  base: Points,
  gesture: Points,
  range: { readonly start: number; readonly end: number },
  endValue?: number,
): Points {
  const [start, end] = [Math.max(0, range.start), Math.max(0, range.end)];
  const ending = endValue === undefined ? [] : [linearPoint(end, endValue)];
  return replaceSpan(base, [...gesture, ...ending], start, end);
}

/** The gesture's last value holds on until its release. */
export function spliceLatchedGesture(
  base: Points,
  gesture: Points,
  range: { readonly start: number; readonly end: number; readonly release: number },
  value: number,
): Points {
  const [start, end] = [Math.max(0, range.start), Math.max(0, range.end)];
  const last = Math.max(end, range.release);
  const held = last - end > SAME_BEAT ? [linearPoint(last, value)] : [];
  return replaceSpan(base, [...gesture, linearPoint(end, value), ...held], start, last);
}

export function applyLatchHold(base: Points, hold: { readonly beat: number; readonly value: number }, until: number) {
  const range = { start: hold.beat, end: hold.beat, release: until };
  return spliceLatchedGesture(base, [], range, hold.value);
}
