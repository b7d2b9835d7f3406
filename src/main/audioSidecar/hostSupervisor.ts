/*
 * Starts an audio host process on demand, passes requests to it and tells listeners of its events,
 * its stderr and its lifecycle. Callers and the watchdog's restarts both go through
 * `ensureStarted`, where overlapping calls share one start. A start connects, checks the version,
 * replays the earlier setup if it is a restart, and only then counts as done. An unexpected exit
 * clears the host first, then advances the lifecycle and hands over to the watchdog. Shutting down
 * is final: the flag it sets is not taken back, and later starts and requests fail.
 */
import {
  AudioSidecarError,
  assertEngineAbiSupported,
  assertProtocolVersionSupported,
  type SidecarDiagnostics,
  type SidecarEventLine,
  type SidecarReply,
  type SidecarRequestType,
  type SidecarVersionPayload,
} from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { assertAudioHostBinaryUsable } from "./audioHostProgram.ts";
import {
  type AudioHostRestartPolicy,
  AudioHostWatchdog,
  DEFAULT_AUDIO_HOST_RESTART_POLICY,
} from "./audioHostWatchdog.ts";
import {
  type AudioHostLifecycleRecord,
  type AudioHostLifecycleStep,
  createAudioHostLifecycleState,
  recordAudioHostExited,
  recordAudioHostRestartFailed,
  recordAudioHostSpawned,
} from "./hostLifecycle.ts";
import { type HostExit, HostProcess } from "./hostProcess.ts";
import { type SidecarRequestOptions, shutdownError } from "./hostRequests.ts";
import { resolveAudioHostRoots, type SidecarTransportMode } from "./launchEndpoint.ts";
import { LOG_TAG } from "./logTag.ts";
import { sendPlaybackPlan } from "./requestFiles.ts";

export interface HostSupervisorOptions {
  /** Asked at every start, so that another program can be named meanwhile. */
  resolveBinaryPath: () => string;
  userDataPath: string;
  transportMode: SidecarTransportMode;
  onHostLifecycleEvent?: (record: AudioHostLifecycleRecord) => void;
  onStderrChunk?: (chunk: string) => void;
  /**
   * Fields given here replace the defaults one by one. A field that is present but undefined
   * replaces its default too.
   */
  restartPolicy?: Partial<AudioHostRestartPolicy>;
}

/** Sees to it that there is an audio host when somebody asks for something, and that none is left in the end. */
export class HostSupervisor {
  readonly watchdog: AudioHostWatchdog;
  readonly #options: HostSupervisorOptions;
  #host: HostProcess | null = null;
  /** One that is being ended, so that its exit surprises nobody. */
  #dismissedHost: HostProcess | null = null;
  /**
   * Set while a start is under way, so that a second caller waits for it instead of spawning
   * another process.
   */
  #startInProgress: Promise<SidecarVersionPayload> | null = null;
  #isShuttingDown = false;
  #lifecycle = createAudioHostLifecycleState();
  #lastDiagnostics: SidecarDiagnostics | null = null;
  /**
   * Set only once a start has gone through, replay included, and cleared together with the host.
   * `ensureStarted` relies on this to tell a usable host from one that is still starting.
   */
  #lastVersion: SidecarVersionPayload | null = null;
  #lastUnexpectedExitError: AudioSidecarError | null = null;
  /**
   * Until a broadcaster is set, events are dropped.
   */
  #broadcast: (event: SidecarEventLine) => void = () => {};

  constructor(options: HostSupervisorOptions) {
    this.#options = options;
    // The watchdog gets functions rather than values, because the lifecycle state and the host are
    // replaced over time and it must see the current ones.
    this.watchdog = new AudioHostWatchdog({
      policy: { ...DEFAULT_AUDIO_HOST_RESTART_POLICY, ...options.restartPolicy },
      generation: () => this.#lifecycle.generation,
      isHostAlive: () => this.isProcessAlive,
      restart: () => this.ensureStarted(),
      broadcast: (event) => this.#tell(event),
      onGivenUp: (attempts) => this.#advance(recordAudioHostRestartFailed(this.#lifecycle, attempts)),
    });
  }

  get resolvedBinaryPath(): string {
    return this.#options.resolveBinaryPath();
  }

  get processId(): number | undefined {
    return this.#host?.processId;
  }

  get isProcessAlive(): boolean {
    return this.#host?.isAlive ?? false;
  }

  get isShuttingDown(): boolean {
    return this.#isShuttingDown;
  }

  /** The last that any host reported. */
  get latestDiagnostics(): SidecarDiagnostics | null {
    return this.#lastDiagnostics;
  }

  get latestVersion(): SidecarVersionPayload | null {
    return this.#lastVersion;
  }

  get lastUnexpectedExitError(): AudioSidecarError | null {
    return this.#lastUnexpectedExitError;
  }

  setEventBroadcaster(broadcast: (event: SidecarEventLine) => void): void {
    this.#broadcast = broadcast;
  }

  async ensureStarted(): Promise<SidecarVersionPayload> {
    if (this.#isShuttingDown) throw shutdownError();
    if (this.#lastVersion && this.isProcessAlive) return this.#lastVersion;
    // Cleared after a failure as well, so that the next call tries anew rather than getting the
    // old rejection again.
    this.#startInProgress ??= this.#start().finally(() => {
      this.#startInProgress = null;
    });
    return this.#startInProgress;
  }

  async request<Type extends SidecarRequestType>(
    type: Type,
    payload?: object,
    options?: SidecarRequestOptions,
  ): Promise<SidecarReply<Type>> {
    // If the host ends between these two steps, the request fails with `sidecar_exited`; no second
    // start is tried.
    await this.ensureStarted();
    return this.requestRunning(type, payload, options);
  }

  /** Fails where `request` would start a host. */
  async requestRunning<Type extends SidecarRequestType>(
    type: Type,
    payload?: object,
    options?: SidecarRequestOptions,
  ): Promise<SidecarReply<Type>> {
    if (this.#isShuttingDown) throw shutdownError();
    if (this.#host) return this.#host.request(type, payload, options);
    throw new AudioSidecarError("sidecar_exited", "ravo-audio-host is not running");
  }

  /** Whether an answer with this id may still come. */
  isAwaited(id: string): boolean {
    return this.#host?.isAwaited(id) ?? false;
  }

  async shutdown(): Promise<void> {
    // A second call returns at once, even while the first is still waiting for the host to end.
    if (this.#isShuttingDown) return;
    // Set before anything is awaited, so that a start in progress meets the flag at its next check
    // and no new one begins.
    this.#isShuttingDown = true;
    this.watchdog.dispose();
    await this.#host?.shutDown();
    // One that had just begun finds that it isn't wanted any more.
    await this.#startInProgress?.catch(() => {});
    this.#forgetHost();
  }

  async #start(): Promise<SidecarVersionPayload> {
    // A process that can't be spoken to any more may still be there.
    await this.#host?.kill();
    // Shutdown may have begun while the old process was being killed, and would then find no new
    // host to end.
    if (this.#isShuttingDown) throw shutdownError();
    this.#lastUnexpectedExitError = null;
    const binaryPath = this.resolvedBinaryPath;
    assertAudioHostBinaryUsable(binaryPath);
    const host: HostProcess = new HostProcess({
      binaryPath,
      transportMode: this.#options.transportMode,
      roots: resolveAudioHostRoots(this.#options.userDataPath),
      onEvent: (event) => this.#takeEvent(event),
      onStderrChunk: (chunk) => this.#passOn(() => this.#options.onStderrChunk?.(chunk)),
      // The callback reads `host` itself, so it must not run before the constructor has returned.
      onExit: (exit) => this.#takeExit(host, exit),
    });
    // Stored before connecting, so that an exit or a shutdown during the start finds this process.
    this.#host = host;
    try {
      await host.connect();
      const version = await host.request("version");
      assertSupported(version);
      // Read before the next line replaces the lifecycle state with that of a spawned host.
      const isRestart = this.#lifecycle.restartPending;
      this.#advance(recordAudioHostSpawned(this.#lifecycle));
      const replayed = isRestart ? await this.#replay(host) : null;
      // An exit during the replay has cleared the field through `#takeExit`. Without this check a
      // dead host would be recorded as started.
      if (this.#host !== host) {
        throw new AudioSidecarError("sidecar_exited", "ravo-audio-host exited during restart replay", { binaryPath });
      }
      if (this.#isShuttingDown) throw shutdownError();

      this.#lastVersion = version;
      this.watchdog.hostStarted();
      // Comes after the version is stored, so a listener that reacts with a request gets this host
      // at once.
      if (replayed) this.watchdog.announceRestarted(replayed);
      const { hostVersion, engineAbiVersion } = version;
      console.info(
        LOG_TAG,
        `started transport=${this.#options.transportMode} hostVersion=${hostVersion} ` +
          `engineAbi=${engineAbiVersion} path=${binaryPath}`,
      );
      return version;
    } catch (error) {
      // Also reached when shutdown interrupts the start: the new process is killed before the
      // caller hears of the error.
      await this.#dismiss(host);
      throw error;
    }
  }

  #replay(host: HostProcess) {
    return this.watchdog.replay({
      // These go straight to the host. Going through `request` would wait for the very start that
      // is waiting for the replay.
      openDevice: (options) => host.request("open_device", options),
      configure: (config) => host.request("configure", { config }),
      installPlaybackPlan: (installed) =>
        sendPlaybackPlan(
          (type, payload, options) => host.request(type, payload, options),
          this.#options.userDataPath,
          "install_playback_plan",
          installed,
        ),
    });
  }

  async #dismiss(host: HostProcess) {
    this.#dismissedHost = host;
    await host.kill();
    this.#dismissedHost = null;
    if (this.#host === host) this.#forgetHost();
  }

  #takeExit(host: HostProcess, { error, exitCode, signal }: HostExit) {
    // The late exit of a host that was replaced or forgotten must not clear its successor.
    if (host !== this.#host) return;
    this.#lastUnexpectedExitError = error;
    this.#forgetHost();
    if (this.#isShuttingDown || host === this.#dismissedHost) return;
    console.error(LOG_TAG, error.message);
    // An exit in the middle of a start counts here too, unless that start has already failed and
    // is dismissing the host. The state advances first, so that the watchdog reads the new
    // generation.
    this.#advance(recordAudioHostExited(this.#lifecycle, exitCode, signal));
    this.watchdog.hostExitedUnexpectedly();
  }

  #forgetHost() {
    this.#host = null;
    this.#lastVersion = null;
  }

  #takeEvent(event: SidecarEventLine) {
    if (event.event === "diagnostics" && isRecord(event.payload)) {
      this.#lastDiagnostics = event.payload as unknown as SidecarDiagnostics;
    }
    this.#tell(event);
  }

  #tell(event: SidecarEventLine) {
    this.#passOn(() => this.#broadcast(event));
  }

  #advance({ state, records }: AudioHostLifecycleStep) {
    // Replaced before anyone is told, so that a listener that asks for a host already meets the
    // new state.
    this.#lifecycle = state;
    for (const record of records) this.#passOn(() => this.#options.onHostLifecycleEvent?.(record));
  }

  /** Whoever is told of the host must not disturb it. */
  #passOn(tell: () => void) {
    try {
      tell();
    } catch (error) {
      console.debug(LOG_TAG, "a listener failed:", error);
    }
  }
}

function assertSupported(version: SidecarVersionPayload): void {
  // Catches a reply of the wrong shape before the two checks below read its fields. Whatever is
  // thrown here makes `#start` kill the host.
  if (!isRecord(version)) {
    throw new AudioSidecarError("protocol_error", "ravo-audio-host says nothing about its version");
  }
  assertEngineAbiSupported(version);
  assertProtocolVersionSupported(version);
}
