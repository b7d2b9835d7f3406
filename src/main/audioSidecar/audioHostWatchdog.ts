/*
 * Decides when a lost audio host is started again, and remembers what the new one must be given.
 * An unexpected exit schedules a restart and broadcasts it; a restart that fails without leaving a
 * live host schedules the next, until the attempts run out. Starting the process is left to the
 * `restart` callback, and the owner reports back through `hostStarted`. The last device, engine
 * configuration and playback plan are kept here, so that `replay` can send them to the new host in
 * that order. Attempt count, timer and the two flags together ensure that one restart at most is
 * waiting.
 */
import type {
  AudioEngineConfig,
  OpenDeviceOptions,
  PlaybackPlan,
  PlaybackPlanEnvelope,
  SidecarEvent,
  SidecarRestartedPayload,
} from "@corvane/agent";
import { LOG_TAG } from "./logTag.ts";

export interface AudioHostRestartPolicy {
  maxAttempts: number;
  baseDelayMs: number;
  maxDelayMs: number;
  /** A host that ran this long before it went makes up for all earlier failures. */
  stableUptimeMs: number;
}

export const DEFAULT_AUDIO_HOST_RESTART_POLICY: Readonly<AudioHostRestartPolicy> = {
  maxAttempts: 5,
  baseDelayMs: 250,
  maxDelayMs: 8000,
  stableUptimeMs: 30_000,
};

interface InstalledPlan {
  plan: PlaybackPlan;
  envelope: PlaybackPlanEnvelope;
}

interface AudioHostWatchdogOptions {
  policy: AudioHostRestartPolicy;
  generation: () => number;
  isHostAlive: () => boolean;
  restart: () => Promise<unknown>;
  broadcast: (event: SidecarEvent) => void;
  onGivenUp: (attempts: number) => void;
}

/** How a new host gets back what the old one had. */
interface ReplayRequests {
  openDevice(options: OpenDeviceOptions): Promise<unknown>;
  configure(config: AudioEngineConfig): Promise<unknown>;
  installPlaybackPlan(installed: InstalledPlan): Promise<unknown>;
}

/** Starts the audio host again when it has gone, each time a little later, and gives up after some attempts. */
export class AudioHostWatchdog {
  readonly #options: AudioHostWatchdogOptions;
  /**
   * Restarts tried since the count was last set back. It survives a successful start, so a host
   * that starts and soon dies again still uses up its attempts.
   */
  #attempt = 0;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Null while no start has been reported since the last exit, so a host that never came up can't
   * count as stable.
   */
  #spawnedAt: number | null = null;
  #disposed = false;
  #exhausted = false;
  #device: OpenDeviceOptions | null = null;
  #engineConfig: AudioEngineConfig | null = null;
  #playbackPlan: InstalledPlan | null = null;

  constructor(options: AudioHostWatchdogOptions) {
    this.#options = options;
  }

  rememberOpenDevice(options: OpenDeviceOptions): void {
    this.#device = options;
  }

  rememberEngineConfig(config: AudioEngineConfig): void {
    this.#engineConfig = config;
  }

  /** Null once the plan has been cleared. */
  rememberPlaybackPlan(installed: InstalledPlan | null): void {
    this.#playbackPlan = installed;
  }

  /**
   * Must be called for every start, whoever caused it: it begins the uptime measurement and drops
   * a waiting restart, which would otherwise go off although a host is running.
   */
  hostStarted(): void {
    // Somebody else's request has brought it back.
    if (this.#exhausted) this.#attempt = 0;
    this.#exhausted = false;
    this.#spawnedAt = performance.now();
    this.#forgetTimer();
  }

  hostExitedUnexpectedly(): void {
    const { stableUptimeMs } = this.#options.policy;
    if (this.#spawnedAt !== null && performance.now() - this.#spawnedAt >= stableUptimeMs) this.#attempt = 0;
    this.#spawnedAt = null;
    this.#scheduleRestart();
  }

  /** What can't be given back is left out: the host runs all the same, and the page hears what is missing. */
  async replay(requests: ReplayRequests): Promise<SidecarRestartedPayload["replayed"]> {
    // The functions are passed without their object, so implementations of `ReplayRequests` can't
    // rely on `this`.
    const device = await replayStep("open_device", this.#device, requests.openDevice);
    const configure = await replayStep("configure", this.#engineConfig, requests.configure);
    // The plan is sent only to a host that has taken its configuration; otherwise it is reported
    // as not replayed.
    const playbackPlan =
      configure && (await replayStep("playback plan", this.#playbackPlan, requests.installPlaybackPlan));
    return { device, configure, playbackPlan };
  }

  announceRestarted(replayed: SidecarRestartedPayload["replayed"]): void {
    if (this.#disposed) return;
    const payload = { generation: this.#options.generation(), replayed };
    this.#options.broadcast({ type: "event", event: "sidecar_restarted", payload });
  }

  dispose(): void {
    this.#disposed = true;
    this.#forgetTimer();
  }

  #scheduleRestart() {
    // A failed start can be reported both as an exit and as a rejected restart. The waiting timer
    // makes the second report a no-op, so it costs only one attempt.
    if (this.#disposed || this.#exhausted || this.#timer) return;
    const { policy, broadcast, generation, onGivenUp } = this.#options;
    const { maxAttempts } = policy;
    this.#attempt += 1;
    if (this.#attempt > maxAttempts) {
      // The count is already one past the limit: with `maxAttempts` 5, the sixth loss gets here
      // and 5 is reported.
      const attempt = this.#attempt - 1;
      this.#exhausted = true;
      console.error(LOG_TAG, `giving up after ${attempt} restart attempts`);
      onGivenUp(attempt);
      const payload = { generation: generation(), recoverable: false, attempt, maxAttempts, retryInMs: null };
      broadcast({ type: "event", event: "sidecar_exited", payload });
      return;
    }
    const retryInMs = audioHostRestartDelayMs(policy, this.#attempt);
    const payload = { generation: generation(), recoverable: true, attempt: this.#attempt, maxAttempts, retryInMs };
    broadcast({ type: "event", event: "sidecar_exited", payload });
    this.#timer = setTimeout(() => this.#restart(), retryInMs);
  }

  async #restart() {
    // Cleared first, as a timer that still seemed to be waiting would block the next restart.
    this.#timer = undefined;
    try {
      await this.#options.restart();
    } catch (error) {
      console.warn(LOG_TAG, "watchdog restart failed:", error);
      // If a host is alive in spite of the error, its own exit will start the next round.
      if (!this.#options.isHostAlive()) this.#scheduleRestart();
    }
  }

  #forgetTimer() {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/** Twice as long after every attempt. */
export function audioHostRestartDelayMs({ baseDelayMs, maxDelayMs }: AudioHostRestartPolicy, attempt: number): number {
  // With the default policy the waits are 250, 500, 1000, 2000 and 4000 ms. The cap of 8000 would
  // be reached only at a sixth attempt.
  return Math.min(maxDelayMs, baseDelayMs * 2 ** (Math.max(1, attempt) - 1));
}

/**
 * False means either that there was nothing to replay or that the host refused it; only the
 * refusal is logged. It doesn't throw, so the later steps still run.
 */
async function replayStep<Remembered>(
  step: string,
  remembered: Remembered | null,
  send: (remembered: Remembered) => Promise<unknown>,
): Promise<boolean> {
  if (remembered === null) return false;
  try {
    await send(remembered);
    return true;
  } catch (error) {
    console.warn(LOG_TAG, `restart replay ${step} failed:`, error);
    return false;
  }
}
