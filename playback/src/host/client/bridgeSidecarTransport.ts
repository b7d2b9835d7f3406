/*
 * Carries the client's requests over the page's bridge, and gives the answers back as messages
 * with the request's id. A request is looked up in a table that unpacks it into the arguments of
 * one bridge method, once the host has been started where needed. Answers and the host's own
 * events leave through the same listeners, so whoever sends must match answers by id. A refusal is
 * delivered as a message, whereas a bridge that is missing or rejects makes the sending itself
 * fail.
 */
import type { AudioSidecarIpcResult } from "@corvane/agent";
import { playbackPlanEnvelopeOf } from "@corvane/agent";
import type { DesktopBridge } from "@corvane/bridge";
import { desktopBridge } from "@corvane/page/desktop";
import type { PageRequest, PageRequestType, SidecarTransport } from "../sidecarTransport.ts";
import { TransportListeners } from "../transportListeners.ts";
import { hasAudioHostBridge } from "./audioIo.ts";
import { packedPlan } from "./packedPlan.ts";

type AudioSidecarBridge = DesktopBridge["audioSidecar"];

/** Null in a page that the studio didn't open. */
export function createBridgeSidecarTransport(): SidecarTransport | null {
  return hasAudioHostBridge() ? new BridgeSidecarTransport() : null;
}

/** The audio host that the main process keeps: each request is one call of the page's bridge. */
class BridgeSidecarTransport extends TransportListeners implements SidecarTransport {
  #isClosed = false;
  /**
   * Subscribes as soon as the transport is built, before any request is sent. The function it gets
   * back is kept for closing.
   */
  readonly #unsubscribe = desktopBridge()?.audioSidecar?.onEvent?.((event) => this.deliver(event));

  /**
   * The answer is delivered before this promise resolves, so a listener must be in place before
   * the call.
   */
  async send(request: PageRequest): Promise<void> {
    if (this.#isClosed) throw new Error("The audio host's bridge transport is closed.");
    const { id, type } = request;
    if (type === "shutdown") {
      // The host lives as long as the main process wants.
      this.deliver({ id, ok: true, type, payload: {} });
      return;
    }
    // Looked up for each request, since the bridge may have gone since the transport was made.
    const host = desktopBridge()?.audioSidecar;
    if (!host) throw new Error("The audio host can be reached only from the desktop application.");
    // When the host can't be started, the call itself says so.
    if (type !== "version") await host.ensureStarted();
    const result = await callOf(type)(host, request);
    if (result.ok) {
      this.deliver({ id, ok: true, type, payload: result.data ?? {} });
      return;
    }
    const { code, message, recoverable } = result.error ?? {};
    // Takes over three fields and nothing else the host may have put into its error. An empty code
    // or message gets the default as well, while a given false for recoverable is kept.
    this.deliver({
      id,
      ok: false,
      type: "error",
      error: {
        code: code || "runtime_error",
        message: message || "The audio host didn't answer over the page's bridge.",
        recoverable: recoverable ?? false,
      },
    });
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    // Set before the rest, so that a second call neither unsubscribes nor emits again.
    this.#isClosed = true;
    this.#unsubscribe?.();
    this.emit("close", 0);
  }
}

type BridgeCall<Type extends PageRequestType> = (
  host: AudioSidecarBridge,
  request: PageRequest<Type>,
) => Promise<AudioSidecarIpcResult>;

function callOf(type: PageRequestType): BridgeCall<PageRequestType> {
  // Looks at own keys only, or a name such as "toString" would find an inherited function.
  if (!Object.hasOwn(CALLS, type)) throw new Error(`Unsupported audio host request "${type}".`);
  // The lookup loses the tie between a type and its request; the table's own type has already
  // checked each entry.
  return CALLS[type as keyof typeof CALLS] as BridgeCall<PageRequestType>;
}

/**
 * The compiler demands an entry for every request type but "shutdown", which is answered before
 * the lookup.
 */
const CALLS: { [Type in Exclude<PageRequestType, "shutdown">]: BridgeCall<Type> } = {
  version: (host) => host.getVersion(),
  diagnostics: (host) => host.getDiagnostics(),
  request_diagnostics: (host) => host.requestDiagnostics(),
  // Id and type belong to the message, so they are taken off and the rest is the argument.
  open_device: (host, { id: _, type: __, ...options }) => host.openDevice(options),
  list_output_devices: (host) => host.listOutputDevices(),
  list_input_devices: (host) => host.listInputDevices(),
  start_calibration: (host, { id: _, type: __, ...tone }) => host.startCalibration(tone),
  stop_calibration: (host) => host.stopCalibration(),
  configure: (host, { config }) => host.configure(config),
  command_batch: (host, { batch }) => host.commandBatch(batch),
  register_sample_asset: (host, { id: _, type: __, ...registration }) => host.registerSampleAsset(registration),
  unregister_sample_asset: (host, { assetId }) => host.unregisterSampleAsset(assetId),
  render_offline: (host, { id: _, type: __, ...render }) => host.renderOffline(render),
  // The message's id doubles as the name of the analysis at the host. A cancellation has an id of
  // its own, and names the analysis by requestId.
  analyze_offline: (host, { id, type: _, ...analysis }) => host.analyzeOffline(id, analysis),
  cancel_analyze_offline: (host, { requestId }) => host.cancelAnalyzeOffline(requestId),
  install_playback_plan: (host, request) =>
    host.installPlaybackPlan(packedPlan(request.plan), playbackPlanEnvelopeOf(request)),
  replace_playback_plan: (host, request) =>
    host.replacePlaybackPlan(packedPlan(request.plan), playbackPlanEnvelopeOf(request)),
  clear_playback_plan: (host, request) => host.clearPlaybackPlan(playbackPlanEnvelopeOf(request)),
};
