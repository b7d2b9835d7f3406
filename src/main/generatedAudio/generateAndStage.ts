/*
 * Takes an order for a sound through to a job that is ready in staging: fetch, reserve, write the
 * encoded bytes, normalize in the audio host, mark as ready. The job id ties these steps together.
 * The abort signal is passed to the fetch and the audio host and looked at again after each. A
 * failure from the reservation on deletes the job.
 */
import { randomUUID } from "node:crypto";
import { AudioSidecarError } from "@corvane/agent";
import {
  deriveLoopGenerationTiming,
  profileIdForSoundGenerationKind,
  type SoundGenerationOutput,
  type TrustedGeneratedNormalization,
} from "@corvane/sound-catalog";
import type { AssetApiClient } from "../assets/index.ts";
import { getAudioSidecarService, recordSoundAuthoringMetric } from "../audioSidecar/index.ts";
import { fetchGeneratedAudio } from "./fetchGeneratedAudio.ts";
import {
  type GeneratedAudioOrder,
  type GeneratedAudioReadyJob,
  generatedAudioReadyJobSchema,
} from "./generatedAudioJob.ts";
import { BUDGET_EXHAUSTED_MESSAGE, type GeneratedAudioStaging } from "./generatedAudioStaging.ts";
import { cancelled, SoundGenerationRequestError } from "./soundGenerationFailure.ts";

export interface GenerationSurroundings {
  readonly staging: GeneratedAudioStaging;
  readonly apiClient: Pick<AssetApiClient, "getApiBaseUrl" | "getAuthToken">;
}

/** Gets a sound that can be put into the project. Nothing stays of one that can't. */
export async function generateAndStage(
  { staging, apiClient }: GenerationSurroundings,
  order: GeneratedAudioOrder,
  signal: AbortSignal,
): Promise<GeneratedAudioReadyJob> {
  const sound = await fetchGeneratedAudio(apiClient, order, signal);
  // Nothing is reserved yet, so there is nothing to delete.
  if (signal.aborted) throw cancelled();
  const jobId = randomUUID();
  try {
    // Inside the try, so that a reservation that fails halfway is cleared as well.
    await staging.reserveJob(jobId, order);
    return await stage(staging, order, jobId, sound, signal);
  } catch (error) {
    // A failed deletion is ignored so that the first error is the one reported.
    await staging.deleteJob(jobId).catch(() => {});
    // Known by its message alone, so staging must throw exactly this shared constant. It becomes a
    // failure that may be retried, while others pass unchanged.
    if (!(error instanceof Error && error.message === BUDGET_EXHAUSTED_MESSAGE)) throw error;
    const message = "Generated-audio staging is busy";
    throw new SoundGenerationRequestError({ code: "RATE_LIMITED", message, retryable: true }, { cause: error });
  }
}

async function stage(
  staging: GeneratedAudioStaging,
  order: GeneratedAudioOrder,
  jobId: string,
  sound: SoundGenerationOutput,
  signal: AbortSignal,
): Promise<GeneratedAudioReadyJob> {
  const inputFilePath = await staging.writeEncoded(jobId, sound.bytes);
  const { provider, model, seed } = sound;
  // Handed over as a function so that withMetric can time it. The schema check runs inside, so a
  // job that doesn't fit also counts as a failed normalization.
  const normalize = async (): Promise<GeneratedAudioReadyJob> =>
    generatedAudioReadyJobSchema.parse({
      version: 1,
      ...order,
      jobId,
      normalization: await askAudioHost(order, inputFilePath, staging.normalizedPath(jobId), signal),
      createdAt: new Date().toISOString(),
      provider,
      model,
      ...(seed !== undefined && { seed }),
    });
  const job = await withMetric(sound, normalize, signal);
  // An abort may come after the host has finished. It must be noticed before the job is marked as
  // ready.
  if (signal.aborted) throw cancelled();
  await staging.finishReady(jobId);
  return job;
}

async function askAudioHost(
  { generationKind, request }: GeneratedAudioOrder,
  inputFilePath: string,
  outputFilePath: string,
  signal: AbortSignal,
): Promise<TrustedGeneratedNormalization> {
  const options = {
    inputFilePath,
    outputFilePath,
    profileId: profileIdForSoundGenerationKind(generationKind),
    profileVersion: "1",
  } as const;
  const audioHost = getAudioSidecarService();
  // Only a request with bars has a length to hit. Others are normalized by their profile alone.
  if (!("bars" in request)) return audioHost.normalizeGeneratedAudio(options, signal);
  const { bars, generationContext: context } = request;
  const { targetFrameCount } = deriveLoopGenerationTiming({ bars, context });
  const normalization = await audioHost.normalizeGeneratedAudio({ ...options, targetFrameCount }, signal);
  // The loop must have exactly the derived number of frames, and one frame off is refused.
  // withMetric reports this error as invalid provider output.
  if (normalization.outputFrameCount !== targetFrameCount) {
    throw new Error("Generated-audio normalization does not match its profile");
  }
  return normalization;
}

async function withMetric(
  { provider, model, bytes }: SoundGenerationOutput,
  normalize: () => Promise<GeneratedAudioReadyJob>,
  signal: AbortSignal,
): Promise<GeneratedAudioReadyJob> {
  const startedAt = performance.now();
  const record = (outcome: "success" | "failure", more: object = {}) =>
    recordSoundAuthoringMetric({
      event: "normalization",
      outcome,
      provider,
      model,
      latencyMs: Math.round(performance.now() - startedAt),
      encodedBytes: bytes.length,
      ...more,
    });
  try {
    const job = await normalize();
    // Seconds become whole milliseconds: 1.5 gives 1500.
    record("success", { normalizedDurationMs: Math.round(job.normalization.outputDurationSeconds * 1000) });
    return job;
  } catch (cause) {
    record("failure");
    // A cancellation, whether seen in the signal or told by the host, must not be reported as bad
    // output from the provider. The metric has already counted it as a failure.
    if (signal.aborted || (cause instanceof AudioSidecarError && cause.code === "canceled")) throw cancelled();
    const message = "Generated audio normalization failed";
    throw new SoundGenerationRequestError({ code: "INVALID_PROVIDER_OUTPUT", message, retryable: true }, { cause });
  }
}
