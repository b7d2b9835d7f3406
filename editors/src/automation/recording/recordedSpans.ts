// Lays what was recorded over the lane as it is by now: others may have drawn in it while the song played.
import type { AutomationLaneRecord } from "@corvane/project-ops";
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
  type AutomationPoint,
  type AutomationTarget,
  lookupParamSpec,
  type ParamSpecContext,
} from "@corvane/sound-catalog";
import { automationValueToLaneY, clampToSpec, FALLBACK_LANE_SPEC, type LaneSpec } from "../lane/laneScale.ts";
import { automationSampler, valueBetween } from "../sampleAutomationValue.ts";
import { automationPointsValueAt, HOLD_BEATS, linearPoint, sortAutomationPoints } from "./automationPoints.ts";
import { type LaneHeights, thinAutomationPoints } from "./thinAutomationPoints.ts";

export interface RecordedSpan {
  readonly from: number;
  readonly to: number;
  /** The first point has the value of the lane's old curve. */
  readonly joinsBefore: boolean;
  /** The last point has it. */
  readonly joinsAfter: boolean;
}

/** Spans that touch become one, also where a value was held until the next move. */
export function addRecordedSpan(spans: readonly RecordedSpan[], added: RecordedSpan): readonly RecordedSpan[] {
  const gap = 2 * HOLD_BEATS;
  const isApart = ({ from, to }: RecordedSpan) => to + gap < added.from || from > added.to + gap;
  const joined = spans
    .filter((span) => !isApart(span))
    .reduce((whole, span) => {
      const first = span.from < whole.from ? span : whole;
      const last = span.to > whole.to ? span : whole;
      return { from: first.from, joinsBefore: first.joinsBefore, to: last.to, joinsAfter: last.joinsAfter };
    }, added);
  return [...spans.filter(isApart), joined];
}

interface RecordedPoints {
  readonly points: readonly AutomationPoint[];
  readonly spans: readonly RecordedSpan[];
}

/**
 * The lane with what was recorded, in as few points as its room asks for. Where that isn't enough, it has more than a lane
 * may have. Outside the spans it stays as it is.
 */
export function layRecordedPoints(
  lane: Pick<AutomationLaneRecord, "target" | "points">,
  { points, spans }: RecordedPoints,
  context?: ParamSpecContext,
): readonly AutomationPoint[] {
  const spec = lookupParamSpec(lane.target, context);
  const oldValueAt = automationSampler(lane, context);
  const oldPointAt = (timeBeats: number): AutomationPoint => ({
    timeBeats,
    value: oldValueAt(timeBeats),
    curveToNext: lane.points.findLast((point) => point.timeBeats <= timeBeats)?.curveToNext ?? "linear",
  });
  const isIn = (span: RecordedSpan) => (point: AutomationPoint) =>
    point.timeBeats >= span.from && point.timeBeats <= span.to;

  const recorded = spans.map((span) => {
    const taken = pointsOfSpan(points, span).map((point) => {
      const { timeBeats } = point;
      const isJoin = (span.joinsBefore && timeBeats === span.from) || (span.joinsAfter && timeBeats === span.to);
      return isJoin ? oldPointAt(timeBeats) : point;
    });
    const end = span.to + HOLD_BEATS;
    // Otherwise what was held last would slide to the next point, however far away that is.
    const isFollowed = lane.points.some(({ timeBeats }) => timeBeats > end) || spans.some(({ from }) => from > end);
    const goesOn = !span.joinsAfter && isFollowed;
    const whole = goesOn ? [...taken, oldPointAt(end)] : taken;
    return whole.map((point) => ({ ...point, value: spec ? clampToSpec(spec, point.value) : point.value }));
  });
  const kept = lane.points.filter((point) => !spans.some((span) => isIn(span)(point)));
  // Half of it is left for the next takes.
  const room = (AUTOMATION_MAX_POINTS_PER_LANE - kept.length) / 2;
  return sortAutomationPoints([...kept, ...thinAutomationPoints(recorded, room, heightsOf(lane.target, spec)).flat()]);
}

/** With its ends, also where a straight line to a point beyond them has made them needless: that point may not stay. */
function pointsOfSpan(points: readonly AutomationPoint[], { from, to }: RecordedSpan): readonly AutomationPoint[] {
  const inside = points.filter(({ timeBeats }) => timeBeats >= from && timeBeats <= to);
  const ends = [from, to].flatMap((beat) => {
    const value = automationPointsValueAt(points, beat);
    const isThere = value === undefined || inside.some(({ timeBeats }) => timeBeats === beat);
    return isThere || !Number.isFinite(beat) ? [] : linearPoint(beat, value);
  });
  return sortAutomationPoints([...inside, ...ends]);
}

function heightsOf(target: AutomationTarget, spec: LaneSpec = FALLBACK_LANE_SPEC): LaneHeights {
  const ofValue = (value: number) => 1 - automationValueToLaneY(target, value, spec, 1, 0);
  return { ofValue, between: (from, to, beat) => ofValue(valueBetween(from, to, beat, spec)) };
}

/** Of a take that the lane has no room for, as much as there is: from its beginning up to `cutAt`. Null when there is none. */
export function fitRecordedPoints(
  lane: Pick<AutomationLaneRecord, "target" | "points">,
  recorded: RecordedPoints,
  context?: ParamSpecContext,
): (RecordedPoints & { readonly cutAt: number | null }) | null {
  const whole = layRecordedPoints(lane, recorded, context);
  if (whole.length <= AUTOMATION_MAX_POINTS_PER_LANE) return { points: whole, spans: recorded.spans, cutAt: null };
  let fitted: (RecordedPoints & { readonly cutAt: number }) | null = null;
  // To try one cut after the other would take seconds, in which nothing moves.
  let [first, end] = [0, AUTOMATION_MAX_POINTS_PER_LANE];
  while (first < end) {
    const middle = Math.floor((first + end) / 2);
    const cutAt = whole[middle]!.timeBeats;
    const spans = recorded.spans
      .filter(({ from }) => from < cutAt)
      .map((span) => (span.to > cutAt ? { ...span, to: cutAt, joinsAfter: true } : span));
    const points = layRecordedPoints(lane, { points: whole, spans }, context);
    if (points.length > AUTOMATION_MAX_POINTS_PER_LANE) end = middle;
    else {
      first = middle + 1;
      if (spans.length > 0) fitted = { points, spans, cutAt };
    }
  }
  return fitted;
}
