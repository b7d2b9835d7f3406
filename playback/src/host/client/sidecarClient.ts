/*
 * Turns calls for the audio host into requests over a transport and hands back the answers,
 * keeping the state that the page needs between them. Most operations first make sure of a version
 * check, which holds until shutdown once passed, and then go out through rpc under a fresh id.
 * Commands are noted as sent before the host has answered, and forgotten again when the answer
 * doesn't confirm them. Events of the host come in apart from this, through one listener that
 * updates the applied plans, the diagnostics and the record of what was sent.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  type AudioEngineCommandBatch,
  type AudioEngineConfig,
  type CalibrationTone,
  type CommandBatchResult,
  type EffectDescriptor,
  type OpenDeviceOptions,
  type PlanTransportFence,
  type PlaybackPlan,
  type PlaybackPlanAppliedPayload,
  type PlaybackPlanEnvelope,
  playbackPlanEnvelopeOf,
  resolveEffectInstanceAutomationLanes,
  type SampleAssetRegistration,
  type SidecarAnalyzeOfflineRequest,
  type SidecarDiagnostics,
  type SidecarRenderOfflineRequest,
  type SidecarReply,
  type SidecarVersionPayload,
  sidecarProtocolMismatchMessage,
  type TrackMixParams,
  validateSampleAssetRegistration,
  validateSidecarAnalyzeOfflineRequest,
  validateSidecarRenderOfflineRequest,
} from "@corvane/agent";
import { isSidecarDiagnosticsEvent } from "../diagnostics/diagnosticsCheck.ts";
import { MockSidecarTransport } from "../inPageHost/mockSidecarTransport.ts";
import type {
  PageRequest,
  PageRequestMembers,
  PageRequestType,
  SidecarRpcResult,
  SidecarTransport,
} from "../sidecarTransport.ts";
import { AppliedPlans } from "./appliedPlans.ts";
import { isHostRestartedEvent, isPlanAppliedEvent } from "./hostEvents.ts";
import { type RpcOptions, rpc } from "./rpc.ts";
import { SentStateCache } from "./sentStateCache.ts";

const PLAN_APPLIED_TIMEOUT_MS = 2000;

interface SidecarClientOptions {
  /** A host inside the page when absent, which makes no sound. */
  transport?: SidecarTransport;
  onDiagnostics?: (diagnostics: SidecarDiagnostics) => void;
  /**
   * Called after the client has forgotten what the old host knew, so state that is sent from here
   * isn't left out as known.
   */
  onHostRestarted?: () => void;
}

interface CommandBatchSendOptions {
  /** Leaves out what the host knows already. */
  skipUnchangedState?: boolean;
}

/**
 * Resolves to a refusal as well as to a success, so callers have to look at ok before they read
 * the payload.
 */
type Answer<Type extends PageRequestType> = Promise<SidecarRpcResult<SidecarReply<Type>>>;

/**
 * The page's line to the audio host. A refusal of the host is an answer; an operation fails only when no host can be
 * asked, or for a request that can't be right.
 */
export class SidecarClient {
  readonly #transport: SidecarTransport;
  readonly #options: SidecarClientOptions;
  /**
   * Has to be told of each command and accepted plan, or commandBatch would leave out changes that
   * the host still needs.
   */
  readonly #sentState = new SentStateCache();
  readonly #appliedPlans = new AppliedPlans();
  #version: SidecarVersionPayload | null = null;
  #diagnostics: SidecarDiagnostics | null = null;
  /**
   * Set once the host's versions have been checked, and reset only by shutdown. A restarted host
   * isn't checked again.
   */
  #isStarted = false;

  constructor(options: SidecarClientOptions = {}) {
    this.#options = options;
    this.#transport = options.transport ?? new MockSidecarTransport();
    // The listener is a field that holds an arrow function, so it is set before this line runs,
    // and shutdown can take off the very same function.
    this.#transport.on("message", this.#hear);
  }

  isStarted(): boolean {
    return this.#isStarted;
  }

  getVersionPayload(): SidecarVersionPayload | null {
    return this.#version;
  }

  getLatestDiagnostics(): SidecarDiagnostics | null {
    return this.#diagnostics;
  }

  clearCachedDiagnostics(): void {
    this.#diagnostics = null;
  }

  getLatestPlanApplied(): PlaybackPlanAppliedPayload | null {
    return this.#appliedPlans.latest;
  }

  /** Null when neither this plan nor a later one has taken effect in time. */
  waitForPlanApplied(
    target: PlanTransportFence,
    timeoutMs: number = PLAN_APPLIED_TIMEOUT_MS,
  ): Promise<PlaybackPlanAppliedPayload | null> {
    return this.#appliedPlans.waitFor(target, timeoutMs);
  }

  /** Fails when there is no host, or one that this page can't speak with. */
  async ensureStarted(): Promise<void> {
    if (this.#isStarted) return;
    // Goes through #ask, since #request would call this method again.
    const result = await this.#ask("version", {});
    if (!result.ok) throw new Error(result.error.message);
    const { engineAbiVersion } = result.payload;
    if (engineAbiVersion !== AUDIO_ENGINE_ABI_VERSION) {
      throw new Error(`Unsupported engine ABI version ${engineAbiVersion}; expected ${AUDIO_ENGINE_ABI_VERSION}`);
    }
    const mismatch = sidecarProtocolMismatchMessage(result.payload);
    if (mismatch !== undefined) throw new Error(mismatch);
    // Both are set only after the two checks have passed, so a failed start leaves nothing behind
    // and the next call asks again.
    this.#version = result.payload;
    this.#isStarted = true;
  }

  async version(): Answer<"version"> {
    // Asks the host each time, without the checks of ensureStarted, and doesn't count as a start.
    const result = await this.#ask("version", {});
    if (result.ok) this.#version = result.payload;
    return result;
  }

  async openDevice({ sampleRate, deviceId, bufferFrames }: OpenDeviceOptions = {}): Answer<"diagnostics"> {
    // An id of blanks becomes empty and is left out of the request, as if none had been given.
    const id = deviceId?.trim();
    const opened = await this.#request("open_device", {
      ...(typeof sampleRate === "number" && { sampleRate }),
      ...(id && { deviceId: id }),
      ...(typeof bufferFrames === "number" && { bufferFrames }),
    });
    // The answer to opening is used only when it is a refusal. Otherwise a second request fetches
    // the diagnostics, which are kept as the latest, too.
    return opened.ok ? this.diagnostics() : opened;
  }

  listOutputDevices(): Answer<"list_output_devices"> {
    return this.#request("list_output_devices", {});
  }

  listInputDevices(): Answer<"list_input_devices"> {
    return this.#request("list_input_devices", {});
  }

  async diagnostics(): Answer<"diagnostics"> {
    return this.#keepDiagnostics(await this.#request("diagnostics", {}));
  }

  async requestDiagnostics(timeoutMs?: number): Answer<"request_diagnostics"> {
    // Unlike diagnostics(), this lets the caller set how long to wait. When the time is up, the
    // result is an error and the diagnostics kept before stay.
    return this.#keepDiagnostics(await this.#request("request_diagnostics", {}, { timeoutMs }));
  }

  async startCalibration({ frequencyHz, gain }: Partial<CalibrationTone> = {}): Answer<"diagnostics"> {
    // Opens the device without any options first. If that is refused, the tone isn't asked for.
    const opened = await this.openDevice();
    if (!opened.ok) return opened;
    const started = await this.#request("start_calibration", {
      ...(frequencyHz !== undefined && { frequencyHz }),
      ...(gain !== undefined && { gain }),
    });
    return started.ok ? this.diagnostics() : started;
  }

  async stopCalibration(): Answer<"diagnostics"> {
    const stopped = await this.#request("stop_calibration", {});
    return stopped.ok ? this.diagnostics() : stopped;
  }

  async configure(config: AudioEngineConfig): Answer<"configure"> {
    await this.ensureStarted();
    // Cleared before the request, so that nothing counts as sent even if the configuration fails.
    // This also drops what was noted of plans, which forgetSent would keep.
    this.#sentState.clear();
    return this.#ask("configure", { config });
  }

  /** The caller owns the sequence numbers. */
  async commandBatch(
    batch: AudioEngineCommandBatch,
    { skipUnchangedState = false }: CommandBatchSendOptions = {},
  ): Answer<"command_batch"> {
    await this.ensureStarted();
    // Notes the commands as sent while it filters them, even when none may be left out. It has to
    // see each batch, in the order of sending.
    const commands = this.#sentState.prepare(batch.commands, skipUnchangedState);
    // The host isn't asked at all here, so it doesn't see this sequence number.
    if (commands.length === 0) return { ok: true, payload: nothingExecuted(batch) };
    // One dropped command is enough to forget everything, as the count doesn't tell which one it
    // was: with 1 of 3 dropped, all three are due again. An answer without a count passes as
    // nothing dropped.
    return this.#forgetSentUnless(
      ({ droppedCommands }) => !(droppedCommands > 0),
      this.#ask("command_batch", { batch: { ...batch, commands } }),
    );
  }

  setMaster(gain: number, sequence: number, rampMs?: number): Answer<"command_batch"> {
    return this.#sendOne({ type: "set_master", gain, ...(rampMs !== undefined && { rampMs }) }, sequence);
  }

  setTrackParams(
    trackId: number,
    params: Partial<TrackMixParams> & { rampMs?: number },
    sequence: number,
  ): Answer<"command_batch"> {
    return this.#sendOne({ type: "set_track_params", trackId, ...params }, sequence);
  }

  setEffect(trackId: number, slot: number, effect: EffectDescriptor | null, sequence: number): Answer<"command_batch"> {
    return this.#sendOne({ type: "set_effect", trackId, slot, effect }, sequence);
  }

  setTransport(playing: boolean, positionSeconds: number, sequence: number): Answer<"command_batch"> {
    return this.#sendOne({ type: "set_transport", playing, positionSeconds }, sequence);
  }

  installPlaybackPlan(plan: PlaybackPlan, envelope: PlaybackPlanEnvelope): Answer<"install_playback_plan"> {
    return this.#sendPlan("install_playback_plan", plan, envelope);
  }

  replacePlaybackPlan(plan: PlaybackPlan, envelope: PlaybackPlanEnvelope): Answer<"replace_playback_plan"> {
    return this.#sendPlan("replace_playback_plan", plan, envelope);
  }

  async clearPlaybackPlan(envelope: PlaybackPlanEnvelope): Answer<"clear_playback_plan"> {
    const result = await this.#request("clear_playback_plan", playbackPlanEnvelopeOf(envelope));
    // Only a clearing that the host has prepared lifts the marks of automated state. After any
    // other answer, what the plan automates goes on being sent each time.
    if (result.ok && result.payload.outcome === "prepared") this.#sentState.clearPlaybackPlan();
    return result;
  }

  async registerSampleAsset(registration: SampleAssetRegistration): Answer<"register_sample_asset"> {
    // The check runs before #request, so a registration that can't be right doesn't even start the
    // client. As the method is async, the error arrives as a rejection and not as a throw.
    return this.#request("register_sample_asset", validateSampleAssetRegistration(registration));
  }

  unregisterSampleAsset(assetId: string): Answer<"unregister_sample_asset"> {
    return this.#request("unregister_sample_asset", { assetId });
  }

  async renderOffline(request: SidecarRenderOfflineRequest): Answer<"render_offline"> {
    const { playbackPlan } = request;
    // The plan's lanes are resolved before the request is checked, so the check sees the plan as
    // it is sent. Without a plan, the member stays as the caller gave it.
    return this.#request(
      "render_offline",
      validateSidecarRenderOfflineRequest({
        ...request,
        ...(playbackPlan && { playbackPlan: resolveEffectInstanceAutomationLanes(playbackPlan) }),
      }),
    );
  }

  async analyzeOffline(
    request: SidecarAnalyzeOfflineRequest,
    { timeoutMs, signal }: Pick<RpcOptions, "timeoutMs" | "signal"> = {},
  ): Answer<"analyze_offline"> {
    const playbackPlan = resolveEffectInstanceAutomationLanes(request.playbackPlan);
    const members = validateSidecarAnalyzeOfflineRequest({ ...request, playbackPlan });
    await this.ensureStarted();
    // Made here and not in #ask, because the cancel request has to name the same id.
    const id = newRequestId("analyze");
    return rpc<"analyze_offline">(
      this.#transport,
      { ...members, id, type: "analyze_offline" },
      {
        timeoutMs,
        signal,
        cancelRequest: { id: newRequestId(), type: "cancel_analyze_offline", requestId: id },
        abortError: {
          code: "AUDIO_ANALYSIS_CANCELED",
          message: "Offline audio analysis was canceled",
          recoverable: false,
        },
      },
    );
  }

  /** Ends the line for good: the transport is closed, too. */
  async shutdown(): Promise<void> {
    // A client that hasn't started has no host to shut down, but its transport is closed all the
    // same.
    if (this.#isStarted) await this.#ask("shutdown", {});
    // Taken off before closing, so that a message that comes during the closing can't fill in
    // again what is cleared below.
    this.#transport.off("message", this.#hear);
    await this.#transport.close();
    this.#sentState.clear();
    this.#isStarted = false;
    this.#version = null;
    this.#diagnostics = null;
    this.#appliedPlans.latest = null;
  }

  /**
   * Takes only the three events it knows and lets other messages pass. Answers to requests aren't
   * handled here.
   */
  readonly #hear = (message: unknown): void => {
    if (isPlanAppliedEvent(message)) {
      this.#appliedPlans.record(message.payload);
    } else if (isHostRestartedEvent(message)) {
      // A new host has none of the old state, so plans and automation marks are forgotten along
      // with the commands. The state must be gone before the callback, which may send anew at
      // once.
      this.#sentState.clear();
      this.#appliedPlans.latest = null;
      this.#options.onHostRestarted?.();
    } else if (isSidecarDiagnosticsEvent(message)) {
      this.#diagnostics = message.payload;
      this.#options.onDiagnostics?.(message.payload);
    }
  };

  #sendOne(command: AudioEngineCommand, sequence: number): Answer<"command_batch"> {
    // Passes no skip option, so a single command is always sent, even if the host has the value
    // already. It is still recorded, and a later batch can leave it out.
    return this.commandBatch({ version: AUDIO_ENGINE_ABI_VERSION, sequence, commands: [command] });
  }

  async #sendPlan<Type extends "install_playback_plan" | "replace_playback_plan">(
    type: Type,
    plan: PlaybackPlan,
    envelope: PlaybackPlanEnvelope,
  ): Answer<Type> {
    await this.ensureStarted();
    const members = { plan, ...playbackPlanEnvelopeOf(envelope) } as PageRequestMembers<Type>;
    // Any ok answer leaves the record of sent commands as it is. A refusal or a failed request
    // clears it, since it is then open what the host holds.
    const result = await this.#forgetSentUnless(() => true, this.#ask(type, members));
    // A plan changes the tracks' state in the host, so the record has to follow it, but only when
    // the plan was accepted. This comes after the step above, which may have emptied the record.
    if (result.ok && result.payload.outcome === "prepared") this.#sentState.recordPlaybackPlan(plan);
    return result;
  }

  /** What has been noted as sent may not have arrived: only an answer that is as it should be confirms it. */
  async #forgetSentUnless<Payload>(
    isWhole: (payload: Payload) => boolean,
    answer: Promise<SidecarRpcResult<Payload>>,
  ): Promise<SidecarRpcResult<Payload>> {
    // Stays false when the request rejects, so the finally block forgets in that case, too, and
    // the error still reaches the caller.
    let arrived = false;
    try {
      const result = await answer;
      arrived = result.ok && isWhole(result.payload);
      return result;
    } finally {
      // Forgets the commands but not the marks of the installed plan: a lost batch doesn't end the
      // plan's automation.
      if (!arrived) this.#sentState.forgetSent();
    }
  }

  #keepDiagnostics<Result extends SidecarRpcResult<SidecarDiagnostics>>(result: Result): Result {
    // A refusal leaves the last good diagnostics in place.
    if (result.ok) this.#diagnostics = result.payload;
    return result;
  }

  async #request<Type extends PageRequestType>(
    type: Type,
    members: PageRequestMembers<Type>,
    options?: RpcOptions,
  ): Answer<Type> {
    // The difference to #ask, which sends at once and serves the version check, the shutdown and
    // callers that have made sure of the start themselves.
    await this.ensureStarted();
    return this.#ask(type, members, options);
  }

  #ask<Type extends PageRequestType>(
    type: Type,
    members: PageRequestMembers<Type>,
    options?: RpcOptions,
  ): Answer<Type> {
    // The id and type come after the members, so no member can replace them. Each request gets a
    // new id.
    return rpc<Type>(this.#transport, { ...members, id: newRequestId(), type } as PageRequest<Type>, options);
  }
}

/** An analysis is cancelled by its id, in a main process that may serve another page, too. */
const newRequestId = (prefix = "req") => `${prefix}-${crypto.randomUUID()}`;

function nothingExecuted({ sequence }: AudioEngineCommandBatch): CommandBatchResult {
  return { sequence, acceptedCommands: 0, executedCommands: 0, droppedCommands: 0 };
}
