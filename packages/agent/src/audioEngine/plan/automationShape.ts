/*
 * Decides whether unknown data has the form of an automation lane, from the lane down to its
 * target and points. The guards answer true or false and never throw. They look at one lane alone:
 * whether its track, effect or parameter exists, and whether points are in order, is checked
 * against the plan elsewhere.
 */
import { isRecord } from "@corvane/sound-catalog";
import { isFiniteNumber, isIntegerWithin, isNonEmptyText } from "../values.ts";
import { PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE } from "./limits.ts";
import type { PlaybackAutomationLane, PlaybackAutomationPoint, PlaybackAutomationTarget } from "./playbackPlan.ts";
import { isBeatValue } from "./ranges.ts";
import { isStableId } from "./stableId.ts";

/**
 * The number of points is checked before they are walked, so an overlong list is refused without
 * reading its entries.
 */
export function isPlaybackAutomationLane(value: unknown): value is PlaybackAutomationLane {
  return (
    isRecord(value) &&
    isStableId(value.laneId) &&
    (value.trackId === null || isStableId(value.trackId)) &&
    isPlaybackAutomationTarget(value.target) &&
    Array.isArray(value.points) &&
    value.points.length <= PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE &&
    (value.enabled === undefined || typeof value.enabled === "boolean") &&
    value.points.every(isPlaybackAutomationPoint)
  );
}

export function isPlaybackAutomationPoint(value: unknown): value is PlaybackAutomationPoint {
  return (
    isRecord(value) &&
    isBeatValue(value.timeBeats) &&
    isFiniteNumber(value.value) &&
    (value.curveToNext === undefined || value.curveToNext === "linear" || value.curveToNext === "step")
  );
}

export function isPlaybackAutomationTarget(value: unknown): value is PlaybackAutomationTarget {
  if (!isRecord(value)) return false;
  const { kind, trackId, param, slot } = value;
  // Has to come before the trackId check, since a master target needs no trackId.
  if (kind === "master") return param === "gain";
  if (!isStableId(trackId)) return false;
  switch (kind) {
    case "track":
      return param === "volume" || param === "pan";
    case "effect":
      return isSlot(slot) && isNonEmptyText(param);
    case "effectInstance":
      // The slot may be left out here, but one that is given must still be in range.
      return isNonEmptyText(value.effectInstanceId) && isNonEmptyText(param) && (slot === undefined || isSlot(slot));
    case "instrument":
      return isNonEmptyText(param);
    case "midi":
      return isIntegerWithin(value.controller, 0, 127);
    default:
      return false;
  }
}

/**
 * Slots count from 0 to 7, so slot 8 makes the whole lane invalid.
 */
const isSlot = (value: unknown) => isIntegerWithin(value, 0, 7);
