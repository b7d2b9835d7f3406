/*
 * Recognises the host's events among untyped messages, so that a listener can rely on the
 * payload's type. A guard first takes the payload out of an event of the right name, then checks
 * its fields; a message that fails either step is simply not that event.
 */
import type { PlaybackPlanAppliedPayload, SidecarEvent, SidecarEventName } from "@corvane/agent";
import { isCount } from "@corvane/agent";
import { isFiniteNumber, isRecord } from "@corvane/sound-catalog";

/** The main process has lost the host, and says whether it will start a new one. */
export const SIDECAR_HOST_EXITED_EVENT = "sidecar_exited" satisfies SidecarEventName;
/** A new host runs, and has been given back what the old one had. */
export const SIDECAR_HOST_RESTARTED_EVENT = "sidecar_restarted" satisfies SidecarEventName;

export function isHostExitedEvent(message: unknown): message is SidecarEvent<"sidecar_exited"> {
  const payload = payloadOf(message, SIDECAR_HOST_EXITED_EVENT);
  return isRecord(payload) && isFiniteNumber(payload.generation) && typeof payload.recoverable === "boolean";
}

export function isHostRestartedEvent(message: unknown): message is SidecarEvent<"sidecar_restarted"> {
  const payload = payloadOf(message, SIDECAR_HOST_RESTARTED_EVENT);
  return isRecord(payload) && isFiniteNumber(payload.generation) && isRecord(payload.replayed);
}

export function isPlanAppliedEvent(message: unknown): message is SidecarEvent<"playback_plan_applied"> {
  return isPlaybackPlanAppliedPayload(payloadOf(message, "playback_plan_applied"));
}

/**
 * Undefined for an answer or another event, which the checks on the payload then refuse.
 */
function payloadOf(message: unknown, event: SidecarEventName): unknown {
  return isRecord(message) && message.type === "event" && message.event === event ? message.payload : undefined;
}

/**
 * The three ids may be null but not absent, and the same holds for continuity. One wrong field
 * refuses the whole payload.
 */
function isPlaybackPlanAppliedPayload(value: unknown): value is PlaybackPlanAppliedPayload {
  return (
    isRecord(value) &&
    [value.rendererEpoch, value.sessionId, value.revisionId].every(isTextOrNull) &&
    isCount(value.audioGeneration) &&
    (value.continuity === null || isContinuity(value.continuity))
  );
}

/**
 * All four numbers must be there: continuity is either complete or null.
 */
function isContinuity(value: unknown): boolean {
  return isRecord(value) && [value.continued, value.retriggered, value.released, value.started].every(isCount);
}

const isTextOrNull = (value: unknown) => value === null || typeof value === "string";
