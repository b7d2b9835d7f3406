import {
  assertEffectLayoutTables,
  checkHostEffectLayout,
  type OpenDeviceOptions,
  SIDECAR_ENGINE_MAX_TRACKS,
  type SidecarDiagnostics,
} from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import { isFiniteNumber } from "@corvane/sound-catalog";
import type { OutputIoPreferences } from "../../host/client/audioIo.ts";
import type { SidecarClient } from "../../host/client/sidecarClient.ts";
import type { CommandBatchQueue } from "../../host/commands/commandBatchQueue.ts";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import { hasLostOutputDevice } from "../../host/health/engineHealth.ts";

export interface DeviceBootstrapOptions {
  readonly client: Pick<
    SidecarClient,
    "ensureStarted" | "getLatestDiagnostics" | "requestDiagnostics" | "openDevice" | "configure" | "getVersionPayload"
  >;
  readonly commandBatch: Pick<CommandBatchQueue, "syncNextBatchSequenceFromDiagnostics">;
  /** In place of the one that the user prefers. */
  readonly getSampleRateOverride?: () => number | null | undefined;
  /** At which the bridge knows the engine to run. */
  readonly getConfiguredSampleRate: () => number | null;
  readonly setConfiguredSampleRate: (sampleRate: number) => void;
  /** After a batch has failed, the engine may not be what it says it is, until it has been configured anew. */
  readonly mustConfigure?: () => boolean;
  readonly resolveOutputIo?: () => Promise<OutputIoPreferences | null>;
}

/** Undefined members don't matter; a rate of null means that none was asked for. */
interface RequestedIo {
  readonly deviceId?: string | null;
  readonly bufferFrames?: number;
  readonly sampleRate: number | null;
}

type Diagnostics = SidecarDiagnostics | null;

const READY_TIMEOUT_MS = 8000;
const POLL_MS = 50;

/** Brings the host to where it can play: its device open as the user wants it, and its engine at the device's rate. */
export class DeviceBootstrap {
  readonly #options: DeviceBootstrapOptions;

  constructor(options: DeviceBootstrapOptions) {
    this.#options = options;
  }

  initialize(): Promise<boolean> {
    return this.ensureDeviceReady();
  }

  /** Never fails: whoever asks has words of their own for a host that can't play. */
  async ensureDeviceReady(timeoutMs = READY_TIMEOUT_MS): Promise<boolean> {
    try {
      return await this.#makeReady(timeoutMs);
    } catch {
      return false;
    }
  }

  async #makeReady(timeoutMs: number): Promise<boolean> {
    const { client, getConfiguredSampleRate, setConfiguredSampleRate, mustConfigure = () => false } = this.#options;
    await client.ensureStarted();
    const lastSeen = client.getLatestDiagnostics();
    const request = await this.#resolveRequestedOutputIo();
    const fresh = await client.requestDiagnostics();
    let diagnostics: Diagnostics = fresh.ok ? fresh.payload : lastSeen;
    const isAsRequested = diagnosticsMatchRequestedIo(diagnostics, request);

    const known = getConfiguredSampleRate();
    const expected = known ?? (diagnostics?.configured ? engineRateOf(diagnostics, fresh.ok) : null);
    if (expected !== null && isAsRequested && !mustConfigure() && isReadyAt(diagnostics, expected)) {
      if (known === null) setConfiguredSampleRate(expected);
      this.#verifySidecarEffectLayout(expected);
      this.#options.commandBatch.syncNextBatchSequenceFromDiagnostics(diagnostics);
      return true;
    }

    if (!diagnostics?.deviceOpen || !isAsRequested) {
      const opened = await client.openDevice(openOptions(request));
      if (!opened.ok) return false;
      diagnostics = opened.payload;
    }
    const { sampleRate, configured } = diagnostics;
    if (!isFiniteNumber(sampleRate) || sampleRate <= 0) return false;
    if (!configured || mustConfigure() || getConfiguredSampleRate() !== sampleRate) {
      const config = buildAudioEngineConfig(sampleRate, { maxTracks: SIDECAR_ENGINE_MAX_TRACKS });
      if (!(await client.configure(config)).ok) return false;
      setConfiguredSampleRate(sampleRate);
    }
    if (!isReadyAt(await this.#waitForDiagnosticsReady(timeoutMs), sampleRate)) return false;
    this.#verifySidecarEffectLayout(sampleRate);
    return true;
  }

  async #resolveRequestedOutputIo(): Promise<RequestedIo | null> {
    const preferences = await this.#options.resolveOutputIo?.();
    const sampleRate = this.#options.getSampleRateOverride?.() ?? preferences?.sampleRate ?? null;
    if (!preferences) return sampleRate === null ? null : { sampleRate };
    return { deviceId: preferences.deviceId, bufferFrames: preferences.bufferFrames, sampleRate };
  }

  /** What was seen last, when it takes too long. */
  async #waitForDiagnosticsReady(timeoutMs: number): Promise<Diagnostics> {
    const { client } = this.#options;
    const end = performance.now() + timeoutMs;
    while (performance.now() < end) {
      const answer = await client.requestDiagnostics();
      if (answer.ok && isReady(answer.payload)) return answer.payload;
      await sleep(POLL_MS);
    }
    return client.getLatestDiagnostics();
  }

  /** Fails when the host would lay out effects otherwise than the page. */
  #verifySidecarEffectLayout(sampleRate: number): void {
    assertEffectLayoutTables(sampleRate);
    const { client } = this.#options;
    const layout = [client.getLatestDiagnostics(), client.getVersionPayload()]
      .map((source) => source?.effectLayout)
      .find((each) => each?.sampleRate === sampleRate);
    if (layout) checkHostEffectLayout(layout, sampleRate);
  }
}

const isReady = ({ engineReady, deviceOpen, configured }: SidecarDiagnostics): boolean =>
  engineReady === true && deviceOpen === true && configured === true;

const isReadyAt = (diagnostics: Diagnostics, sampleRate: number): boolean =>
  diagnostics !== null && isReady(diagnostics) && diagnostics.sampleRate === sampleRate;

const engineRateOf = ({ engineSampleRate, sampleRate }: SidecarDiagnostics, isFresh: boolean): number =>
  (isFresh ? engineSampleRate : null) ?? sampleRate;

function diagnosticsMatchRequestedIo(diagnostics: Diagnostics, request: RequestedIo | null): boolean {
  if (!diagnostics) return true;
  // The host looks for a better sound card only when it is asked to open one.
  if (hasLostOutputDevice(diagnostics)) return false;
  if (!request) return true;
  const { bufferFrames, deviceId, deviceName, requestedSampleRate } = diagnostics;
  if (request.bufferFrames !== undefined && request.bufferFrames !== bufferFrames) return false;
  if (request.deviceId && request.deviceId !== (deviceId ?? deviceName)) return false;
  return requestedSampleRate === undefined || requestedSampleRate === request.sampleRate;
}

const openOptions = (request: RequestedIo | null): OpenDeviceOptions => ({
  ...(request?.deviceId && { deviceId: request.deviceId }),
  ...(request?.bufferFrames !== undefined && { bufferFrames: request.bufferFrames }),
  ...(request?.sampleRate && { sampleRate: request.sampleRate }),
});
