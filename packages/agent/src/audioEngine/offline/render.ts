/*
 * Sets out what an offline render may ask for and what comes back, and checks a request before it
 * is sent. The validator settles the duration first, then estimates the output size from duration,
 * rate, channels and tail, and then checks the remaining fields one by one. The size check can
 * also be called by itself and therefore tests the duration again. All of it works from the
 * request alone, so an oversized render is refused before any sound is made.
 */
import type { AudioEngineCommandBatch } from "../engine/commandBatch.ts";
import {
  type AudioEngineConfig,
  SIDECAR_ENGINE_MAX_SAMPLE_RATE,
  SIDECAR_ENGINE_MIN_SAMPLE_RATE,
} from "../engine/config.ts";
import type { PlaybackPlan } from "../plan/playbackPlan.ts";
import { validatePlaybackPlan } from "../plan/validation.ts";
import { isFiniteNumber, isOneOf, isWithin } from "../values.ts";
import { isLongerThan } from "./length.ts";
import {
  isSidecarOfflineTailPolicy,
  resolveSidecarOfflineTailDurationSeconds,
  SIDECAR_OFFLINE_DEFAULT_FIXED_TAIL_SECONDS,
  type SidecarOfflineTailPolicy,
} from "./tail.ts";

/** Without the tail. */
export const SIDECAR_OFFLINE_MAX_DURATION_SECONDS = 600;
/**
 * 268435456 bytes, compared with the estimated sample data alone; a WAV header is not counted.
 */
export const SIDECAR_OFFLINE_MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

/** Raw little-endian floats, or the same in a WAV file. */
const OUTPUT_FORMATS = ["pcm_f32le", "wav_f32"] as const;
type SidecarOfflineOutputFormat = (typeof OUTPUT_FORMATS)[number];

/** Whether the host may render while an engine is set up for playing. */
const WORKSPACE_POLICIES = ["require_idle", "allow_configured_workspace"] as const;
export type SidecarOfflineWorkspacePolicy = (typeof WORKSPACE_POLICIES)[number];

/**
 * The sample rate is required here though a request may omit it, so the caller has to fill in the
 * configuration's rate first.
 */
export interface SidecarOfflineOutputSize {
  durationSeconds: number;
  sampleRate: number;
  channels?: number;
  tailPolicy?: SidecarOfflineTailPolicy;
}

export interface SidecarRenderOfflineRequest {
  config: AudioEngineConfig;
  /** Applied before the first sample. */
  setupBatch?: AudioEngineCommandBatch;
  playbackPlan?: PlaybackPlan;
  durationSeconds: number;
  /** The configuration's when absent. */
  sampleRate?: number;
  /**
   * One or two; the size estimate assumes two when it is absent.
   */
  channels?: number;
  tailPolicy?: SidecarOfflineTailPolicy;
  outputFormat?: SidecarOfflineOutputFormat;
  workspacePolicy?: SidecarOfflineWorkspacePolicy;
  /** The file that the host writes. Only the main process names it. */
  outputFilePath?: string;
}

/**
 * The outputEncoding field tells the two forms apart: either the path of a written file, or the
 * output itself as base64 text.
 */
export type SidecarRenderOfflineResponse = {
  sampleRate: number;
  channels: number;
  frameCount: number;
  renderDurationSeconds: number;
  tailDurationSeconds: number;
  totalDurationSeconds: number;
  peakOutput: number;
  rmsOutput: number;
  /** Something still sounded where the tail ended. */
  tailActiveAtCutoff: boolean;
  tailWasCut: boolean;
  appliedCommands: number;
  droppedCommands: number;
  outputFormat: SidecarOfflineOutputFormat;
} & (
  | { outputEncoding: "file"; outputFilePath: string }
  | { outputEncoding: "base64"; outputBytes: string; outputByteLength?: number }
);

/** The request as it may be sent, or an error that names the first broken rule. */
export function validateSidecarRenderOfflineRequest<Request extends SidecarRenderOfflineRequest>(
  request: Request,
): Request {
  // The size check comes before those of the sample rate, channels and tail policy, so a request
  // that breaks several rules may report its size first.
  const { config, durationSeconds, sampleRate, channels, tailPolicy, playbackPlan } = request;
  // The finiteness test also turns away NaN, which the comparison alone would let through.
  if (!isFiniteNumber(durationSeconds) || durationSeconds <= 0) {
    throw new Error("render_offline requires durationSeconds > 0");
  }
  if (isLongerThan(durationSeconds, SIDECAR_OFFLINE_MAX_DURATION_SECONDS)) {
    throw new Error(`durationSeconds must be <= ${SIDECAR_OFFLINE_MAX_DURATION_SECONDS}`);
  }
  // A malformed policy is swapped for undefined here and refused further down. Passing it on would
  // be wrong for null: a default parameter replaces undefined alone, so reading the mode would
  // throw a TypeError instead of the intended message.
  assertSidecarOfflineOutputWithinLimits({
    durationSeconds,
    sampleRate: sampleRate ?? config.sampleRate,
    channels,
    tailPolicy: isSidecarOfflineTailPolicy(tailPolicy) ? tailPolicy : undefined,
  });
  if (
    sampleRate !== undefined &&
    !isWithin(sampleRate, SIDECAR_ENGINE_MIN_SAMPLE_RATE, SIDECAR_ENGINE_MAX_SAMPLE_RATE)
  ) {
    throw new Error(
      `sampleRate must be between ${SIDECAR_ENGINE_MIN_SAMPLE_RATE} and ${SIDECAR_ENGINE_MAX_SAMPLE_RATE}`,
    );
  }
  if (channels !== undefined && channels !== 1 && channels !== 2) throw new Error("channels must be 1 or 2");
  // Only the shape matters here. Seconds out of bounds are accepted, and the estimate clamps them.
  if (tailPolicy !== undefined && !isSidecarOfflineTailPolicy(tailPolicy)) throw new Error("tailPolicy is malformed");
  // Throws its own error, so a bad plan is reported with the specific rule it breaks.
  if (playbackPlan !== undefined) validatePlaybackPlan(playbackPlan);
  if (request.outputFormat !== undefined && !isOneOf(OUTPUT_FORMATS, request.outputFormat)) {
    throw new Error("outputFormat must be pcm_f32le or wav_f32");
  }
  if (request.workspacePolicy !== undefined && !isOneOf(WORKSPACE_POLICIES, request.workspacePolicy)) {
    throw new Error("workspacePolicy must be require_idle or allow_configured_workspace");
  }
  // Anything still above 600 is within the rounding slack, so it is set to exactly 600 in a copy.
  // Otherwise the same object is returned.
  return durationSeconds > SIDECAR_OFFLINE_MAX_DURATION_SECONDS
    ? { ...request, durationSeconds: SIDECAR_OFFLINE_MAX_DURATION_SECONDS }
    : request;
}

/**
 * The negated comparison also catches NaN, for which a test of durationSeconds <= 0 would be
 * false. Infinity is caught by the length test.
 */
export function assertSidecarOfflineOutputWithinLimits(output: SidecarOfflineOutputSize): void {
  const { durationSeconds } = output;
  if (!(durationSeconds > 0) || isLongerThan(durationSeconds, SIDECAR_OFFLINE_MAX_DURATION_SECONDS)) {
    throw new Error(`durationSeconds must be > 0 and <= ${SIDECAR_OFFLINE_MAX_DURATION_SECONDS}`);
  }
  const bytes = estimateSidecarOfflineOutputBytes(output);
  if (bytes > SIDECAR_OFFLINE_MAX_OUTPUT_BYTES) {
    throw new Error(`offline output estimate ${bytes} bytes exceeds limit ${SIDECAR_OFFLINE_MAX_OUTPUT_BYTES}`);
  }
}

/**
 * Works out the size of the raw float samples, tail included. At 600 seconds, 96000 Hz, two
 * channels and the default tail it gives 601.75 * 96000 * 2 * 4 = 462144000 bytes.
 */
export function estimateSidecarOfflineOutputBytes({
  durationSeconds,
  sampleRate,
  channels = 2,
  tailPolicy,
}: SidecarOfflineOutputSize): number {
  // Without a policy this is the default fixed tail of 1.75 seconds.
  const longestTail = resolveSidecarOfflineTailDurationSeconds(tailPolicy);
  // Effects have mostly died away long before the most that they are given.
  const tailSeconds =
    tailPolicy?.mode === "effect_tail"
      ? Math.min(longestTail, SIDECAR_OFFLINE_DEFAULT_FIXED_TAIL_SECONDS)
      : longestTail;
  // Rounds up to whole frames before multiplying, so a part of a frame takes the room of a full
  // one: 601.75 seconds at 7999 Hz is 4813398.25 frames and counts as 4813399.
  const frames = Math.ceil((Math.max(0, durationSeconds) + tailSeconds) * sampleRate);
  return frames * channels * Float32Array.BYTES_PER_ELEMENT;
}
