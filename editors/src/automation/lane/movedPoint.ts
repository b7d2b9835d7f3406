import type { AutomationPoint } from "@corvane/sound-catalog";

/** A point that is being dragged, or was just let go. */
export interface MovedPoint {
  readonly from: AutomationPoint;
  readonly to: Pick<AutomationPoint, "timeBeats" | "value">;
}

/**
 * Moves only this point, in the lane as it is now: others may have changed it since the drag began. Null when they have
 * changed the point itself.
 */
export function movePoint(
  points: readonly AutomationPoint[],
  { from, to }: MovedPoint,
): readonly AutomationPoint[] | null {
  const index = points.findIndex((point) => isSamePlace(point, from));
  return index < 0 ? null : points.with(index, { ...points[index]!, ...to });
}

export const isSamePlace = (a: MovedPoint["to"], b: MovedPoint["to"]): boolean =>
  a.timeBeats === b.timeBeats && a.value === b.value;
