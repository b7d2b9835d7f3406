import type { AutomationPoint, AutomationTarget } from "@corvane/sound-catalog";
import { automationLaneYToValue, automationValueToLaneY, type LaneSpec } from "./laneScale.ts";

/** Which part of a lane is in view, and how what is put there snaps. */
export interface LaneView {
  readonly target: AutomationTarget;
  readonly spec: LaneSpec;
  readonly width: number;
  readonly pixelsPerBeat: number;
  /** The beat at the left edge. */
  readonly scrollX: number;
  /** 0 leaves everything where the pointer is. */
  readonly snapBeats: number;
}

export const beatToLaneX = ({ scrollX, pixelsPerBeat }: LaneView, beat: number): number =>
  (beat - scrollX) * pixelsPerBeat;

export const laneXToBeat = ({ scrollX, pixelsPerBeat }: LaneView, x: number): number =>
  pixelsPerBeat > 0 ? scrollX + x / pixelsPerBeat : scrollX;

export const BREAKPOINT_HIT_RADIUS = 6;

export const isPointInView = (view: LaneView, { timeBeats }: AutomationPoint): boolean => {
  const x = beatToLaneX(view, timeBeats);
  return x >= -BREAKPOINT_HIT_RADIUS && x <= view.width + BREAKPOINT_HIT_RADIUS;
};

/** Where a point lands that is put at a place of the lane. */
export function pointAtPlace(view: LaneView, x: number, y: number): Pick<AutomationPoint, "timeBeats" | "value"> {
  const { target, spec, snapBeats } = view;
  const beat = laneXToBeat(view, x);
  const snapped = snapBeats > 0 ? Math.round(beat / snapBeats) * snapBeats : beat;
  return { timeBeats: Math.max(0, snapped), value: automationLaneYToValue(target, y, spec) };
}

const FINEST_STEP_BEATS = 1 / 16;
/** Too little to be seen. */
const BESIDE_BEATS = 1e-4;

/** The visible part of the curve, as the `points` of a polyline. */
export function laneCurve(
  view: LaneView,
  points: readonly AutomationPoint[],
  valueAt: (beat: number) => number,
): readonly string[] {
  const { target, spec, scrollX, pixelsPerBeat, snapBeats, width } = view;
  if (points.length === 0 || !(pixelsPerBeat > 0)) return [];
  const step = Math.max(snapBeats, FINEST_STEP_BEATS, 1 / pixelsPerBeat);
  const start = Math.max(0, Math.floor(scrollX / step) * step);
  const end = laneXToBeat(view, width);
  const beats = [end];
  for (let index = 0; start + index * step < end; index += 1) beats.push(start + index * step);
  // The curve has its corners and jumps at the points, wherever the grid is.
  for (const { timeBeats } of points) {
    if (timeBeats >= start && timeBeats < end)
      beats.push(timeBeats - BESIDE_BEATS, timeBeats, timeBeats + BESIDE_BEATS);
  }
  return beats
    .sort((a, b) => a - b)
    .map((beat) => {
      const y = automationValueToLaneY(target, valueAt(beat), spec);
      return `${beatToLaneX(view, beat).toFixed(2)},${y.toFixed(2)}`;
    });
}
