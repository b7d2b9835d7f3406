/*
 * Walks an untyped plan from the outside in and words the first thing wrong with its shape: the
 * plan's own fields, the tempo map and the automation lanes, then track by track, lane by lane and
 * event by event. Each level passes its members to the next through `firstMessage`, along with the
 * ids found so far, so that a message can say where it points. Rules that compare members with one
 * another, such as tempo order or distinct engine tracks, are left to validation.ts, so null means
 * well formed and not yet valid.
 */
import { isRecord } from "@corvane/sound-catalog";
import { AUDIO_ENGINE_ABI_VERSION } from "../host/version.ts";
import { isFiniteNumber, isNonEmptyText, isPositiveInteger, isWithin } from "../values.ts";
import { isPlaybackAutomationLane } from "./automationShape.ts";
import { describeLaneEventError } from "./eventShape.ts";
import {
  PLAYBACK_PLAN_MAX_AUTOMATION_LANES,
  PLAYBACK_PLAN_MAX_BPM,
  PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK,
  PLAYBACK_PLAN_MAX_EFFECTS_PER_TRACK,
  PLAYBACK_PLAN_MAX_EVENTS_PER_LANE,
  PLAYBACK_PLAN_MAX_SAMPLE_HANDLES_PER_TRACK,
  PLAYBACK_PLAN_MAX_TEMPO_SEGMENTS,
  PLAYBACK_PLAN_MAX_TRACKS,
  PLAYBACK_PLAN_MIN_BPM,
  PLAYBACK_PLAN_SCHEMA_VERSION,
} from "./limits.ts";
import { formatPlanLocation } from "./location.ts";
import type { PlaybackInstrumentProgram, PlaybackSampleHandleRef, PlaybackTempoMapSegment } from "./playbackPlan.ts";
import { isBeatValue, isDurationBeats } from "./ranges.ts";
import { isStableId } from "./stableId.ts";

// Each function gives the message of the first broken rule, or null. The order of the rules is part of what callers see.

export function describePlaybackPlanError(plan: unknown): string | null {
  if (!isRecord(plan)) return "PlaybackPlan is malformed";
  const { schemaVersion, engineAbiVersion, revisionId, tempoMap, tracks, automationLanes } = plan;
  // The versions come before the content, so a plan of another schema is reported as such and not
  // by some field that differs. A missing version fails too and is printed as `undefined`.
  if (schemaVersion !== PLAYBACK_PLAN_SCHEMA_VERSION) {
    return `schemaVersion ${schemaVersion} does not match playback plan schema ${PLAYBACK_PLAN_SCHEMA_VERSION}`;
  }
  if (engineAbiVersion !== AUDIO_ENGINE_ABI_VERSION) {
    return `engineAbiVersion ${engineAbiVersion} does not match engine ABI ${AUDIO_ENGINE_ABI_VERSION}`;
  }
  if (!isStableId(revisionId)) return "revisionId is missing or invalid";

  // An empty map is refused here, which lets the later check of tempo order read `tempoMap[0]`
  // without asking.
  if (!Array.isArray(tempoMap) || tempoMap.length === 0) return "tempoMap must contain at least one segment";
  if (tempoMap.length > PLAYBACK_PLAN_MAX_TEMPO_SEGMENTS) {
    return `tempoMap exceeds ${PLAYBACK_PLAN_MAX_TEMPO_SEGMENTS} segments`;
  }
  if (!tempoMap.every(isPlaybackTempoMapSegment)) return "tempoMap segment is invalid";

  if (!Array.isArray(tracks)) return "tracks must be an array";
  // Counted before a track is read: 257 nulls give "tracks exceeds 256" and not "track is
  // malformed".
  if (tracks.length > PLAYBACK_PLAN_MAX_TRACKS) return `tracks exceeds ${PLAYBACK_PLAN_MAX_TRACKS}`;

  // Only undefined counts as left out; null is refused as not being an array. The lanes are judged
  // before the tracks, so a plan with faults in both reports the lanes.
  if (automationLanes !== undefined) {
    if (!Array.isArray(automationLanes)) return "automationLanes must be an array";
    if (automationLanes.length > PLAYBACK_PLAN_MAX_AUTOMATION_LANES) {
      return `automationLanes exceeds ${PLAYBACK_PLAN_MAX_AUTOMATION_LANES} lanes (${automationLanes.length})`;
    }
    if (!automationLanes.every(isPlaybackAutomationLane)) return "automationLanes contain an invalid lane";
  }

  return firstMessage(tracks, describePlanTrackError);
}

export function describePlanTrackError(track: unknown): string | null {
  if (!isRecord(track)) return "track is malformed";
  const { trackId, effects, eventLanes } = track;
  // The project's own id needn't be a stable id, just text that isn't empty. It is checked first
  // because the track's later messages quote it.
  if (!isNonEmptyText(trackId)) return "trackId is missing or empty";
  const at = formatPlanLocation({ trackId });

  if (!isPositiveInteger(track.engineTrackId)) return `${at} engineTrackId is invalid`;
  if (!isFiniteNumber(track.gain) || !isFiniteNumber(track.pan)) return `${at} gain or pan is invalid`;
  if (typeof track.mute !== "boolean" || typeof track.solo !== "boolean") return `${at} mute or solo is invalid`;

  if (!Array.isArray(effects)) return `${at} effects must be an array`;
  if (effects.length > PLAYBACK_PLAN_MAX_EFFECTS_PER_TRACK) {
    return `${at} exceeds ${PLAYBACK_PLAN_MAX_EFFECTS_PER_TRACK} effects`;
  }
  // Only null stands for an empty slot; undefined is refused.
  if (!effects.every((effect) => effect === null || isEffectDescriptor(effect))) return `${at} effects are invalid`;
  if (!isPlaybackInstrumentProgram(track.instrument)) return `${at} instrument is invalid`;

  if (!Array.isArray(eventLanes)) return `${at} eventLanes must be an array`;
  if (eventLanes.length > PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK) {
    return `${at} exceeds ${PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK} event lanes`;
  }
  if (!isOptionalAmount(track.latencySamples)) return `${at} latencySamples is invalid`;
  if (!isOptionalAmount(track.pdcDelaySeconds)) return `${at} pdcDelaySeconds is invalid`;

  return firstMessage(eventLanes, (lane) => describeEventLaneError(lane, trackId));
}

/**
 * Until `clipId` has passed, a message names the track alone; after that it names the clip too.
 */
export function describeEventLaneError(lane: unknown, trackId: string): string | null {
  const atTrack = formatPlanLocation({ trackId });
  if (!isRecord(lane)) return `${atTrack} event lane is malformed`;
  const { clipId, events } = lane;
  if (!isStableId(clipId)) return `${atTrack} clipId is invalid`;
  const at = formatPlanLocation({ trackId, clipId });

  if (!isBeatValue(lane.contentOffsetBeats)) return `${at} contentOffsetBeats is invalid`;
  if (!isBeatValue(lane.startBeat)) return `${at} startBeat is invalid`;
  // A length starts at 1/128 beat, so 0 is refused here, while the two positions above may be 0.
  if (!isDurationBeats(lane.lengthBeats)) return `${at} lengthBeats is invalid`;
  if (!Array.isArray(events)) return `${at} events must be an array`;
  if (events.length > PLAYBACK_PLAN_MAX_EVENTS_PER_LANE) {
    return `${at} has ${events.length} events (max ${PLAYBACK_PLAN_MAX_EVENTS_PER_LANE})`;
  }
  return firstMessage(events, (event) => describeLaneEventError(event, trackId, clipId));
}

/**
 * Stops at the first member that has a message and leaves the rest unread. An empty list gives
 * null, which is why a plan without tracks or a track without lanes passes.
 */
function firstMessage(values: readonly unknown[], describe: (value: unknown) => string | null): string | null {
  for (const value of values) {
    const message = describe(value);
    if (message !== null) return message;
  }
  return null;
}

/**
 * Judges a segment by itself: 999 bpm passes and 1000 doesn't. Where it stands among the others
 * isn't looked at.
 */
export function isPlaybackTempoMapSegment(value: unknown): value is PlaybackTempoMapSegment {
  return (
    isRecord(value) &&
    isBeatValue(value.startBeat) &&
    isWithin(value.bpm, PLAYBACK_PLAN_MIN_BPM, PLAYBACK_PLAN_MAX_BPM) &&
    isPositiveInteger(value.timeSignatureNumerator) &&
    isPositiveInteger(value.timeSignatureDenominator)
  );
}

/** What the kind of effect needs besides is the engine's to judge. */
export function isEffectDescriptor(value: unknown): value is { kind: string; enabled: boolean } {
  return isRecord(value) && typeof value.kind === "string" && typeof value.enabled === "boolean";
}

export function isPlaybackInstrumentProgram(value: unknown): value is PlaybackInstrumentProgram {
  if (!isRecord(value)) return false;
  // An audio track has no preset, so it has to pass before `presetId` is asked for.
  if (value.kind === "audio") return true;
  if (!isNonEmptyText(value.presetId)) return false;
  // The patch only has to be an object; its fields aren't looked into here.
  if (value.kind === "synth") return isRecord(value.patch);
  // What is neither audio nor synth must be a sampler, so an unknown kind such as "drums" ends as
  // false. An empty list of handles passes.
  return (
    value.kind === "sampler" &&
    Array.isArray(value.sampleHandles) &&
    value.sampleHandles.length <= PLAYBACK_PLAN_MAX_SAMPLE_HANDLES_PER_TRACK &&
    value.sampleHandles.every(isPlaybackSampleHandleRef)
  );
}

export function isPlaybackSampleHandleRef(value: unknown): value is PlaybackSampleHandleRef {
  return isRecord(value) && isStableId(value.assetId) && isPositiveInteger(value.bufferId);
}

/**
 * For fields that may be left out: undefined and 0 pass, null and -1 don't.
 */
function isOptionalAmount(value: unknown): boolean {
  return value === undefined || (isFiniteNumber(value) && value >= 0);
}
