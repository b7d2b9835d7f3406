/*
 * Finds what is wrong with a single event of a clip and words it with the event's place in the
 * plan. Checks run in a fixed order and stop at the first fault: the record itself, the key, then
 * either the audio region fields or the shared note fields followed by those of the note's kind.
 * Nothing here throws; null means that no rule was broken.
 */
import { isRecord } from "@corvane/sound-catalog";
import { type Fields, isFiniteNumber, isNonNegativeInteger, isPositiveInteger, isWithin } from "../values.ts";
import {
  PLAYBACK_PLAN_MAX_LAYER_GAIN,
  PLAYBACK_PLAN_MAX_PLAYBACK_RATE,
  PLAYBACK_PLAN_MAX_REGION_GAIN,
  PLAYBACK_PLAN_MAX_REGION_SECONDS,
  PLAYBACK_PLAN_MIN_PLAYBACK_RATE,
} from "./limits.ts";
import { formatPlanLocation } from "./location.ts";
import { isBeatValue, isDurationBeats, isMidiPitch, isVelocity } from "./ranges.ts";
import { isStableId } from "./stableId.ts";

/** The message of the first rule that the event breaks, or null. */
export function describeLaneEventError(event: unknown, trackId: string, clipId: string): string | null {
  // There may be no usable event id at this point, so the message names just the track and clip.
  if (!isRecord(event) || typeof event.kind !== "string") {
    return `${formatPlanLocation({ trackId, clipId })} event is malformed`;
  }
  const problem = describeFields(event);
  if (problem === null) return null;
  // The id itself may be the broken field, so it is put in the message only when it is text.
  const eventId = typeof event.eventId === "string" ? event.eventId : undefined;
  return `${formatPlanLocation({ trackId, clipId, eventId })} ${problem}`;
}

function describeFields(event: Fields): string | null {
  if (!isStableId(event.key)) return "key is invalid";
  // Regions have no pitch or velocity, so they must branch off before the note check.
  if (event.kind === "audioRegion") return isAudioRegion(event) ? null : "audioRegion fields are invalid";
  // Comes before the kind is known to be valid: an event of an unknown kind with a bad pitch is
  // reported for its note fields.
  if (!isNote(event)) return "note fields are invalid";
  switch (event.kind) {
    case "sampler":
      if (!isPositiveInteger(event.bufferId)) return "bufferId is invalid";
      if (event.releaseOf !== undefined && !isStableId(event.releaseOf)) return "releaseOf is invalid";
      // `??` moves on to the gain only when the rate gave null, so a bad rate hides a bad gain.
      return describePlaybackRateError(event.playbackRate) ?? describeLayerGainError(event.gain);
    case "synth":
      return isFiniteNumber(event.frequencyHz) && event.frequencyHz > 0 ? null : "frequencyHz is invalid";
    default:
      return `has unknown kind ${event.kind}`;
  }
}

export function describePlaybackRateError(rate: unknown): string | null {
  // Kept apart from the range check so that a missing rate or NaN isn't reported as a number
  // outside the limits.
  if (!isFiniteNumber(rate)) return "playbackRate must be a finite number";
  if (isWithin(rate, PLAYBACK_PLAN_MIN_PLAYBACK_RATE, PLAYBACK_PLAN_MAX_PLAYBACK_RATE)) return null;
  return `playbackRate ${rate} is outside ${PLAYBACK_PLAN_MIN_PLAYBACK_RATE}–${PLAYBACK_PLAN_MAX_PLAYBACK_RATE}`;
}

export function describeLayerGainError(gain: unknown): string | null {
  // The gain may be left out; null may not stand in for that.
  if (gain === undefined || isWithin(gain, 0, PLAYBACK_PLAN_MAX_LAYER_GAIN)) return null;
  return `gain ${gain} is outside 0–${PLAYBACK_PLAN_MAX_LAYER_GAIN}`;
}

/**
 * A note's voiceId may be 0, while a region's must be positive.
 */
function isNote(event: Fields): boolean {
  return (
    isStableId(event.eventId) &&
    isMidiPitch(event.pitch) &&
    isBeatValue(event.startBeats) &&
    isDurationBeats(event.durationBeats) &&
    isVelocity(event.velocity) &&
    isNonNegativeInteger(event.voiceId)
  );
}

/**
 * The duration is checked before the fades because it is their upper limit: in a region of 2
 * seconds a fade of 3 fails. Zero lies in the range check, hence the separate `> 0`. Each fade is
 * compared with the whole duration by itself.
 */
function isAudioRegion(event: Fields): boolean {
  const { durationSeconds } = event;
  return (
    isStableId(event.eventId) &&
    isPositiveInteger(event.bufferId) &&
    isPositiveInteger(event.voiceId) &&
    isWithin(event.timelineStartSeconds, 0, PLAYBACK_PLAN_MAX_REGION_SECONDS) &&
    isWithin(event.sourceStartSeconds, 0, PLAYBACK_PLAN_MAX_REGION_SECONDS) &&
    isWithin(durationSeconds, 0, PLAYBACK_PLAN_MAX_REGION_SECONDS) &&
    durationSeconds > 0 &&
    isWithin(event.gain, 0, PLAYBACK_PLAN_MAX_REGION_GAIN) &&
    typeof event.reverse === "boolean" &&
    [event.fadeInSeconds, event.fadeOutSeconds, event.crossfadeInSeconds, event.crossfadeOutSeconds].every((fade) =>
      isWithin(fade, 0, durationSeconds),
    ) &&
    typeof event.allowDeclickIn === "boolean" &&
    typeof event.allowDeclickOut === "boolean"
  );
}
