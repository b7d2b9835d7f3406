/*
 * Turns typed method calls into requests over the page's channel. A call to a request member goes
 * through the shared helper `ask`, which hands the channel name and the arguments, in order, to
 * `road.invoke` and gives the caller its promise back. The request members keep no state, so what
 * links one call to another, such as a lease token or a request id, is held by the caller and
 * passed in again.
 */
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
  SidecarReply,
} from "@corvane/agent";
import { audioSidecarEvents } from "./audioSidecarEvents.ts";
import type { PageChannel } from "./pageChannel.ts";

/** The page's way to the audio host, which makes and records all sound. */
export function audioSidecarMembers(road: PageChannel) {
  // The cast only tells the compiler what to expect: no answer is checked at run time, so a wrong
  // `Data` shows up where the caller reads it. Nothing is caught either, so a rejected `invoke`
  // rejects the member's promise.
  const ask = <Data = unknown>(channel: string, ...args: unknown[]) =>
    road.invoke(channel, ...args) as Promise<AudioSidecarIpcResult<Data>>;
  return {
    ensureStarted: () => ask<SidecarReply<"version">>("audio-sidecar/ensure-started"),
    getVersion: () => ask<SidecarReply<"version">>("audio-sidecar/version"),
    getDiagnostics: () => ask<SidecarReply<"diagnostics">>("audio-sidecar/diagnostics"),
    requestDiagnostics: () => ask<SidecarReply<"request_diagnostics">>("audio-sidecar/request-diagnostics"),
    // `Omit` takes `deviceId` out so that it can come back as optional and nullable; an
    // intersection with the unchanged type would still hold callers to that type's own `deviceId`.
    openDevice: (options?: Omit<OpenDeviceOptions, "deviceId"> & { deviceId?: string | null }) =>
      ask<SidecarReply<"open_device">>("audio-sidecar/open-device", options),
    listOutputDevices: () => ask<SidecarReply<"list_output_devices">>("audio-sidecar/list-output-devices"),
    listInputDevices: () => ask<SidecarReply<"list_input_devices">>("audio-sidecar/list-input-devices"),
    getAudioIoPreferences: () => ask<AudioIoPreferences>("audio-sidecar/get-io-preferences"),
    // Takes just the fields to change, while the answer is typed as the full preferences.
    setAudioIoPreferences: (patch: Partial<AudioIoPreferences>) =>
      ask<AudioIoPreferences>("audio-sidecar/set-io-preferences", patch),
    startCalibration: (options?: Partial<CalibrationTone>) =>
      ask<SidecarReply<"start_calibration">>("audio-sidecar/start-calibration", options),
    stopCalibration: () => ask("audio-sidecar/stop-calibration"),
    configure: (config: AudioEngineConfig) => ask<SidecarReply<"configure">>("audio-sidecar/configure", config),
    commandBatch: (batch: AudioEngineCommandBatch) =>
      ask<SidecarReply<"command_batch">>("audio-sidecar/command-batch", batch),
    // The caller has to keep the token from this answer: `closeAnalysisLease` needs it, and
    // `registerSampleAsset` can take it as its second argument.
    openAnalysisLease: () => ask<{ leaseToken: string }>("audio-sidecar/open-analysis-lease"),
    closeAnalysisLease: (leaseToken: string) =>
      ask<{ released: number }>("audio-sidecar/close-analysis-lease", leaseToken),
    // A token that is left out still travels as `undefined`, so the channel gets two arguments in
    // either case.
    registerSampleAsset: (registration: SampleAssetRegistration, analysisLeaseToken?: string) =>
      ask<SidecarReply<"register_sample_asset">>(
        "audio-sidecar/register-sample-asset",
        registration,
        analysisLeaseToken,
      ),
    // `object` lets through whatever isn't a primitive, so the compiler doesn't check the
    // payload's fields here.
    registerProjectSampleAsset: (payload: object) =>
      ask<SidecarReply<"register_sample_asset">>("audio-sidecar/register-project-sample-asset", payload),
    resolveProjectAssetPath: (payload: object) =>
      ask<{ absolutePath: string }>("audio-sidecar/resolve-project-asset-path", payload),
    materializeInstrumentSampleCache: (payload: object) =>
      ask<{ absolutePath: string; materialized: boolean }>(
        "audio-sidecar/materialize-instrument-sample-cache",
        payload,
      ),
    unregisterSampleAsset: (assetId: string) =>
      ask<SidecarReply<"unregister_sample_asset">>("audio-sidecar/unregister-sample-asset", assetId),
    renderOffline: (payload: object) => ask<SidecarReply<"render_offline">>("audio-sidecar/render-offline", payload),
    // The caller chooses the id, so it can name the analysis to `cancelAnalyzeOffline` while this
    // promise is still pending.
    analyzeOffline: (requestId: string, payload: object) =>
      ask<SidecarReply<"analyze_offline">>("audio-sidecar/analyze-offline", requestId, payload),
    cancelAnalyzeOffline: (requestId: string) => ask("audio-sidecar/cancel-analyze-offline", requestId),
    readAnalysisCache: (key: unknown) => ask("audio-sidecar/read-analysis-cache", key),
    writeAnalysisCache: (payload: object) => ask("audio-sidecar/write-analysis-cache", payload),
    installPlaybackPlan: (plan: PlaybackPlan, envelope: PlaybackPlanEnvelope) =>
      ask<SidecarReply<"install_playback_plan">>("audio-sidecar/install-playback-plan", plan, envelope),
    replacePlaybackPlan: (plan: PlaybackPlan, envelope: PlaybackPlanEnvelope) =>
      ask<SidecarReply<"replace_playback_plan">>("audio-sidecar/replace-playback-plan", plan, envelope),
    clearPlaybackPlan: (envelope: PlaybackPlanEnvelope) =>
      ask<SidecarReply<"clear_playback_plan">>("audio-sidecar/clear-playback-plan", envelope),
    onEvent: audioSidecarEvents(road),
  };
}
