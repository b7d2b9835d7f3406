// Which height in its lane a value has, from 0 at the bottom to 1 at the top.
import { dbToFaderPosition, faderPositionToDb } from "@corvane/page/project/read";
import { clamp01 } from "@corvane/page/ui";
import type { AutomationTarget, ParamSpec } from "@corvane/sound-catalog";

export type LaneSpec = Pick<ParamSpec, "min" | "max" | "unit" | "interpolation" | "laneScale">;

/** For a target that the catalogue doesn't know. */
export const FALLBACK_LANE_SPEC: LaneSpec = { min: 0, max: 1, unit: "normalized", interpolation: "linear" };

export const AUTOMATION_LANE_HEIGHT = 56;
/** Left free at the top and the bottom, so that points at the ends are whole. */
export const AUTOMATION_LANE_INSET = 6;
export const AUTOMATION_ADD_ROW_HEIGHT = 32;
export const AUTOMATION_AMPLITUDE_FLOOR_DB = -60;

/** What a track's automation adds to the height of its row. */
export const automationAreaHeight = (isVisible: boolean, laneCount: number): number =>
  isVisible ? laneCount * AUTOMATION_LANE_HEIGHT + AUTOMATION_ADD_ROW_HEIGHT : 0;

/** These lanes look like the faders that they move. */
export const isFaderAutomationTarget = (target: AutomationTarget): boolean =>
  target.kind === "master" || (target.kind === "track" && target.param === "volume");

export function automationLaneScale(spec: LaneSpec): "linear" | "log" | "amplitude" {
  const { min, max, unit, laneScale } = spec;
  if (!(max > min)) return "linear";
  if (laneScale === "amplitude") return "amplitude";
  return ["Hz", "ms", "seconds"].includes(unit) && min + logOffset(spec) > 0 ? "log" : "linear";
}

/** Lets a time that begins at 0 have a logarithm. */
function logOffset({ min, unit }: LaneSpec): number {
  if (min > 0) return 0;
  return unit === "ms" ? 1 : unit === "seconds" ? 0.001 : 0;
}

export function automationValueToNormalized(spec: LaneSpec, value: number): number {
  const { min, max } = spec;
  const clamped = clampToSpec(spec, value);
  const fraction = max > min ? (clamped - min) / (max - min) : 0;
  switch (automationLaneScale(spec)) {
    case "log": {
      const offset = logOffset(spec);
      return Math.log((clamped + offset) / (min + offset)) / Math.log((max + offset) / (min + offset));
    }
    case "amplitude":
      return fraction > 10 ** (AUTOMATION_AMPLITUDE_FLOOR_DB / 20)
        ? 1 - (20 * Math.log10(fraction)) / AUTOMATION_AMPLITUDE_FLOOR_DB
        : 0;
    default:
      return fraction;
  }
}

export function automationNormalizedToValue(spec: LaneSpec, position: number): number {
  const { min, max } = spec;
  switch (automationLaneScale(spec)) {
    case "log": {
      const offset = logOffset(spec);
      return (min + offset) * ((max + offset) / (min + offset)) ** position - offset;
    }
    case "amplitude":
      if (position <= 0) return min;
      return min + (max - min) * 10 ** ((AUTOMATION_AMPLITUDE_FLOOR_DB / 20) * (1 - position));
    default:
      return min + position * (max - min);
  }
}

export const clampToSpec = ({ min, max }: LaneSpec, value: number): number => Math.min(max, Math.max(min, value));

/** Measured from the lane's top. */
export function automationValueToLaneY(
  target: AutomationTarget,
  value: number,
  spec: LaneSpec,
  height = AUTOMATION_LANE_HEIGHT,
  inset = AUTOMATION_LANE_INSET,
): number {
  const position = isFaderAutomationTarget(target)
    ? dbToFaderPosition(value)
    : automationValueToNormalized(spec, value);
  return (1 - clamp01(position)) * usableHeight(height, inset) + inset;
}

export function automationLaneYToValue(
  target: AutomationTarget,
  y: number,
  spec: LaneSpec,
  height = AUTOMATION_LANE_HEIGHT,
  inset = AUTOMATION_LANE_INSET,
): number {
  const position = clamp01(1 - (y - inset) / usableHeight(height, inset));
  if (isFaderAutomationTarget(target)) return faderPositionToDb(position);
  return clampToSpec(spec, automationNormalizedToValue(spec, position));
}

const usableHeight = (height: number, inset: number) => Math.max(Number.EPSILON, height - 2 * inset);
