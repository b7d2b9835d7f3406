import type { KeyboardEvent } from "react";
import type { GesturePress } from "../gesture.ts";
import { clamp01 } from "./clamp01.ts";
import type { ControlScale } from "./curves/controlScale.ts";
import { DEAD_ZONE_PX, type FollowPointer, fullTravelPx, verticalDelta, wheelTravel } from "./useValueControl.ts";
import { SWIPE_PAUSE_MS } from "./wheelSwipe.ts";

export interface ParamRange {
  readonly min: number;
  readonly max: number;
  readonly scale: ControlScale;
  readonly fineStep: number;
  readonly coarseStep: number;
  /** The value only stops at multiples of it above `min`. */
  readonly snapStep?: number;
}

export const clampToRange = (value: number, { min, max }: Pick<ParamRange, "min" | "max">): number =>
  Math.min(max, Math.max(min, value));

function valueAt(position: number, range: ParamRange): number {
  const { scale, min, snapStep } = range;
  const value = clampToRange(scale.fromPosition(clamp01(position)), range);
  return snapStep ? clampToRange(min + Math.round((value - min) / snapStep) * snapStep, range) : value;
}

/** Begins to count where the press becomes a drag, and anew where Shift is pressed or let go, so that nothing jumps. */
export function followParam(press: Pick<GesturePress, "clientY" | "shiftKey">, value: number, range: ParamRange) {
  let anchor: { clientY: number; value: number; shiftKey: boolean } | undefined;
  let last = value;
  const follow: FollowPointer = ({ clientY, shiftKey }) => {
    const up = press.clientY - clientY;
    if (!anchor && Math.abs(up) <= DEAD_ZONE_PX) return undefined;
    anchor ??= { clientY: press.clientY - Math.sign(up) * DEAD_ZONE_PX, value, shiftKey: press.shiftKey };
    if (anchor.shiftKey !== shiftKey) anchor = { clientY, value: last, shiftKey };
    const travelled = (anchor.clientY - clientY) / fullTravelPx({ shiftKey });
    last = valueAt(range.scale.toPosition(anchor.value) + travelled, range);
    return last;
  };
  return follow;
}

const UNITS_PER_STEP = 100;
const FINE_UNITS_PER_STEP = 500;

/**
 * Turns the wheel of one control into values. Small turns add up: to a step on a control that snaps, and on any other to
 * what its owner can keep, who may round each of them back to where it was.
 */
export function createParamWheel() {
  let collected = 0;
  let position = 0;
  let lastTurn = -Infinity;
  return (event: WheelEvent, value: number, range: ParamRange): number | undefined => {
    const isFirst = event.timeStamp - lastTurn > SWIPE_PAUSE_MS;
    lastTurn = event.timeStamp;
    if (!range.snapStep) {
      position = clamp01((isFirst ? range.scale.toPosition(value) : position) + wheelTravel(event));
      return valueAt(position, range);
    }
    if (isFirst) collected = 0;
    collected += verticalDelta(event);
    const unitsPerStep = event.shiftKey ? FINE_UNITS_PER_STEP : UNITS_PER_STEP;
    const steps = Math.trunc(collected / unitsPerStep);
    if (steps === 0) return undefined;
    collected -= steps * unitsPerStep;
    return clampToRange(value - steps * range.snapStep, range);
  };
}

export function paramAfterKey(
  { key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">,
  value: number,
  range: ParamRange,
): number | undefined {
  // A value that snaps goes step by step, any other first in leaps.
  const step = Boolean(range.snapStep) === shiftKey ? range.coarseStep : range.fineStep;
  const moves: Record<string, number> = {
    ArrowUp: value + step,
    ArrowRight: value + step,
    ArrowDown: value - step,
    ArrowLeft: value - step,
    PageUp: value + 2 * range.coarseStep,
    PageDown: value - 2 * range.coarseStep,
    Home: range.min,
    End: range.max,
  };
  const moved = moves[key];
  return moved === undefined ? undefined : clampToRange(moved, range);
}
