/*
 * Plays the part of an audio host by keeping a record of diagnostics and answering requests from
 * it. A request passes the checks for closure and length, is looked up in the table of replies,
 * and leaves as a success or an error message; after some successes an event follows. Batches and
 * plans need a configure first, and each has its own guard against stale input: a rising sequence
 * number for batches, a fence for plans. Commands make no sound; they change the reported figures
 * at most.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  type AudioEngineCommandBatch,
  buildEffectLayoutTable,
  type CommandBatchResult,
  clampToneFrequency,
  clampToneGain,
  PlanFenceTracker,
  playbackPlanEnvelopeOf,
  SIDECAR_MAX_NDJSON_LINE_BYTES,
  SIDECAR_PROTOCOL_VERSION,
  type SidecarDiagnostics,
  type SidecarReply,
  type SidecarVersionPayload,
  staleBatchSequenceMessage,
  tryValidatePlaybackPlan,
  validateAudioEngineCommandBatch,
  validateAudioEngineConfig,
  validateSidecarAnalyzeOfflineRequest,
  validateSidecarRenderOfflineRequest,
} from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import type { PageRequest, PageRequestType, SidecarTransport } from "../sidecarTransport.ts";
import { TransportListeners } from "../transportListeners.ts";
import { constantRender } from "./constantRender.ts";
import { fixedAnalysis } from "./fixedAnalysis.ts";

/** A request that is longer than the line to a real host may be. */
export class NdjsonLineTooLargeError extends Error {
  override readonly name = "NdjsonLineTooLargeError";
  /**
   * Counted in UTF-8 bytes of the JSON text, not in characters.
   */
  readonly byteLength: number;

  constructor(byteLength: number) {
    super(`NDJSON line exceeds ${SIDECAR_MAX_NDJSON_LINE_BYTES} bytes (${byteLength})`);
    this.byteLength = byteLength;
  }
}

/** A refusal, as the host answers it. */
class Refusal extends Error {
  readonly code: string;
  readonly recoverable: boolean;

  /**
   * A refusal without options is an invalid request that the client may recover from; giving just
   * one option keeps the default of the other.
   */
  constructor(message: string, { code = "invalid_request", recoverable = true } = {}) {
    super(message);
    this.code = code;
    this.recoverable = recoverable;
  }
}

/**
 * Demands a reply for each request type, so a new type doesn't compile until the host can answer
 * it.
 */
type Replies = { [Type in PageRequestType]: (request: PageRequest<Type>) => SidecarReply<Type> };

const INPUT_NAME = "Mock Input";
const OUTPUT_RATES = [44100, 48000, 88200, 96000];

/**
 * An audio host inside the page, without sound and without a clock. It keeps the state that a real host shows, refuses
 * what that one refuses, and answers at once.
 */
export class MockSidecarTransport extends TransportListeners implements SidecarTransport {
  #isClosed = false;
  /**
   * The highest number among the batches that ran to the end. Since it starts at 0, the first
   * batch needs a number above 0.
   */
  #lastBatchSequence = 0;
  #acceptedCommandTotal = 0;
  #droppedCommandTotal = 0;
  /**
   * Shared by installing, replacing and clearing, so that each of them can make an older one of
   * the others obsolete.
   */
  readonly #fence = new PlanFenceTracker();
  /**
   * The state apart from the batch counters, which are added when a snapshot is taken. Updates go
   * through #change, which puts a new object in place of this one.
   */
  #diagnostics: SidecarDiagnostics = {
    engineReady: true,
    configured: false,
    deviceOpen: false,
    deviceName: "Mock Output",
    sampleRate: 48000,
    engineSampleRate: null,
    bufferFrames: 512,
    channels: 2,
    processCount: 0,
    peakOutput: 0,
    rmsOutput: 0,
    calibrationActive: false,
    playing: false,
    underrunCount: 0,
    lastError: null,
    negotiation: {
      requestedVersion: AUDIO_ENGINE_ABI_VERSION,
      acceptedVersion: AUDIO_ENGINE_ABI_VERSION,
      minimumSupportedVersion: AUDIO_ENGINE_ABI_VERSION,
      maximumSupportedVersion: AUDIO_ENGINE_ABI_VERSION,
      backendMode: "native",
      error: null,
    },
    effectLayout: buildEffectLayoutTable(),
  };

  /**
   * Rejects when the transport is closed or the request is too long. A refusal by the host doesn't
   * reject; it arrives as a message with the id of the request.
   */
  async send(request: PageRequest): Promise<void> {
    if (this.#isClosed) throw new Error("Mock sidecar is closed");
    // Letters outside ASCII take more than one byte, so the length of the string would come out
    // too small.
    const byteLength = new TextEncoder().encode(JSON.stringify(request)).length;
    if (byteLength > SIDECAR_MAX_NDJSON_LINE_BYTES) throw new NdjsonLineTooLargeError(byteLength);
    // A real answer never comes within the call, either.
    await Promise.resolve();
    // Runs without a further wait, so the answer and its event are delivered before the caller's
    // await returns.
    this.#answer(request);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.emit("close", 0);
  }

  /**
   * Just the reply runs inside the try. Delivery stays outside, so that an error thrown while a
   * success is delivered doesn't lead to a second, contrary answer under the same id.
   */
  #answer(request: PageRequest): void {
    const { id, type } = request;
    let payload: unknown;
    try {
      // The table is complete by its type, but a caller can get round the types, so the lookup may
      // still find nothing.
      const reply = this.#replies[type] as ((request: PageRequest) => unknown) | undefined;
      if (!reply) throw new Refusal(`Unknown command ${type}`, { code: "unknown_command" });
      payload = reply(request);
    } catch (error) {
      // The validators throw errors that aren't refusals; these take the default code and count as
      // recoverable.
      const { code, message, recoverable } = error instanceof Refusal ? error : new Refusal((error as Error).message);
      this.deliver({ id, ok: false, type: "error", error: { code, message, recoverable } });
      return;
    }
    this.deliver({ id, ok: true, type, payload });
    // Comes after the answer, so a client has its reply before it hears of the resulting state.
    this.#followUp(request, payload);
  }

  /** What a host tells of its own accord after the answer. */
  #followUp(request: PageRequest, reply: unknown): void {
    switch (request.type) {
      case "request_diagnostics":
      case "start_calibration":
      case "stop_calibration":
      case "configure":
      case "command_batch":
        this.deliver({ type: "event", event: "diagnostics", payload: this.#snapshot() });
        break;
      case "install_playback_plan":
      case "replace_playback_plan":
      case "clear_playback_plan": {
        const { outcome, revisionId } = reply as SidecarReply<typeof request.type>;
        // A superseded plan changes nothing, so it must not be announced as applied.
        if (outcome !== "prepared") break;
        // With no clock to wait for, a plan counts as applied at once. After a clear the revision
        // is null.
        const payload = { ...playbackPlanEnvelopeOf(request), revisionId, continuity: null };
        this.deliver({ type: "event", event: "playback_plan_applied", payload });
        break;
      }
      case "shutdown":
        // Closing here rather than in the reply lets the answer to the shutdown go out first.
        void this.close();
    }
  }

  /**
   * Returns a new object each time, so that snapshots already delivered keep their figures when
   * the state moves on.
   */
  #snapshot(): SidecarDiagnostics {
    return {
      ...this.#diagnostics,
      lastCommandBatchSequence: this.#lastBatchSequence,
      acceptedCommandTotal: this.#acceptedCommandTotal,
      droppedCommandTotal: this.#droppedCommandTotal,
    };
  }

  /**
   * A member that is present but undefined would overwrite the old value, so callers leave out
   * what they don't want to change.
   */
  #change(change: Partial<SidecarDiagnostics>): void {
    this.#diagnostics = { ...this.#diagnostics, ...change };
  }

  /**
   * Each reply returns the payload or throws. They are arrow functions because #answer calls them
   * detached from the object, where a method would lose its this.
   */
  readonly #replies: Replies = {
    version: () => VERSION,
    diagnostics: () => this.#snapshot(),
    request_diagnostics: () => this.#snapshot(),

    // A rate or buffer size that isn't a finite number leaves the current one in force, and a
    // blank device id keeps the current name. With the initial values, 512 frames at 48000 give a
    // latency of about 10.67 ms.
    open_device: ({ sampleRate: rate, deviceId, bufferFrames: frames }) => {
      const current = this.#diagnostics;
      const sampleRate = isFiniteNumber(rate) ? rate : current.sampleRate;
      const bufferFrames = isFiniteNumber(frames) ? frames : current.bufferFrames;
      const deviceName = deviceId?.trim() || current.deviceName!;
      const opened = {
        sampleRate,
        requestedSampleRate: isFiniteNumber(rate) ? rate : null,
        bufferFrames,
        channels: current.channels,
        deviceName,
        deviceId: deviceName,
      };
      this.#change({
        ...opened,
        deviceOpen: true,
        estimatedOutputLatencyMs: (bufferFrames / sampleRate) * 1000,
      });
      return opened;
    },
    // The list holds one device, named after the one last opened.
    list_output_devices: () => {
      const { deviceName, sampleRate } = this.#diagnostics;
      const name = deviceName!;
      const device = { id: name, name, isDefault: true, supportedSampleRates: OUTPUT_RATES };
      return { devices: [{ ...device, currentSampleRate: sampleRate }] };
    },
    list_input_devices: () => {
      const device = { id: INPUT_NAME, name: INPUT_NAME, isDefault: true };
      return { devices: [{ ...device, supportedSampleRates: [], currentSampleRate: null }] };
    },
    // Opens the device as well, without an open_device before it. The limited tone values go into
    // the answer and aren't stored.
    start_calibration: ({ frequencyHz, gain }) => {
      this.#change({ deviceOpen: true, calibrationActive: true, playing: true });
      return { frequencyHz: clampToneFrequency(frequencyHz), gain: clampToneGain(gain) };
    },
    stop_calibration: () => {
      this.#change({ calibrationActive: false, playing: false });
      return {};
    },
    configure: (request) => {
      // Throws on a bad config before anything changes, so an earlier configuration stays in
      // force.
      const config = validateAudioEngineConfig(request.config);
      this.#change({ configured: true, engineSampleRate: config.sampleRate });
      return { configured: true, config };
    },
    command_batch: ({ type, batch }) => {
      this.#assertConfigured(type);
      return this.#runBatch(batch);
    },

    register_sample_asset: ({ assetId, absolutePath, format, bufferId, channels, sampleRate, frameCount }) => {
      // Before a configure the asset is registered but still waits for its installation;
      // afterwards it counts as decoded at once.
      const decoded = this.#diagnostics.configured === true;
      this.#change({ sampleBufferCount: (this.#diagnostics.sampleBufferCount ?? 0) + 1 });
      return {
        registered: true,
        assetId,
        absolutePath,
        format,
        bufferId,
        decoded,
        pendingInstall: !decoded,
        ...(channels !== undefined && { channels }),
        ...(sampleRate !== undefined && { sampleRate }),
        ...(frameCount !== undefined && { frameCount }),
      };
    },
    unregister_sample_asset: ({ assetId }) => ({ unregistered: true, assetId }),

    // Rendering and analysis bring their own config in the request, so neither needs a configure
    // first.
    render_offline: (request) => constantRender(validateSidecarRenderOfflineRequest(request)),
    analyze_offline: (request) => fixedAnalysis(validateSidecarAnalyzeOfflineRequest(request)),
    cancel_analyze_offline: ({ requestId }) => ({ canceled: true, requestId }),

    install_playback_plan: (request) => this.#takePlan(request),
    replace_playback_plan: (request) => this.#takePlan(request),
    clear_playback_plan: (request) => this.#takePlan(request),

    shutdown: () => {
      this.#change({ calibrationActive: false, playing: false, deviceOpen: false });
      return {};
    },
  };

  #assertConfigured(type: PageRequestType): void {
    if (!this.#diagnostics.configured) throw new Refusal(`${type} requires configure before playback commands`);
  }

  /**
   * The order matters: the batch is validated, its number compared, its commands run, and only
   * then are the number and totals stored. A batch that throws on the way can therefore be sent
   * again under the same number.
   */
  #runBatch(given: AudioEngineCommandBatch): CommandBatchResult {
    try {
      const { sequence, commands } = validateAudioEngineCommandBatch(given);
      // After batch 2, another 2 or a 1 is refused, while any higher number passes, even with a
      // gap.
      if (sequence <= this.#lastBatchSequence) {
        throw new Refusal(staleBatchSequenceMessage(sequence, this.#lastBatchSequence));
      }
      const outcomes = commands.map((command) => this.#execute(command));
      // An ignored command raises the accepted count alone, so executed and dropped may add up to
      // less than accepted.
      const count = (outcome: Outcome) => outcomes.filter((each) => each === outcome).length;
      const droppedCommands = count("dropped");
      this.#lastBatchSequence = sequence;
      this.#acceptedCommandTotal += commands.length;
      this.#droppedCommandTotal += droppedCommands;
      return { sequence, acceptedCommands: commands.length, executedCommands: count("executed"), droppedCommands };
    } catch (error) {
      const { message } = error as Error;
      // Version mismatches are recognised by this word in the message. Rewording the error in
      // #execute without it would turn them into recoverable invalid requests.
      if (!message.includes("ABI")) throw error;
      throw new Refusal(message, { code: "unsupported_version", recoverable: false });
    }
  }

  #execute(command: AudioEngineCommand): Outcome {
    switch (command.type) {
      case "reset":
        // Only an explicit false skips the reset; leaving the member out still clears the figures.
        if (command.resetDiagnostics === false) return "ignored";
        this.#change(SILENCE);
        return "executed";
      case "reset_diagnostics":
        this.#change(SILENCE);
        return "executed";
      case "set_calibration":
        this.#change({ calibrationActive: command.enabled, playing: command.enabled });
        return "executed";
      case "negotiate_version":
        if (command.version === AUDIO_ENGINE_ABI_VERSION) return "executed";
        // A plain error is enough here, because #runBatch gives it the code for an unsupported
        // version.
        throw new Error(`negotiate_version ${command.version} does not match engine ABI ${AUDIO_ENGINE_ABI_VERSION}`);
      // These are accepted but have no effect. A configure inside a batch doesn't configure the
      // host; the request of that name does.
      case "configure":
      case "set_diagnostics_focus":
      case "preview_start":
      case "preview_stop":
      case "set_preview_gain":
        return "dropped";
      case "set_synthetic_source":
        if (command.enabled) this.#change({ rmsOutput: 0.05, peakOutput: 0.1 });
        return "executed";
      case "set_effect":
      case "set_output_effect":
        // The effect may be missing or null, which counts as executed and changes no figures.
        if (command.effect?.enabled) this.#change({ rmsOutput: 0.08, effectiveEffectCount: 1 });
        return "executed";
      case "set_transport": {
        const { playing, positionSeconds: seconds, positionBeats: beats } = command;
        // Time doesn't pass here, so a playing transport is reported a fixed step ahead: from 4
        // beats and 2 seconds it shows 4.5 and 2.25. When stopped, it shows exactly the given
        // position, and a position that isn't given stays as it was.
        this.#change({
          playing,
          ...(seconds !== undefined && { transportSeconds: seconds + (playing ? 0.25 : 0) }),
          ...(beats !== undefined && { transportBeats: beats + (playing ? 0.5 : 0) }),
        });
        return "executed";
      }
      default:
        return "executed";
    }
  }

  /**
   * The shape is checked before the fence, so that a malformed plan doesn't use up its generation
   * and a correct one can follow with it.
   */
  #takePlan(
    request: PageRequest<"install_playback_plan" | "replace_playback_plan" | "clear_playback_plan">,
  ): SidecarReply<"install_playback_plan"> {
    this.#assertConfigured(request.type);
    const plan = request.type === "clear_playback_plan" ? null : request.plan;
    if (plan !== null && !tryValidatePlaybackPlan(plan)) throw new Refusal("playback plan is malformed");
    const envelope = playbackPlanEnvelopeOf(request);
    const { rendererEpoch, audioGeneration } = envelope;
    const outcome = this.#fence.admit(envelope);
    if (outcome === "superseded") {
      // Tells the sender which generation it lost against.
      const acceptedAudioGeneration = this.#fence.accepted;
      return { outcome, rendererEpoch, audioGeneration, acceptedAudioGeneration, revisionId: null };
    }
    return { outcome, rendererEpoch, audioGeneration, revisionId: plan?.revisionId ?? null };
  }
}

/** "ignored" is counted as neither of the others. */
type Outcome = "executed" | "dropped" | "ignored";

/**
 * Clears the measured figures only: playing, calibration and the batch totals survive a reset.
 */
const SILENCE = { processCount: 0, underrunCount: 0, peakOutput: 0, rmsOutput: 0 };

const VERSION: SidecarVersionPayload = {
  hostVersion: "0.1.0",
  engineAbiVersion: AUDIO_ENGINE_ABI_VERSION,
  protocolVersion: SIDECAR_PROTOCOL_VERSION,
  minimumProtocolVersion: SIDECAR_PROTOCOL_VERSION,
  maximumProtocolVersion: SIDECAR_PROTOCOL_VERSION,
  backendMode: "native",
  platform: "darwin",
  arch: "arm64",
  effectLayout: buildEffectLayoutTable(),
};
