import { isRecord } from "@corvane/sound-catalog";
import { isCount, isNonEmptyText, utf8ByteLength } from "../values.ts";

// Plans of one page are ordered by their generation, those of different page loads by the order of the loads.

export const PLAYBACK_PLAN_ENVELOPE_MAX_ID_BYTES = 128;

/** Names the plan that a start of the transport belongs to. */
export interface PlanTransportFence {
  /** One load of the studio page. */
  rendererEpoch: string;
  /** Rises with every plan request of that load. */
  audioGeneration: number;
}

export interface PlaybackPlanEnvelope extends PlanTransportFence {
  /** The page's project session. */
  sessionId: string;
}

/** The host's reply to an install, a replacement or a clearing. */
export interface SidecarPlaybackPlanLifecycleResponsePayload {
  /** "superseded" when the host holds a newer plan already and ignores this one. */
  outcome: "prepared" | "superseded";
  rendererEpoch: string;
  audioGeneration: number;
  /** What the host holds, when superseded. */
  acceptedAudioGeneration?: number;
  /** Of the plan that will be applied. */
  revisionId: string | null;
}

/** How notes went over from the plan before. */
export interface PlanContinuity {
  continued: number;
  retriggered: number;
  released: number;
  started: number;
}

/** Sent as "playback_plan_applied" once a prepared plan, or its clearing, has taken effect. */
export interface PlaybackPlanAppliedPayload {
  rendererEpoch: string | null;
  audioGeneration: number;
  sessionId: string | null;
  revisionId: string | null;
  continuity: PlanContinuity | null;
}

export function playbackPlanEnvelopeOf({
  rendererEpoch,
  audioGeneration,
  sessionId,
}: PlaybackPlanEnvelope): PlaybackPlanEnvelope {
  return { rendererEpoch, audioGeneration, sessionId };
}

export function isPlaybackPlanEnvelope(value: unknown): value is PlaybackPlanEnvelope {
  return (
    isRecord(value) &&
    isEnvelopeId(value.rendererEpoch) &&
    isAudioGeneration(value.audioGeneration) &&
    isEnvelopeId(value.sessionId)
  );
}

export function isPlanTransportFence(value: unknown): value is PlanTransportFence {
  return isRecord(value) && isNonEmptyText(value.rendererEpoch) && isAudioGeneration(value.audioGeneration);
}

export function isSidecarPlaybackPlanLifecycleResponsePayload(
  value: unknown,
): value is SidecarPlaybackPlanLifecycleResponsePayload {
  return (
    isRecord(value) &&
    (value.outcome === "prepared" || value.outcome === "superseded") &&
    typeof value.rendererEpoch === "string" &&
    isAudioGeneration(value.audioGeneration) &&
    (value.acceptedAudioGeneration === undefined || isCount(value.acceptedAudioGeneration)) &&
    (value.revisionId === null || typeof value.revisionId === "string")
  );
}

export function isEnvelopeId(value: unknown): value is string {
  return isNonEmptyText(value) && utf8ByteLength(value) <= PLAYBACK_PLAN_ENVELOPE_MAX_ID_BYTES;
}

export function isAudioGeneration(value: unknown): value is number {
  return isCount(value) && value > 0;
}
