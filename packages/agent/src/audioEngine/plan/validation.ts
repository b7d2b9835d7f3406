/*
 * Turns an unknown value into a plan or throws. The shape is checked first, and only then the
 * rules that span several members: the total of events, distinct engine tracks, tempo order,
 * unique voices and events, and automation. The size of the text comes last, in
 * `validatePlaybackPlan` alone. The `try` variants run the same checks and give a boolean in place
 * of the message.
 */
import { utf8ByteLength } from "../values.ts";
import { validatePlaybackPlanAutomationLanes } from "./automation.ts";
import { PLAYBACK_PLAN_MAX_PAYLOAD_BYTES, PLAYBACK_PLAN_MAX_TOTAL_EVENTS } from "./limits.ts";
import type { PlaybackEventLane, PlaybackPlan, PlaybackPlanTrack, PlaybackTempoMapSegment } from "./playbackPlan.ts";
import { describePlaybackPlanError } from "./shape.ts";

// Page and main process run the same checks, so that what the page may send is accepted. They fail with the first
// broken rule and change nothing.

export function validatePlaybackPlan(value: unknown): PlaybackPlan {
  const plan = validatePlaybackPlanContent(value);
  // Writes out the whole plan just to measure it, so it waits until the content has passed.
  validatePlaybackPlanPayloadSize(JSON.stringify(plan));
  return plan;
}

export function tryValidatePlaybackPlan(value: unknown): value is PlaybackPlan {
  return succeeds(() => validatePlaybackPlan(value));
}

/** All but the size, which whoever writes the plan's text measures there. */
export function validatePlaybackPlanContent(value: unknown): PlaybackPlan {
  const message = describePlaybackPlanError(value);
  if (message !== null) throw new Error(message);
  // The cast rests on the null above, and the checks below read fields and lists without asking
  // because of it.
  const plan = value as PlaybackPlan;

  if (countPlaybackPlanEvents(plan) > PLAYBACK_PLAN_MAX_TOTAL_EVENTS) {
    throw new Error(`PlaybackPlan exceeds max total events (${PLAYBACK_PLAN_MAX_TOTAL_EVENTS})`);
  }
  assertDistinctEngineTracks(plan);
  assertTempoOrder(plan.tempoMap);
  validatePlaybackPlanVoiceDensity(plan);
  validatePlaybackPlanAutomationLanes(plan);
  return plan;
}

export function tryValidatePlaybackPlanContent(value: unknown): value is PlaybackPlan {
  return succeeds(() => validatePlaybackPlanContent(value));
}

export function validatePlaybackPlanPayloadSize(text: string): void {
  // Whoever already knows the number of bytes can call the assertion directly and spare the count.
  assertPlaybackPlanPayloadFits(utf8ByteLength(text));
}

export function assertPlaybackPlanPayloadFits(bytes: number): void {
  if (bytes > PLAYBACK_PLAN_MAX_PAYLOAD_BYTES) {
    throw new Error(`PlaybackPlan payload exceeds ${PLAYBACK_PLAN_MAX_PAYLOAD_BYTES} bytes (${bytes})`);
  }
}

export function countPlaybackPlanEvents({ tracks }: PlaybackPlan): number {
  return tracks.flatMap(({ eventLanes }) => eventLanes).reduce((count, { events }) => count + events.length, 0);
}

interface PlayedTrack extends Pick<PlaybackPlanTrack, "trackId"> {
  readonly eventLanes: readonly PlaybackEventLane[];
}

/** Voices and events are told apart by their ids within a track. */
export function validatePlaybackPlanVoiceDensity({ tracks }: { readonly tracks: readonly PlayedTrack[] }): void {
  for (const { trackId, eventLanes } of tracks) {
    // New sets for each track, shared by all its lanes: the same id in two clips of one track is
    // refused, in two tracks it isn't.
    const voiceIds = new Set<number>();
    const eventIds = new Set<string>();
    for (const { events } of eventLanes) {
      for (const { voiceId, eventId } of events) {
        if (voiceIds.has(voiceId)) {
          throw new Error(`Playback plan track "${trackId}" has duplicate voiceId ${voiceId}`);
        }
        if (eventIds.has(eventId)) {
          throw new Error(`Playback plan track "${trackId}" has duplicate eventId ${eventId}`);
        }
        voiceIds.add(voiceId);
        eventIds.add(eventId);
      }
    }
  }
}

function assertDistinctEngineTracks({ tracks }: PlaybackPlan) {
  const seen = new Set<number>();
  for (const { engineTrackId } of tracks) {
    if (seen.has(engineTrackId)) throw new Error(`Duplicate engineTrackId ${engineTrackId}`);
    seen.add(engineTrackId);
  }
}

function assertTempoOrder(tempoMap: readonly PlaybackTempoMapSegment[]) {
  // Equal beats pass, so 0, 8, 8 is in order. This comes before the check of beat 0, so 8, 0 is
  // reported as out of order.
  if (tempoMap.some(({ startBeat }, index) => index > 0 && startBeat < tempoMap[index - 1].startBeat)) {
    throw new Error("tempoMap segments must be ordered by non-decreasing startBeat");
  }
  if (tempoMap[0].startBeat !== 0) throw new Error("tempoMap must begin at beat 0");
}

function succeeds(check: () => unknown): boolean {
  try {
    check();
    return true;
  } catch {
    return false;
  }
}
