/*
 * Decides whether an offline analysis request may go out and whether its target is there to be
 * measured. The validator first proves the shape of the config, batch, plan and target, then holds
 * the range and tail policy to their limits, and last looks the target up in the plan. The order
 * matters, because that lookup reads tracks and ids whose shape the earlier guards have
 * established. The first broken rule ends the check with an error.
 */
import { AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS, AUDIO_EVIDENCE_MAX_RANGE_SECONDS } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { type AudioEngineCommandBatch, isAudioEngineCommandBatch } from "../engine/commandBatch.ts";
import { type AudioEngineConfig, isAudioEngineConfig } from "../engine/config.ts";
import type { PlaybackPlan } from "../plan/playbackPlan.ts";
import { isStableId } from "../plan/stableId.ts";
import { tryValidatePlaybackPlan } from "../plan/validation.ts";
import { isFiniteNumber } from "../values.ts";
import { isLongerThan } from "./length.ts";
import { assertBoundedTailPolicy, type SidecarOfflineTailPolicy } from "./tail.ts";

/**
 * Limits the measured range alone; the tail has its own bound.
 */
export const SIDECAR_OFFLINE_ANALYSIS_MAX_DURATION_SECONDS = AUDIO_EVIDENCE_MAX_RANGE_SECONDS;

/**
 * A clip is named together with its track because it is looked up among that track's event lanes,
 * not across the whole plan.
 */
export type SidecarOfflineAnalysisTarget =
  { kind: "clip"; trackId: string; clipId: string } | { kind: "track"; trackId: string } | { kind: "mix" };

export interface SidecarAnalyzeOfflineRequest {
  config: AudioEngineConfig;
  setupBatch: AudioEngineCommandBatch;
  playbackPlan: PlaybackPlan;
  target: SidecarOfflineAnalysisTarget;
  /** In the plan's time. What comes before is rendered too, so that notes and effects sound as they do there. */
  rangeStartSeconds: number;
  rangeEndSeconds: number;
  tailPolicy?: SidecarOfflineTailPolicy;
}

/** The request as it may be sent, or an error that names the first broken rule. */
export function validateSidecarAnalyzeOfflineRequest<Request extends SidecarAnalyzeOfflineRequest>(
  request: Request,
): Request {
  const { config, setupBatch, playbackPlan, target, rangeStartSeconds: start, rangeEndSeconds: end } = request;
  if (!isAudioEngineConfig(config)) throw new Error("analyze_offline requires a valid config");
  if (!isAudioEngineCommandBatch(setupBatch)) throw new Error("analyze_offline requires a valid setupBatch");
  if (!tryValidatePlaybackPlan(playbackPlan)) throw new Error("analyze_offline requires a valid playbackPlan");
  if (!isSidecarOfflineAnalysisTarget(target)) throw new Error("analyze_offline target is malformed");
  // Finiteness is tested first because comparisons with NaN are false, so NaN would slip past the
  // two that follow.
  if (!isFiniteNumber(start) || !isFiniteNumber(end) || start < 0 || end <= start) {
    throw new Error("analysis range must be finite, nonnegative, and increasing");
  }
  // The difference can carry a rounding error: 424.4 + 600 - 424.4 comes out just above 600, and a
  // plain comparison would refuse a range of the full length.
  if (isLongerThan(end - start, SIDECAR_OFFLINE_ANALYSIS_MAX_DURATION_SECONDS)) {
    throw new Error(`analysis measured duration must be <= ${SIDECAR_OFFLINE_ANALYSIS_MAX_DURATION_SECONDS}`);
  }
  // The end is compared without slack, since it is given directly and not worked out by
  // subtraction.
  if (end > AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS) {
    throw new Error(`analysis range end must be <= ${AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS}`);
  }
  // Seconds outside the bounds are refused here, whereas a render clamps them.
  assertBoundedTailPolicy(request.tailPolicy);
  assertTargetExists(target, playbackPlan);

  // The end is compared with start + 600 instead of comparing lengths again. A range from 424.4 to
  // 424.4 + 600 therefore comes back untouched, while one from 10 to 610.0000005 is copied with
  // its end at 610. The caller's object is not modified, so callers must go on with the returned
  // value.
  const latestEnd = start + SIDECAR_OFFLINE_ANALYSIS_MAX_DURATION_SECONDS;
  return end > latestEnd ? { ...request, rangeEndSeconds: latestEnd } : request;
}

/**
 * Checks shape alone; whether the ids occur in a plan is left to assertTargetExists. An unknown or
 * absent kind falls to the default branch and yields false.
 */
export function isSidecarOfflineAnalysisTarget(value: unknown): value is SidecarOfflineAnalysisTarget {
  if (!isRecord(value)) return false;
  switch (value.kind) {
    case "clip":
      return isStableId(value.trackId) && isStableId(value.clipId);
    case "track":
      return isStableId(value.trackId);
    default:
      return value.kind === "mix";
  }
}

/**
 * Expects a target and plan that already passed their guards. A mix needs no lookup, as it names
 * no track.
 */
export function assertTargetExists(target: SidecarOfflineAnalysisTarget, { tracks }: PlaybackPlan): void {
  if (target.kind === "mix") return;
  const track = tracks.find(({ trackId }) => trackId === target.trackId);
  if (!track) throw new Error(`analysis target trackId "${target.trackId}" is not in playbackPlan`);
  // A clip counts as present when at least one event lane of the track carries its id.
  if (target.kind === "clip" && !track.eventLanes.some(({ clipId }) => clipId === target.clipId)) {
    throw new Error(`analysis target clipId "${target.clipId}" is not on target track`);
  }
}
