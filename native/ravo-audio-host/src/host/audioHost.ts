/*
 * Joins the engine, the sound card, the file jobs and the recording into one host that answers
 * requests by name. A request goes through serve to the handler of its type, while news from the
 * engine travels the other way, as events. Both describe the engine with the same function, so an
 * event and a reply have the same form. The handlers share the plans, the samples and a small
 * state object; stop winds everything up in a fixed order.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineConfig,
  buildEffectLayoutTable,
  SIDECAR_DEFAULT_SAMPLE_RATE,
  SIDECAR_PROTOCOL_VERSION,
  type SidecarDiagnostics,
  type SidecarEvent,
} from "@corvane/agent/audioEngine";
import { PreviewFiles } from "../files/previewFiles.ts";
import type { AllowedFolders } from "./allowedFolders.ts";
import { InputCapture } from "./capture/inputCapture.ts";
import { OutputDevice } from "./device/outputDevice.ts";
import type { SoundCards } from "./device/soundCards.ts";
import { diagnosticsRecord } from "./diagnosticsRecord.ts";
import { HostError } from "./hostError.ts";
import { FileThreads } from "./jobs/fileThreads.ts";
import { OfflineThreads } from "./jobs/offlineThreads.ts";
import { OutputFiles } from "./jobs/outputFiles.ts";
import type { Serve } from "./lines/connection.ts";
import { startEngine } from "./live/engineLink.ts";
import type { LiveDiagnostics } from "./live/liveEngine.ts";
import { LivePlans } from "./live/livePlans.ts";
import { dropouts } from "./live/soundRing.ts";
import { Cancellable } from "./requests/cancellable.ts";
import { captureRequests } from "./requests/captureRequests.ts";
import { deviceRequests } from "./requests/deviceRequests.ts";
import { engineRequests } from "./requests/engineRequests.ts";
import { fileRequests } from "./requests/fileRequests.ts";
import type { Handlers } from "./requests/handlers.ts";
import { offlineRequests } from "./requests/offlineRequests.ts";
import { planRequests } from "./requests/planRequests.ts";
import { sampleRequests } from "./requests/sampleRequests.ts";
import { Samples } from "./samples.ts";

const HOST_VERSION = "0.1.0";

/** The configuration that the studio asks for first, so that its request changes nothing. */
const FIRST_CONFIG: AudioEngineConfig = {
  version: AUDIO_ENGINE_ABI_VERSION,
  sampleRate: SIDECAR_DEFAULT_SAMPLE_RATE,
  blockSize: 128,
  maxTracks: 256,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
  maxSynthVoices: 128,
};

interface AudioHostOptions {
  cards: SoundCards;
  folders: AllowedFolders;
  isMuted: boolean;
  onEvent: (event: SidecarEvent) => void;
  /** Called when the engine has failed: this program is then of no more use. */
  onFailure: (reason: string) => void;
  onShutdown: () => void;
}

interface AudioHost {
  serve: Serve;
  /**
   * Resolves once the running take is kept, the card closed, the threads ended and the output
   * files settled.
   */
  stop(): Promise<void>;
}

/** Puts the parts together that serve the studio's requests. */
export function startAudioHost(options: AudioHostOptions): AudioHost {
  const { cards, folders, isMuted, onEvent, onFailure, onShutdown } = options;
  // Follows the engine's latest news. The offline requests get it as a function, so they see the
  // present value and not the one at the start.
  let isPlaying = false;
  // News may arrive only after this function has gone on to create the plans: onNews uses them,
  // and reading them earlier would throw.
  const engine = startEngine(FIRST_CONFIG, {
    onNews(live) {
      isPlaying = live.playing;
      plans.watch(live);
      onEvent({ type: "event", event: "diagnostics", payload: describe(live) });
    },
    onEnd: onFailure,
  });
  const plans = new LivePlans(engine, FIRST_CONFIG, {
    onApplied: (payload) => onEvent({ type: "event", event: "playback_plan_applied", payload }),
    onFailure,
  });
  // The device gets this function instead of the plans, so a card with another rate can have the
  // engine follow it.
  const matchEngine = (sampleRate: number) => plans.matchRate(sampleRate);
  const device = new OutputDevice({ cards, engine, isMuted, matchEngine });
  const files = new FileThreads();
  const offline = new OfflineThreads();
  const outputs = new OutputFiles();
  const previews = new PreviewFiles((path) => files.ask("loadPreview", path));
  const samples = new Samples(engine, files, folders.samples);
  // Takes grow in the last of the output folders; with an empty list there is none to pass on.
  const capture = new InputCapture(device, engine, folders.outputs.at(-1));
  const cancellable = new Cancellable();
  const state = {
    isConfigured: false,
    lastBatchSequence: 0,
    // A getter, because the rate changes whenever another card is opened; a copy made here would
    // go stale.
    get deviceSampleRate() {
      return device.sampleRate;
    },
  };

  // An error of the recording goes before one of the card. When a card is lost during a take, the
  // studio thus hears that the take is cut, and of the lost device once that error is cleared.
  function describe(live: LiveDiagnostics): SidecarDiagnostics {
    return diagnosticsRecord(live, {
      device,
      configured: state.isConfigured,
      lastCommandBatchSequence: state.lastBatchSequence,
      underrunCount: dropouts(engine.ring),
      inputDroppedFrames: capture.droppedFrames,
      lastError: capture.lastError ?? device.lastError,
      mailboxSupersedes: plans.supersededCount,
    });
  }
  // Asks the engine anew instead of repeating its last news.
  const readDiagnostics = async () => describe(await engine.ask("describe", undefined));

  const handlers: Handlers = {
    version: () => ({
      hostVersion: HOST_VERSION,
      engineAbiVersion: AUDIO_ENGINE_ABI_VERSION,
      protocolVersion: SIDECAR_PROTOCOL_VERSION,
      minimumProtocolVersion: SIDECAR_PROTOCOL_VERSION,
      maximumProtocolVersion: SIDECAR_PROTOCOL_VERSION,
      backendMode: "native",
      platform: process.platform,
      arch: process.arch,
      effectLayout: buildEffectLayoutTable(device.sampleRate),
    }),
    diagnostics: readDiagnostics,
    // The same diagnostics go out twice, as reply and as event. The event is put off so that the
    // handler can return its reply first.
    request_diagnostics: async () => {
      const payload = await readDiagnostics();
      setImmediate(() => onEvent({ type: "event", event: "diagnostics", payload }));
      return payload;
    },
    // Put off for the same reason: the request is answered before the program begins to end.
    shutdown: () => {
      setImmediate(onShutdown);
      return {};
    },
    ...deviceRequests(device, engine),
    ...engineRequests(engine, plans, previews, state),
    ...planRequests(plans, folders.plans, () => state.isConfigured),
    ...sampleRequests(samples),
    ...offlineRequests(samples, folders, offline, outputs, cancellable, () => isPlaying),
    ...fileRequests(files, previews, folders, outputs, cancellable),
    ...captureRequests(capture, folders),
  };

  // Only the table's own names are commands, so "toString", which every plain object inherits, is
  // unknown too.
  return {
    serve(type, members, id) {
      if (!Object.hasOwn(handlers, type)) throw new HostError("unknown_command", `Unknown command ${type}`);
      return handlers[type as keyof Handlers](members, id);
    },
    // The take is kept first, while its card is still open. Output files are settled last, since
    // stopping the offline threads interrupts renders whose partial files have yet to be cleared
    // away.
    async stop() {
      await capture.keep();
      await device.close();
      await Promise.all([engine, plans, files, offline].map((part) => part.stop()));
      await outputs.settle();
    },
  };
}
