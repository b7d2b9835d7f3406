/*
 * Measures a stretch of a plan by rendering it offline from the very beginning, without keeping
 * the sound. The request is read and checked first, then its plan is narrowed to the target and
 * made into a job. Probes chosen for that target go into the render as options, and their reading
 * of the result is joined to the frame counts.
 */
import {
  type SidecarAnalyzeOfflineRequest,
  type SidecarOfflineAnalysisResult,
  validateSidecarAnalyzeOfflineRequest,
} from "@corvane/agent/audioEngine";
import { narrowPlan } from "../../engine/offline/narrowPlan.ts";
import { renderOffline } from "../../engine/offline/renderOffline.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { refuseUnless } from "../hostError.ts";
import { checkSetup, type OfflineParts, offlineJob, readRequest } from "./offlineJob.ts";
import { probesFor } from "./probes.ts";

interface AnalysisTask extends OfflineParts<SidecarAnalyzeOfflineRequest> {
  samples: readonly InstrumentSample[];
}

/** Renders a plan up to the end of the range and measures how that sounds. */
export async function analyzePlan(
  { samples, ...parts }: AnalysisTask,
  signal: AbortSignal,
): Promise<SidecarOfflineAnalysisResult> {
  const request = await readRequest(parts);
  // Only the checks are wrapped: their plain errors become refusals, while a failure to read the
  // parts keeps its own kind.
  const checked = refuseUnless(() => {
    checkSetup(request);
    return validateSidecarAnalyzeOfflineRequest(request);
  });
  const { target, rangeStartSeconds, rangeEndSeconds, tailPolicy = { mode: "hard_cut" } } = checked;
  const narrowed = narrowPlan(checked.playbackPlan, target);
  // The job ends where the range does. Samples are looked for after narrowing, so only those that
  // the narrowed plan plays have to be there.
  const job = offlineJob({ ...checked, durationSeconds: rangeEndSeconds }, narrowed, samples);
  // Taken from the job, since a sample rate in the request may have replaced the one in its
  // config.
  const { sampleRate } = job.config;
  const range = {
    startFrame: Math.round(rangeStartSeconds * sampleRate),
    endFrame: Math.round(rangeEndSeconds * sampleRate),
    hasTail: tailPolicy.mode !== "hard_cut",
  };

  // The job's plan is null only when none was passed in, which can't be the case here.
  const { options, read } = probesFor(target, job.plan!, sampleRate, range);
  const result = await renderOffline(job, () => {}, { ...options, tailPolicy, signal });
  // At 48000 Hz, a range from 1.5 to 2 s gives 72000 frames of warmup and 24000 measured. A render
  // of 100000 frames then has a tail of 4000.
  return {
    warmupFrameCount: range.startFrame,
    measuredFrameCount: range.endFrame - range.startFrame,
    tailFrameCount: Math.max(0, result.frameCount - range.endFrame),
    ...read(result),
  };
}
