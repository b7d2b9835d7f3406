/*
 * Names the channels on which the page asks the audio host to play, record, analyse and render,
 * and gives each one the type of its call. Nothing is sent from here: a channel is a plain record
 * of a name and an argument count, which other code turns into calls. Some channels work in pairs
 * through a value the page keeps: a lease token goes from opening a lease into registrations and
 * the closing call, and a request id links an analysis with its cancelling. The engine's types are
 * imported as types alone, so no engine code loads with the page's first script.
 */
import type { AudioEvidenceWarning, SignalEvidence } from "@corvane/agent-contracts";
import type {
  AudioEngineCommandBatch,
  AudioEngineConfig,
  AudioIoPreferences,
  AudioSidecarIpcResult,
  CalibrationTone,
  OpenDeviceOptions,
  PlaybackPlan,
  PlaybackPlanEnvelope,
  SampleAssetRegistration,
  SampleAssetUsage,
  SidecarAnalyzeOfflineRequest,
  SidecarEventLine,
  SidecarRenderOfflineRequest,
  SidecarReply,
  SidecarRequestType,
} from "../../audioEngine/index.ts";
import { plainChannel, plainEvent } from "./plainEdge.ts";

// The page's way to the audio host, which makes and records all sound. Failures are answered, never thrown.

type Result<Data = unknown> = AudioSidecarIpcResult<Data>;
/**
 * Looks the answer up by the request's name, so `ensureStarted` and `getVersion`, which both say
 * "version", get the same data type. `Result` serves the channels whose data is spelled out here
 * instead.
 */
type Reply<Type extends SidecarRequestType> = AudioSidecarIpcResult<SidecarReply<Type>>;

/**
 * Names an asset by its project, its id and the hash of its content. It's enough to ask for the
 * path, and a registration builds on it.
 */
export interface ProjectAssetRequest {
  projectId: string;
  assetId: string;
  contentHash: string;
  /**
   * May be left out when only the path is asked for; a registration has to bring it.
   */
  byteLength?: number;
}

/**
 * Holds no file path, unlike a `SampleAssetRegistration` with its `absolutePath`: the page says
 * which asset of which project it means.
 */
export interface ProjectSampleRegistration extends ProjectAssetRequest {
  /**
   * Repeated to make it required. An interface may narrow an inherited optional field like this,
   * but couldn't widen it.
   */
  byteLength: number;
  bufferId: number;
  usage: SampleAssetUsage;
  nativeAssetId?: string;
  /**
   * The same token that `registerSampleAsset` takes as its second argument. Here it travels inside
   * the record, so this channel counts one argument and the other two.
   */
  analysisLeaseToken?: string;
}

/** Without bytes it only asks whether the sample is on disk already. */
export interface InstrumentSampleFile {
  /**
   * Stays relative in both directions of the cache's life: `forgetInstrumentSampleCache` takes a
   * list of such paths. The absolute path is only in the answer to
   * `materializeInstrumentSampleCache`.
   */
  relativeSamplePath: string;
  bytes?: Uint8Array;
}

/** The part of a sound that was analysed, and by what. */
export interface AudioAnalysisCacheKey {
  /**
   * Ties the entry to the sound's content and not to a project or an asset id, neither of which is
   * in the key.
   */
  contentHash: string;
  /**
   * Counted in frames, not seconds. Two ranges of one sound make two keys, such as 0 to 48000 and
   * 0 to 96000.
   */
  sourceStartFrame: number;
  sourceEndFrame: number;
  /**
   * The type allows this one value. Another profile needs a wider type here, and remains a
   * separate part of the key.
   */
  evidenceProfile: "content";
  /**
   * Part of the key, so that evidence from one version of the analyser isn't asked for under
   * another.
   */
  analyzerVersion: string;
}

/**
 * Keeps the warnings beside the evidence, so that a cached answer can bring both. When nothing is
 * found, `readAnalysisCache` has null as its data, which its type keeps apart from a failed call.
 */
export interface AudioAnalysisCacheEntry {
  evidence: SignalEvidence;
  warnings: AudioEvidenceWarning[];
}

/**
 * The number after a name must count optional arguments too, and the compiler holds it to that.
 * `registerSampleAsset` takes a registration and perhaps a token: made required, its parameters
 * have length 2, so 1 wouldn't compile. A smaller number would keep the token from leaving the
 * page. Calls without parameters must leave the number out, and get 0.
 */
export const audioSidecarEdge = {
  ensureStarted: plainChannel<() => Reply<"version">>("audio-sidecar/ensure-started"),
  getVersion: plainChannel<() => Reply<"version">>("audio-sidecar/version"),
  getDiagnostics: plainChannel<() => Reply<"diagnostics">>("audio-sidecar/diagnostics"),
  requestDiagnostics: plainChannel<() => Reply<"request_diagnostics">>("audio-sidecar/request-diagnostics"),
  /** Null asks for the system's default device. */
  openDevice: plainChannel<
    (options?: Omit<OpenDeviceOptions, "deviceId"> & { deviceId?: string | null }) => Reply<"open_device">
  >("audio-sidecar/open-device", 1),
  listOutputDevices: plainChannel<() => Reply<"list_output_devices">>("audio-sidecar/list-output-devices"),
  listInputDevices: plainChannel<() => Reply<"list_input_devices">>("audio-sidecar/list-input-devices"),
  getAudioIoPreferences: plainChannel<() => Result<AudioIoPreferences>>("audio-sidecar/get-io-preferences"),
  setAudioIoPreferences: plainChannel<(patch: Partial<AudioIoPreferences>) => Result<AudioIoPreferences>>(
    "audio-sidecar/set-io-preferences",
    1,
  ),
  startCalibration: plainChannel<(options?: Partial<CalibrationTone>) => Reply<"start_calibration">>(
    "audio-sidecar/start-calibration",
    1,
  ),
  stopCalibration: plainChannel<() => Reply<"stop_calibration">>("audio-sidecar/stop-calibration"),
  configure: plainChannel<(config: AudioEngineConfig) => Reply<"configure">>("audio-sidecar/configure", 1),
  commandBatch: plainChannel<(batch: AudioEngineCommandBatch) => Reply<"command_batch">>(
    "audio-sidecar/command-batch",
    1,
  ),
  openAnalysisLease: plainChannel<() => Result<{ leaseToken: string }>>("audio-sidecar/open-analysis-lease"),
  closeAnalysisLease: plainChannel<(leaseToken: string) => Result<{ released: number }>>(
    "audio-sidecar/close-analysis-lease",
    1,
  ),
  registerSampleAsset: plainChannel<
    (registration: SampleAssetRegistration, analysisLeaseToken?: string) => Reply<"register_sample_asset">
  >("audio-sidecar/register-sample-asset", 2),
  registerProjectSampleAsset: plainChannel<(registration: ProjectSampleRegistration) => Reply<"register_sample_asset">>(
    "audio-sidecar/register-project-sample-asset",
    1,
  ),
  resolveProjectAssetPath: plainChannel<(asset: ProjectAssetRequest) => Result<{ absolutePath: string }>>(
    "audio-sidecar/resolve-project-asset-path",
    1,
  ),
  materializeInstrumentSampleCache: plainChannel<
    (sample: InstrumentSampleFile) => Result<{ absolutePath: string; materialized: boolean }>
  >("audio-sidecar/materialize-instrument-sample-cache", 1),
  /** For an instrument that the user has removed. */
  forgetInstrumentSampleCache: plainChannel<(relativeSamplePaths: readonly string[]) => Result<{ forgotten: number }>>(
    "audio-sidecar/forget-instrument-sample-cache",
    1,
  ),
  unregisterSampleAsset: plainChannel<(assetId: string) => Reply<"unregister_sample_asset">>(
    "audio-sidecar/unregister-sample-asset",
    1,
  ),
  renderOffline: plainChannel<(payload: SidecarRenderOfflineRequest) => Reply<"render_offline">>(
    "audio-sidecar/render-offline",
    1,
  ),
  /** The id is the page's own, to cancel with. */
  analyzeOffline: plainChannel<(requestId: string, payload: SidecarAnalyzeOfflineRequest) => Reply<"analyze_offline">>(
    "audio-sidecar/analyze-offline",
    2,
  ),
  cancelAnalyzeOffline: plainChannel<(requestId: string) => Result<{ canceled: boolean; requestId: string }>>(
    "audio-sidecar/cancel-analyze-offline",
    1,
  ),
  readAnalysisCache: plainChannel<(key: AudioAnalysisCacheKey) => Result<AudioAnalysisCacheEntry | null>>(
    "audio-sidecar/read-analysis-cache",
    1,
  ),
  writeAnalysisCache: plainChannel<
    (payload: { key: AudioAnalysisCacheKey; entry: AudioAnalysisCacheEntry }) => Result<{ written: true }>
  >("audio-sidecar/write-analysis-cache", 1),
  installPlaybackPlan: plainChannel<
    (plan: PlaybackPlan, envelope: PlaybackPlanEnvelope) => Reply<"install_playback_plan">
  >("audio-sidecar/install-playback-plan", 2),
  replacePlaybackPlan: plainChannel<
    (plan: PlaybackPlan, envelope: PlaybackPlanEnvelope) => Reply<"replace_playback_plan">
  >("audio-sidecar/replace-playback-plan", 2),
  clearPlaybackPlan: plainChannel<(envelope: PlaybackPlanEnvelope) => Reply<"clear_playback_plan">>(
    "audio-sidecar/clear-playback-plan",
    1,
  ),
};

/** Called by the bridge for its first listener and its last. */
export const audioSidecarSubscriptionEdge = {
  subscribeEvents: plainChannel<() => Result<{ subscribed: true }>>("audio-sidecar/subscribe-events"),
  unsubscribeEvents: plainChannel<() => Result<{ subscribed: false }>>("audio-sidecar/unsubscribe-events"),
};

/**
 * An event has neither arguments to count nor an answer, so only its name exists at run time;
 * `SidecarEventLine` is there for the compiler.
 */
export const audioSidecarEvents = { event: plainEvent<SidecarEventLine>("audio-sidecar/event") };
