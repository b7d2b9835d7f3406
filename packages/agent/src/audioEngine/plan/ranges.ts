/*
 * Holds single numbers of a plan to the bounds in limits.ts. The guards take unknown input and
 * answer yes or no, so a plan can be refused without being changed. For rates and gains that were
 * computed, the clamps return the nearest number that a plan may hold, and
 * `playbackRateWithinPlanBounds` gives undefined instead of moving the rate.
 */
import { clampNumber } from "@corvane/sound-catalog";
import { isIntegerWithin, isWithin } from "../values.ts";
import {
  PLAYBACK_PLAN_MAX_BEAT,
  PLAYBACK_PLAN_MAX_CLAMPED_PLAYBACK_RATE,
  PLAYBACK_PLAN_MAX_DURATION_BEATS,
  PLAYBACK_PLAN_MAX_LAYER_GAIN,
  PLAYBACK_PLAN_MAX_MIDI_PITCH,
  PLAYBACK_PLAN_MAX_PLAYBACK_RATE,
  PLAYBACK_PLAN_MAX_VELOCITY,
  PLAYBACK_PLAN_MIN_BEAT,
  PLAYBACK_PLAN_MIN_CLAMPED_PLAYBACK_RATE,
  PLAYBACK_PLAN_MIN_DURATION_BEATS,
  PLAYBACK_PLAN_MIN_MIDI_PITCH,
  PLAYBACK_PLAN_MIN_PLAYBACK_RATE,
  PLAYBACK_PLAN_MIN_VELOCITY,
} from "./limits.ts";

export function isBeatValue(value: unknown): value is number {
  return isWithin(value, PLAYBACK_PLAN_MIN_BEAT, PLAYBACK_PLAN_MAX_BEAT);
}

export function isDurationBeats(value: unknown): value is number {
  return isWithin(value, PLAYBACK_PLAN_MIN_DURATION_BEATS, PLAYBACK_PLAN_MAX_DURATION_BEATS);
}

export function isMidiPitch(value: unknown): value is number {
  return isIntegerWithin(value, PLAYBACK_PLAN_MIN_MIDI_PITCH, PLAYBACK_PLAN_MAX_MIDI_PITCH);
}

export function isVelocity(value: unknown): value is number {
  return isIntegerWithin(value, PLAYBACK_PLAN_MIN_VELOCITY, PLAYBACK_PLAN_MAX_VELOCITY);
}

/** The rate at which the sampler plays a layer. */
export function clampPlaybackRate(rate: number): number {
  // The clamped bounds lie inside the plan's: 0 becomes 1/32, 100 becomes 8, and NaN falls back to
  // 1.
  return clampNumber(rate, PLAYBACK_PLAN_MIN_CLAMPED_PLAYBACK_RATE, PLAYBACK_PLAN_MAX_CLAMPED_PLAYBACK_RATE, 1);
}

/** The rate itself when a plan may hold it. */
export function playbackRateWithinPlanBounds(rate: number): number | undefined {
  return isWithin(rate, PLAYBACK_PLAN_MIN_PLAYBACK_RATE, PLAYBACK_PLAN_MAX_PLAYBACK_RATE) ? rate : undefined;
}

export function clampLayerGain(gain: number): number {
  // 20 is cut to about 15.85, but infinity falls back to 0, so a broken gain is silent and not at
  // its loudest.
  return clampNumber(gain, 0, PLAYBACK_PLAN_MAX_LAYER_GAIN, 0);
}
