import type { SidecarClient } from "../../host/index.ts";
import type { BridgeState } from "../bridgeState.ts";
import type { PlaybackStopController } from "../stop/playbackStopController.ts";
import { DeviceBootstrap, type DeviceBootstrapOptions } from "./deviceBootstrap.ts";

interface EngineReadinessOptions
  extends Pick<DeviceBootstrapOptions, "commandBatch" | "getSampleRateOverride" | "resolveOutputIo"> {
  readonly client: SidecarClient;
  readonly state: BridgeState;
  readonly playbackStop: Pick<
    PlaybackStopController,
    "awaitPlaybackStopCleanupForMonitor" | "hasPendingStop" | "hasPlaybackResidue"
  >;
}

/** So long an engine that has just been seen to run is taken to run. */
const PROCESSING_VERIFIED_TTL_MS = 2500;
const DEFAULT_SAMPLE_RATE = 48_000;

/** Whether the engine can play, and what it takes to get it there. */
export class EngineReadiness {
  readonly #options: EngineReadinessOptions;
  readonly #bootstrap: DeviceBootstrap;
  #configuredSampleRate: number | null = null;
  #mustConfigure = false;
  #verifiedAt = Number.NEGATIVE_INFINITY;

  constructor(options: EngineReadinessOptions) {
    this.#options = options;
    this.#bootstrap = new DeviceBootstrap({
      ...options,
      getConfiguredSampleRate: () => this.#configuredSampleRate,
      setConfiguredSampleRate: (sampleRate) => {
        this.#configuredSampleRate = sampleRate;
        this.#mustConfigure = false;
      },
      mustConfigure: () => this.#mustConfigure,
    });
  }

  /** At which plans are to be played. */
  get sampleRate(): number {
    return this.#configuredSampleRate ?? this.#options.getSampleRateOverride?.() ?? DEFAULT_SAMPLE_RATE;
  }

  isReady(): boolean {
    const { state, client } = this.#options;
    return !state.isDisposed && client.isStarted();
  }

  /** As far as the engine has told: nobody is asked. */
  isLivePlaybackEngineReady(): boolean {
    if (!this.isReady()) return false;
    const diagnostics = this.#options.client.getLatestDiagnostics();
    const expected =
      this.#configuredSampleRate ?? (this.#mustConfigure ? null : this.#options.getSampleRateOverride?.());
    if (!expected) return false;
    if (!diagnostics) return this.#configuredSampleRate !== null;
    const { engineReady, deviceOpen, configured, sampleRate } = diagnostics;
    return engineReady && deviceOpen && configured !== false && sampleRate === expected;
  }

  async initialize(): Promise<boolean> {
    return this.isLivePlaybackEngineReady() || this.#bootstrap.initialize();
  }

  async waitForProcessorRunning(timeoutMs?: number): Promise<boolean> {
    const isRunning = await this.#bootstrap.ensureDeviceReady(timeoutMs);
    if (isRunning) this.markProcessingVerified();
    return isRunning;
  }

  markProcessingVerified(): void {
    this.#verifiedAt = performance.now();
  }

  isProcessorRecentlyVerified(): boolean {
    return performance.now() - this.#verifiedAt < PROCESSING_VERIFIED_TTL_MS;
  }

  /** For a note by hand, which the end of a stop would silence. */
  async ensureProcessorRunningForMonitor(timeoutMs?: number, isForced = false): Promise<boolean> {
    const { playbackStop } = this.#options;
    const isStopping = playbackStop.hasPendingStop();
    const mustWait = isStopping || !this.isLivePlaybackEngineReady();
    if (mustWait && (isStopping || isForced || (await playbackStop.hasPlaybackResidue()))) {
      if (!(await playbackStop.awaitPlaybackStopCleanupForMonitor())) return false;
    }
    if (!isForced && !isStopping && this.isProcessorRecentlyVerified()) return true;
    return this.waitForProcessorRunning(timeoutMs);
  }

  /** A command has failed: the engine may not be what it is taken for. */
  distrust(): void {
    this.#configuredSampleRate = null;
    this.#mustConfigure = true;
    this.#options.client.clearCachedDiagnostics();
  }
}
