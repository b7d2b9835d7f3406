/*
 * Ties each request type to the members it sends and the payload it gets back, in one table that
 * exists for the type checker alone. The request and reply types below are looked up in it by key,
 * so a new entry reaches both without further changes. Nothing is checked at run time: what comes
 * over the line has to be validated elsewhere.
 */
import type { TrustedGeneratedNormalization } from "@corvane/sound-catalog";
import type { CalibrationTone } from "../engine/calibrationTone.ts";
import type { AudioEngineCommandBatch, CommandBatchResult } from "../engine/commandBatch.ts";
import type { AudioEngineConfig } from "../engine/config.ts";
import type { SidecarAnalyzeOfflineRequest } from "../offline/analysis.ts";
import type { SidecarOfflineAnalysisResult } from "../offline/analysisResult.ts";
import type { SidecarRenderOfflineRequest, SidecarRenderOfflineResponse } from "../offline/render.ts";
import type { PlaybackPlanEnvelope, SidecarPlaybackPlanLifecycleResponsePayload } from "../plan/envelope.ts";
import type { PlaybackPlan } from "../plan/playbackPlan.ts";
import type { AudioDeviceInfo, OpenDeviceOptions, OpenedDevice } from "./audioDevice.ts";
import type { SidecarDiagnostics } from "./diagnostics.ts";
import type { InputCaptureStopPayload, StartedInputCapture, StartInputCaptureOptions } from "./inputCapture.ts";
import type { SampleAssetRegistration, SampleAssetRegistrationResult } from "./sampleAsset.ts";
import type {
  DecodedListeningPcm,
  DecodeListeningPcmOptions,
  NormalizeSoundOptions,
  PreviewLoadFileOptions,
  ProbedSampleFile,
  ProbeSampleFileOptions,
  SidecarPreviewLoadedPayload,
} from "./sampleFileJobs.ts";
import type { SidecarVersionPayload } from "./version.ts";

/**
 * Adds no members when it is intersected with id and type.
 */
type Nothing = Record<never, never>;

/** A request's members beside its id and type, and the payload of a successful reply. */
interface Exchange<Members extends object, Reply> {
  members: Members;
  reply: Reply;
}

/** Every request that the host serves, by its type. */
export interface SidecarRequests {
  version: Exchange<Nothing, SidecarVersionPayload>;
  diagnostics: Exchange<Nothing, SidecarDiagnostics>;
  /** Also sends the event "diagnostics". */
  request_diagnostics: Exchange<Nothing, SidecarDiagnostics>;
  open_device: Exchange<OpenDeviceOptions, OpenedDevice>;
  list_output_devices: Exchange<Nothing, { devices: AudioDeviceInfo[] }>;
  list_input_devices: Exchange<Nothing, { devices: AudioDeviceInfo[] }>;
  /**
   * The request may leave members out; the reply names them all.
   */
  start_calibration: Exchange<Partial<CalibrationTone>, CalibrationTone>;
  stop_calibration: Exchange<Nothing, Nothing>;
  configure: Exchange<{ config: AudioEngineConfig }, { configured: true; config: AudioEngineConfig }>;
  /**
   * There is no file form here, so a batch has to fit in one request line of 65,536 bytes, or
   * building the line throws.
   */
  command_batch: Exchange<{ batch: AudioEngineCommandBatch }, CommandBatchResult>;
  /**
   * A successful reply doesn't mean that the sample can be played yet: that is what `decoded` and
   * `pendingInstall` tell.
   */
  register_sample_asset: Exchange<SampleAssetRegistration, SampleAssetRegistrationResult>;
  unregister_sample_asset: Exchange<{ assetId: string }, { unregistered: true; assetId: string }>;
  install_playback_plan: Exchange<PlaybackPlanMembers, SidecarPlaybackPlanLifecycleResponsePayload>;
  replace_playback_plan: Exchange<PlaybackPlanMembers, SidecarPlaybackPlanLifecycleResponsePayload>;
  clear_playback_plan: Exchange<PlaybackPlanEnvelope, SidecarPlaybackPlanLifecycleResponsePayload>;
  /**
   * Plan and setup batch choose separately between line and file, so one may stand inline while
   * the other is named by its path.
   */
  render_offline: Exchange<WithFiles<SidecarRenderOfflineRequest>, SidecarRenderOfflineResponse>;
  analyze_offline: Exchange<WithFiles<SidecarAnalyzeOfflineRequest>, SidecarOfflineAnalysisResult>;
  /**
   * The peaks go to the file at `peaksPath`; the reply only counts them.
   */
  probe_sample_file: Exchange<ProbeSampleFileOptions, ProbedSampleFile>;
  preview_load_file: Exchange<PreviewLoadFileOptions, SidecarPreviewLoadedPayload>;
  normalize_sound_candidate: Exchange<NormalizeSoundOptions, TrustedGeneratedNormalization>;
  /**
   * The reply carries figures about the sound, not the samples, which keeps it small beside the
   * 256 KiB limit for a line that comes back.
   */
  decode_listening_pcm: Exchange<DecodeListeningPcmOptions, DecodedListeningPcm>;
  start_input_capture: Exchange<StartInputCaptureOptions, StartedInputCapture>;
  stop_input_capture: Exchange<{ outputFilePath: string }, InputCaptureStopPayload>;
  /** The cancelled request may still be answered. */
  cancel_analyze_offline: Exchange<{ requestId: string }, unknown>;
  /**
   * `requestId` stands beside the cancelling line's own id and doesn't replace it. The reply is
   * unknown, so a caller must narrow it before reading anything from it.
   */
  cancel_normalize_sound_candidate: Exchange<{ requestId: string }, unknown>;
  cancel_decode_listening_pcm: Exchange<{ requestId: string }, unknown>;
  /** Answered before the host exits. */
  shutdown: Exchange<Nothing, Nothing>;
}

export type SidecarRequestType = keyof SidecarRequests;

/** One request line: `SidecarRequest<"configure">`, or any of them. */
export type SidecarRequest<Type extends SidecarRequestType = SidecarRequestType> = {
  /**
   * Mapped first and indexed afterwards, which gives a union with one member per type. Checking
   * `type` then narrows the other members too, and "configure" can't be paired with the members of
   * another request.
   */
  [Each in Type]: { id: string; type: Each } & SidecarRequests[Each]["members"];
}[Type];

export type SidecarReply<Type extends SidecarRequestType> = SidecarRequests[Type]["reply"];

/** A plan that is too long for a line comes in a file. */
type PlaybackPlanMembers = PlaybackPlanEnvelope &
  ({ plan: PlaybackPlan; planFilePath?: undefined } | { planFilePath: string; plan?: undefined });

/** So do the plan and the setup batch of a render or an analysis. */
type WithFiles<Request extends { playbackPlan?: PlaybackPlan; setupBatch?: AudioEngineCommandBatch }> = Omit<
  Request,
  "playbackPlan" | "setupBatch"
> &
  (Pick<Request, "playbackPlan"> | { playbackPlan?: undefined; playbackPlanFilePath: string }) &
  (Pick<Request, "setupBatch"> | { setupBatch?: undefined; setupBatchFilePath: string });
