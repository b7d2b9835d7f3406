import type { BridgeParts } from "../bridgeParts.ts";
import { isEngineRestartPending } from "../health/engineRestarts.ts";

type Parts = Pick<BridgeParts, "bootstrap" | "client" | "effects" | "options" | "playbackStop" | "state">;

/** So long an engine that has just been seen to run is taken to run. */
const PROCESSING_VERIFIED_TTL_MS = 2500;
const DEFAULT_SAMPLE_RATE = 48_000;

/** Whether the engine can play, and what it takes to get it there. */
export class EngineReadiness {
  readonly #parts: Parts;
  #verifiedAt = Number.NEGATIVE_INFINITY;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** The rate at which plans are to be played. */
  get sampleRate(): number {
    const { options, state } = this.#parts;
    return state.configuredSampleRate ?? options.sampleRate ?? DEFAULT_SAMPLE_RATE;
  }

  isReady(): boolean {
    const { state, client } = this.#parts;
    return !state.isDisposed && client.isStarted();
  }

  /** By the engine's last diagnostics, without asking it. */
  isLivePlaybackEngineReady(): boolean {
    if (!this.isReady()) return false;
    const { client, options, state } = this.#parts;
    const diagnostics = client.getLatestDiagnostics();
    const expected = state.configuredSampleRate ?? (state.mustConfigure ? null : options.sampleRate);
    if (!expected) return false;
    if (!diagnostics) return state.configuredSampleRate !== null;
    const { engineReady, deviceOpen, configured, sampleRate } = diagnostics;
    return engineReady && deviceOpen && configured !== false && sampleRate === expected;
  }

  async initialize(): Promise<boolean> {
    return this.isLivePlaybackEngineReady() || this.#parts.bootstrap.initialize();
  }

  async waitForProcessorRunning(timeoutMs?: number): Promise<boolean> {
    const isRunning = await this.#parts.bootstrap.ensureDeviceReady(timeoutMs);
    if (isRunning) this.markProcessingVerified();
    return isRunning;
  }

  markProcessingVerified(): void {
    this.#verifiedAt = performance.now();
  }

  isProcessorRecentlyVerified(): boolean {
    return performance.now() - this.#verifiedAt < PROCESSING_VERIFIED_TTL_MS;
  }

  /** Gets the engine ready for a note that is played by hand. A stop has to end first: it would silence the note. */
  async ensureProcessorRunningForMonitor(timeoutMs?: number, isForced = false): Promise<boolean> {
    const { playbackStop } = this.#parts;
    const isStopping = playbackStop.hasPendingStop();
    const mustWait = isStopping || !this.isLivePlaybackEngineReady();
    if (mustWait && (isStopping || isForced || (await playbackStop.hasPlaybackResidue()))) {
      if (!(await playbackStop.awaitPlaybackStopCleanupForMonitor())) return false;
    }
    if (!isForced && !isStopping && this.isProcessorRecentlyVerified()) return true;
    return this.waitForProcessorRunning(timeoutMs);
  }

  /** The engine may not be what it was told to be: the next start sets it up anew. */
  reportCommandBatchFailure(label: string, message: string | undefined): void {
    const { client, effects, options, state } = this.#parts;
    const wasSetUp = state.configuredSampleRate !== null;
    state.configuredSampleRate = null;
    state.mustConfigure = true;
    client.clearCachedDiagnostics();
    effects.clear();
    // A new host is on its way, or nobody needs this one any more. And one that still starts refuses everything: it gets all
    // of it as soon as it is set up.
    if (isEngineRestartPending() || state.isDisposed || !wasSetUp) return;
    const reason = message ? `: ${message}` : "";
    options.onFatalError?.(new Error(`Native audio sidecar command batch failed (${label})${reason}`));
  }
}
