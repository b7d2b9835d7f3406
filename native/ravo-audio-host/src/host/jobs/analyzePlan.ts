import {
  type PlaybackPlan,
  type SidecarAnalyzeOfflineRequest,
  type SidecarOfflineAnalysisResult,
  validateSidecarAnalyzeOfflineRequest,
} from "@corvane/agent";
import { narrowPlan } from "../../engine/offline/narrowPlan.ts";
import { renderOffline } from "../../engine/offline/renderOffline.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { refuseUnless } from "../hostError.ts";
import { checkSetup, offlineJob } from "./offlineJob.ts";
import { type PlanSource, readPlanSource } from "./planSource.ts";
import { probesFor } from "./probes.ts";

export interface AnalysisTask {
  request: Omit<SidecarAnalyzeOfflineRequest, "playbackPlan">;
  plan: PlanSource;
  samples: readonly InstrumentSample[];
}

/** Renders a plan up to the end of the range and measures how that sounds. */
export async function analyzePlan(
  { request, plan, samples }: AnalysisTask,
  signal: AbortSignal,
): Promise<SidecarOfflineAnalysisResult> {
  const playbackPlan = (await readPlanSource(plan)) as PlaybackPlan;
  const checked = refuseUnless(() => {
    checkSetup(request);
    return validateSidecarAnalyzeOfflineRequest({ ...request, playbackPlan });
  });
  const { target, rangeStartSeconds, rangeEndSeconds, tailPolicy = { mode: "hard_cut" } } = checked;
  const narrowed = narrowPlan(checked.playbackPlan, target);
  const job = offlineJob({ ...checked, durationSeconds: rangeEndSeconds }, narrowed, samples);
  const { sampleRate } = job.config;
  const range = {
    startFrame: Math.round(rangeStartSeconds * sampleRate),
    endFrame: Math.round(rangeEndSeconds * sampleRate),
  };

  const { taps, read } = probesFor(target, job.plan!, sampleRate, range);
  const { frameCount } = await renderOffline(job, () => {}, { taps, tailPolicy, signal });
  return {
    warmupFrameCount: range.startFrame,
    measuredFrameCount: range.endFrame - range.startFrame,
    tailFrameCount: Math.max(0, frameCount - range.endFrame),
    ...read(),
  };
}
