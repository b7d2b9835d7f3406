/*
 * Turns the wishes of the main process into typed requests to one supervised audio host. Nearly
 * all calls go through #send, which hands them to the supervisor; silencing and releasing use
 * requestRunning instead, after a look at whether the process is alive. A device, engine config or
 * plan is told to the supervisor's watchdog once the host has accepted it. Running analyses are
 * kept by the caller's id, so that they can be cancelled singly or all together at shutdown.
 * Replies to preview loading and listening decodes are checked here before they are handed on.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  type AudioEngineCommandBatch,
  type AudioEngineConfig,
  AudioSidecarError,
  type CalibrationTone,
  type DecodedListeningPcm,
  type DecodeListeningPcmOptions,
  isAudioIoBufferFrames,
  isCount,
  isSidecarPlaybackPlanLifecycleResponsePayload,
  type NormalizeSoundOptions,
  type PlaybackPlan,
  type PlaybackPlanEnvelope,
  type PreviewLoadFileOptions,
  type ProbeSampleFileOptions,
  playbackPlanEnvelopeOf,
  type SampleAssetRegistration,
  type SidecarAnalyzeOfflineRequest,
  type SidecarPreviewLoadedPayload,
  type SidecarRenderOfflineRequest,
  type SidecarRenderOfflineResponse,
  type SidecarReply,
} from "@corvane/agent";
import { isFiniteNumber, isNonEmptyText, isRecord, SOUND_GENERATION_PROFILE_IDS } from "@corvane/sound-catalog";
import { getAudioIoPreferences } from "./audioIoStore.ts";
import { HostSupervisor, type HostSupervisorOptions } from "./hostSupervisor.ts";
import { dropDamagedInstrumentSample } from "./instrumentSampleCache.ts";
import {
  type RenderedPcmFile,
  type RequestRenderOffline,
  renderOfflineInline,
  renderOfflineToPcmFile,
} from "./offline/offlineRender.ts";
import { allocateOfflineRenderOutputPath } from "./paths/offlineOutputPath.ts";
import { removeQuietly, type SendRequest, sendOfflineRequest, sendPlaybackPlan } from "./requestFiles.ts";

export const SIDECAR_OFFLINE_RENDER_TIMEOUT_MS = 180_000;
/**
 * Comes on top of the fixed part: a song of 200 seconds gets 180,000 + 200 × 3000 = 780,000 ms,
 * which is 13 minutes.
 */
const SLOWEST_RENDER_MS_PER_SECOND = 3000;

/** A long song with many tracks takes a slow or busy computer longer than it lasts, and is rendered there, too. */
const renderTimeoutMs = (songSeconds: number): number =>
  SIDECAR_OFFLINE_RENDER_TIMEOUT_MS + songSeconds * SLOWEST_RENDER_MS_PER_SECOND;

/** For work that ends by writing or reading a whole file. */
const FILE_TIMEOUT_MS = 60_000;
/** An MP3 of an hour and a half is decoded for a third of a minute by a quick, idle computer. */
const DECODE_TIMEOUT_MS = 600_000;
/**
 * The first try counts too, so the third refusal in a row is the one that reaches the caller.
 */
const SILENCE_ATTEMPTS = 3;

/** Null asks for the system's default device, and for the device's own rate. What is left out is as the user set it. */
export interface OpenDeviceRequest {
  /**
   * A blank text counts like null, since deviceOf drops it and no id is sent.
   */
  deviceId?: string | null;
  /**
   * A size that isAudioIoBufferFrames turns down is replaced by the stored one and raises no
   * error.
   */
  bufferFrames?: number;
  sampleRate?: number | null;
}

interface ListeningPcmFile extends DecodedListeningPcm {
  /** Raw floats. Whoever asked for them deletes the file. */
  pcmPath: string;
}

/** Everything that the main process wants of the audio host. Any call starts the host when none runs. */
export class AudioSidecarService {
  readonly host: HostSupervisor;
  readonly #userDataPath: string;
  /**
   * Holds an entry for each analysis whose promise hasn't settled yet. Cancelling only aborts the
   * controller; the entry is removed by the finally in analyzeOffline.
   */
  readonly #analyses = new Map<string, AbortController>();
  /**
   * An arrow function, so that helpers can call it without losing this. It reads this.host when it
   * is called, not when it is made, because field initialisers run before the constructor body
   * assigns the host.
   */
  readonly #send: SendRequest = (type, payload, options) => this.host.request(type, payload, options);

  constructor(options: HostSupervisorOptions) {
    this.host = new HostSupervisor(options);
    this.#userDataPath = options.userDataPath;
  }

  ensureStarted(): Promise<SidecarReply<"version">> {
    return this.host.ensureStarted();
  }

  getVersion(): Promise<SidecarReply<"version">> {
    return this.#send("version", {});
  }

  getDiagnostics(): Promise<SidecarReply<"diagnostics">> {
    return this.#send("diagnostics", {});
  }

  requestDiagnostics(): Promise<SidecarReply<"request_diagnostics">> {
    return this.#send("request_diagnostics", {});
  }

  async openDevice(options: OpenDeviceRequest = {}): Promise<SidecarReply<"open_device">> {
    const preferences = await getAudioIoPreferences();
    // These defaults replace undefined only. A null that was passed in survives them and overrides
    // the stored preference.
    const { deviceId = preferences.outputDeviceId, sampleRate = preferences.sampleRate, bufferFrames } = options;
    // Null turns into an absent member here: with a stored rate of 44,100 and a sampleRate of null
    // in the options, the payload carries no sampleRate.
    const payload = {
      ...(sampleRate !== null && { sampleRate }),
      ...deviceOf(deviceId),
      bufferFrames: isAudioIoBufferFrames(bufferFrames) ? bufferFrames : preferences.bufferFrames,
    };
    const opened = await this.#send("open_device", payload);
    // Comes after the await, so a device that the host couldn't open leaves the remembered one as
    // it was.
    this.host.watchdog.rememberOpenDevice(payload);
    return opened;
  }

  listOutputDevices(): Promise<SidecarReply<"list_output_devices">> {
    return this.#send("list_output_devices", {});
  }

  listInputDevices(): Promise<SidecarReply<"list_input_devices">> {
    return this.#send("list_input_devices", {});
  }

  startCalibration(tone: Partial<CalibrationTone> = {}): Promise<SidecarReply<"start_calibration">> {
    return this.#send("start_calibration", tone);
  }

  stopCalibration(): Promise<SidecarReply<"stop_calibration">> {
    return this.#send("stop_calibration", {});
  }

  async configure(config: AudioEngineConfig): Promise<SidecarReply<"configure">> {
    const configured = await this.#send("configure", { config });
    // As with the device, a config whose request fails has thrown by now and isn't remembered.
    this.host.watchdog.rememberEngineConfig(config);
    return configured;
  }

  commandBatch(batch: AudioEngineCommandBatch): Promise<SidecarReply<"command_batch">> {
    return this.#send("command_batch", { batch });
  }

  /** A hash that comes with the registration proves nothing, so it is left out. */
  async registerSampleAsset(registration: SampleAssetRegistration): Promise<SidecarReply<"register_sample_asset">> {
    const { contentHash: _, ...unverified } = registration;
    try {
      return await this.#send("register_sample_asset", unverified);
    } catch (error) {
      // Only this code speaks against the file itself. A timeout or a lost host says nothing about
      // the sample, so then the cache is left alone. The caller gets the error in both cases.
      const isDamaged = error instanceof AudioSidecarError && error.code === "decode_failed";
      if (isDamaged) await dropDamagedInstrumentSample(this.#userDataPath, registration.absolutePath);
      throw error;
    }
  }

  registerVerifiedSampleAsset(
    registration: SampleAssetRegistration,
    contentHash: string,
  ): Promise<SidecarReply<"register_sample_asset">> {
    // The hash is spread in last, so it wins over a contentHash that the registration may carry.
    return this.#send("register_sample_asset", { ...registration, contentHash });
  }

  unregisterSampleAsset(assetId: string): Promise<SidecarReply<"unregister_sample_asset">> {
    return this.#send("unregister_sample_asset", { assetId });
  }

  /** For samples that have to be gone: with their host they are. */
  async releaseSampleAsset(assetId: string): Promise<void> {
    // No host is started merely to forget a sample. If the host ends between this check and its
    // answer, the error is sidecar_exited and counts as done; other errors go to the caller,
    // because the sample may be held still.
    if (!this.host.isProcessAlive) return;
    try {
      await this.host.requestRunning("unregister_sample_asset", { assetId });
    } catch (error) {
      if (!(error instanceof AudioSidecarError && error.code === "sidecar_exited")) throw error;
    }
  }

  installPlaybackPlan(
    plan: PlaybackPlan,
    envelope: PlaybackPlanEnvelope,
  ): Promise<SidecarReply<"install_playback_plan">> {
    return this.#sendPlan("install_playback_plan", plan, envelope);
  }

  replacePlaybackPlan(
    plan: PlaybackPlan,
    envelope: PlaybackPlanEnvelope,
  ): Promise<SidecarReply<"replace_playback_plan">> {
    return this.#sendPlan("replace_playback_plan", plan, envelope);
  }

  async clearPlaybackPlan(envelope: PlaybackPlanEnvelope): Promise<SidecarReply<"clear_playback_plan">> {
    const reply = await this.#send("clear_playback_plan", playbackPlanEnvelopeOf(envelope));
    // A clear that ends with another outcome leaves the remembered plan in place, unlike silence,
    // which forgets it whatever the host says.
    if (isPrepared(reply)) this.host.watchdog.rememberPlaybackPlan(null);
    return reply;
  }

  /** Stops what a page has played that is gone now, for nobody else could. */
  async silence({ rendererEpoch, sessionId }: PlaybackPlanEnvelope): Promise<void> {
    // Done first, so that the plan is forgotten even when no host is alive or a later step throws.
    this.host.watchdog.rememberPlaybackPlan(null);
    if (!this.host.isProcessAlive) return;
    // The clear stands in a finally and is sent even if the sounds couldn't be stopped. Should
    // both fail, the caller sees the error of the clear.
    try {
      await this.#stopSounds();
    } finally {
      // Later than any plan that is still on its way.
      const envelope = { rendererEpoch, sessionId, audioGeneration: Number.MAX_SAFE_INTEGER };
      await this.host.requestRunning("clear_playback_plan", envelope);
    }
  }

  /** A batch that was still on its way may take the number that was free a moment ago. */
  async #stopSounds(): Promise<void> {
    // All three travel in one batch under one sequence number, so a retry repeats them together.
    const commands: AudioEngineCommand[] = [
      { type: "set_transport", playing: false, clearScheduledCommands: true },
      { type: "all_notes_off" },
      { type: "preview_stop" },
    ];
    for (let attempt = 1; ; attempt++) {
      // Read again for each attempt. If the host reports 41, this batch is 42; if another batch
      // has taken 42 meanwhile, the next attempt reads 42 and sends 43. Without a last number the
      // count starts at 1. The request stands outside the try, so its failure ends the loop at
      // once.
      const { lastCommandBatchSequence = 0 } = await this.host.requestRunning("diagnostics");
      const batch = { version: AUDIO_ENGINE_ABI_VERSION, sequence: lastCommandBatchSequence + 1, commands };
      try {
        await this.host.requestRunning("command_batch", { batch });
        return;
      } catch (error) {
        if (attempt === SILENCE_ATTEMPTS) throw error;
      }
    }
  }

  /** With the rendered bytes. */
  renderOffline(request: SidecarRenderOfflineRequest): Promise<SidecarRenderOfflineResponse> {
    return renderOfflineInline(this.#requestRenderOffline, this.#userDataPath, request);
  }

  renderOfflineToPcmFile(request: SidecarRenderOfflineRequest, signal?: AbortSignal): Promise<RenderedPcmFile> {
    return renderOfflineToPcmFile(this.#requestRenderOffline, this.#userDataPath, request, signal);
  }

  /** The id is the caller's own, and cancels the analysis from the moment of this call. */
  async analyzeOffline(id: string, request: SidecarAnalyzeOfflineRequest): Promise<SidecarReply<"analyze_offline">> {
    // Answers are matched by id alone, so an id must not be used twice at a time. The map knows
    // the analyses that run here; isAwaited also knows a cancelled one whose late answer could
    // otherwise settle the new request.
    if (this.#analyses.has(id) || this.host.isAwaited(id)) {
      throw new AudioSidecarError(
        "invalid_request",
        `analyze_offline request id "${id}" is already active or awaiting a late response`,
      );
    }
    const controller = new AbortController();
    this.#analyses.set(id, controller);
    // Rejected straight from the abort event, so the caller gets AUDIO_ANALYSIS_CANCELED and not
    // the general canceled error of the request. Without an abort it stays pending and has no
    // effect on the race.
    const canceled = Promise.withResolvers<never>();
    controller.signal.addEventListener("abort", () => {
      const message = 'Sidecar request "analyze_offline" canceled';
      canceled.reject(new AudioSidecarError("AUDIO_ANALYSIS_CANCELED", message));
    });
    try {
      // The time depends on where the range ends, not on its length: a range from 60 to 90 seconds
      // gets 180,000 + 90 × 3000 = 450,000 ms. If this promise loses the race and rejects later,
      // the race has already taken charge of the rejection.
      const analyzed = sendOfflineRequest(this.#send, this.#userDataPath, "analyze_offline", request, {
        id,
        timeoutMs: renderTimeoutMs(request.rangeEndSeconds),
        signal: controller.signal,
        cancelType: "cancel_analyze_offline",
      });
      // Who cancels doesn't wait for the host, which may be starting still.
      return await Promise.race([canceled.promise, analyzed]);
    } finally {
      // Frees the id on this side after a cancel too; from then on only isAwaited can hold it
      // back.
      this.#analyses.delete(id);
    }
  }

  cancelAnalyzeOffline(requestId: string): { canceled: boolean; requestId: string } {
    // An unknown or finished id gives canceled: false and sends nothing. As the entry outlives the
    // abort for a moment, a second call in the same tick still says true, and its abort does
    // nothing.
    const controller = this.#analyses.get(requestId);
    controller?.abort();
    return { canceled: controller !== undefined, requestId };
  }

  /** Leaves the sound's peaks in a file. */
  probeSampleFile(options: ProbeSampleFileOptions): Promise<SidecarReply<"probe_sample_file">> {
    return this.#send("probe_sample_file", options, { timeoutMs: DECODE_TIMEOUT_MS });
  }

  async previewLoadFile(options: PreviewLoadFileOptions): Promise<SidecarPreviewLoadedPayload> {
    // Kept as unknown, so that the guard below decides on the type and not the declared reply.
    const loaded: unknown = await this.#send("preview_load_file", options, { timeoutMs: DECODE_TIMEOUT_MS });
    if (isSidecarPreviewLoadedPayload(loaded)) return loaded;
    throw new AudioSidecarError("invalid_response", "preview_load_file returned an invalid payload");
  }

  normalizeGeneratedAudio(
    options: NormalizeSoundOptions,
    signal?: AbortSignal,
  ): Promise<SidecarReply<"normalize_sound_candidate">> {
    // One-shots get 5500 ms, other profiles 15,500. The cancel type is there so that the host
    // hears of it when the signal or the time limit ends the wait.
    return this.#send("normalize_sound_candidate", options, {
      timeoutMs: options.profileId === SOUND_GENERATION_PROFILE_IDS.one_shot ? 5500 : 15_500,
      signal,
      cancelType: "cancel_normalize_sound_candidate",
    });
  }

  async decodeListeningPcm(
    options: Omit<DecodeListeningPcmOptions, "outputFilePath">,
    { timeoutMs, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<ListeningPcmFile> {
    // Chosen here and not read from the reply, so the catch below knows what to delete even when
    // no reply came.
    const pcmPath = allocateOfflineRenderOutputPath(this.#userDataPath, { prefix: "listening", extension: "f32" });
    try {
      const reply = await this.#send(
        "decode_listening_pcm",
        { ...options, outputFilePath: pcmPath },
        { timeoutMs, signal, cancelType: "cancel_decode_listening_pcm" },
      );
      // The check runs inside the try, so an invalid reply removes the file as well. From this
      // return on the file belongs to the caller.
      return { pcmPath, ...listeningPcmOf(reply) };
    } catch (error) {
      await removeQuietly(pcmPath);
      throw error;
    }
  }

  async startInputCapture({
    deviceId,
    transportStartSeconds,
  }: {
    deviceId?: string | null;
    transportStartSeconds?: number;
  }): Promise<SidecarReply<"start_input_capture">> {
    const { recordingOffsetMs, inputDeviceId } = await getAudioIoPreferences();
    // A start of 0 is finite and is sent, while undefined or NaN is left out. For the device,
    // undefined takes the stored input, and null or a blank text sends no id.
    return this.#send("start_input_capture", {
      recordingOffsetMs,
      ...(isFiniteNumber(transportStartSeconds) && { transportStartSeconds }),
      ...deviceOf(deviceId === undefined ? inputDeviceId : deviceId),
    });
  }

  stopInputCapture(outputFilePath: string): Promise<SidecarReply<"stop_input_capture">> {
    return this.#send("stop_input_capture", { outputFilePath }, { timeoutMs: FILE_TIMEOUT_MS });
  }

  shutdown(): Promise<void> {
    // Called before the aborts but not awaited until they are done, so waiting analyses are
    // rejected at once and don't sit through the host's ending.
    const ended = this.host.shutdown();
    for (const controller of this.#analyses.values()) controller.abort();
    return ended;
  }

  async #sendPlan<Type extends "install_playback_plan" | "replace_playback_plan">(
    type: Type,
    plan: PlaybackPlan,
    envelope: PlaybackPlanEnvelope,
  ): Promise<SidecarReply<Type>> {
    // A valid reply with an outcome other than prepared still goes back to the caller, but the
    // plan remembered before stays.
    const reply = await sendPlaybackPlan(this.#send, this.#userDataPath, type, { plan, envelope });
    if (isPrepared(reply)) this.host.watchdog.rememberPlaybackPlan({ plan, envelope });
    return reply;
  }

  /**
   * A field and not a method, because it is handed as a bare function to the render helpers. A
   * song of 240 seconds gets 180,000 + 720,000 = 900,000 ms.
   */
  readonly #requestRenderOffline: RequestRenderOffline = (request, signal) =>
    sendOfflineRequest(this.#send, this.#userDataPath, "render_offline", request, {
      timeoutMs: renderTimeoutMs(request.durationSeconds),
      signal,
      cancelType: "cancel_analyze_offline",
    });
}

/**
 * Gives a fragment to spread into a payload: " usb-1 " becomes { deviceId: "usb-1" }, and null or
 * blanks become {}, which leaves the member out.
 */
const deviceOf = (deviceId: string | null) =>
  isNonEmptyText(deviceId) && deviceId.trim() !== "" ? { deviceId: deviceId.trim() } : {};

/**
 * A malformed reply counts as not prepared and doesn't throw, so it leaves the watchdog's plan
 * untouched.
 */
const isPrepared = (reply: unknown) =>
  isSidecarPlaybackPlanLifecycleResponsePayload(reply) && reply.outcome === "prepared";

/**
 * Looks at kinds, not at ranges: a duration of 0 passes, NaN doesn't.
 */
export function isSidecarPreviewLoadedPayload(value: unknown): value is SidecarPreviewLoadedPayload {
  return (
    isRecord(value) &&
    typeof value.previewId === "string" &&
    typeof value.cached === "boolean" &&
    [value.channels, value.sampleRate, value.frameCount, value.durationSeconds].every(isFiniteNumber)
  );
}

/**
 * Lets through mono at 48,000 Hz with at least one frame and a duration above zero. Just these
 * four members are copied, so nothing else in the reply can overwrite the path that
 * decodeListeningPcm adds.
 */
export function listeningPcmOf(reply: unknown): DecodedListeningPcm {
  if (isRecord(reply) && reply.sampleRate === 48_000 && reply.channels === 1) {
    const { sampleRate, channels, frames, sourceDurationSeconds } = reply;
    if (isCount(frames) && frames > 0 && isFiniteNumber(sourceDurationSeconds) && sourceDurationSeconds > 0) {
      return { sampleRate, channels, frames, sourceDurationSeconds };
    }
  }
  throw new AudioSidecarError("protocol_error", "decode_listening_pcm returned an invalid payload");
}
