import { clampNumber } from "@corvane/sound-catalog";

/** Heights of the velocity lane, in pixels. */
export const DEFAULT_VELOCITY_LANE_HEIGHT = 80;
export const MIN_VELOCITY_LANE_HEIGHT = 48;
const MAX_VELOCITY_LANE_HEIGHT = 240;

export type VelocityLaneStyle = "stems" | "curve";
const DEFAULT_VELOCITY_LANE_STYLE: VelocityLaneStyle = "stems";

/** 0 is a hidden lane; one that would be too low to use is hidden. */
export function normalizeVelocityLaneHeight(height: unknown): number {
  const clamped = clampNumber(height, 0, MAX_VELOCITY_LANE_HEIGHT, DEFAULT_VELOCITY_LANE_HEIGHT);
  return clamped < MIN_VELOCITY_LANE_HEIGHT ? 0 : Math.round(clamped);
}

export const resolveVelocityLaneStyle = (style: unknown): VelocityLaneStyle =>
  style === "curve" ? "curve" : DEFAULT_VELOCITY_LANE_STYLE;
