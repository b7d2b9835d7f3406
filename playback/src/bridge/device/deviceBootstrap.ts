/*
 * Compares the host's diagnostics with the output that is wanted and takes just the steps that are
 * missing: open the device, configure the engine, poll until it reports ready. Opening comes
 * before configuring, because the rate to configure is the one the opened device reports. The
 * configured rate and the flag that forces a new configuration lie in the shared bridge state, so
 * other parts can ask for a fresh setup by changing them. A step that is refused or throws ends in
 * the answer false.
 */
import {
  assertEffectLayoutTables,
  checkHostEffectLayout,
  type OpenDeviceOptions,
  SIDECAR_ENGINE_MAX_TRACKS,
  type SidecarDiagnostics,
} from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import { hasLostOutputDevice } from "../../host/health/engineHealth.ts";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<BridgeParts, "client" | "commandBatch" | "options" | "state">;

/** How the user wants the sound card. Undefined members don't matter; a rate of null means that none was asked for. */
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
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  initialize(): Promise<boolean> {
    return this.ensureDeviceReady();
  }

  /** Never fails: whoever asks has words of their own for a host that can't play. */
  async ensureDeviceReady(timeoutMs = READY_TIMEOUT_MS): Promise<boolean> {
    try {
      return await this.#makeReady(timeoutMs);
    } catch {
      // Effect tables that don't agree also end here, so such a host counts as one that can't
      // play.
      return false;
    }
  }

  async #makeReady(timeoutMs: number): Promise<boolean> {
    const { client, commandBatch, state } = this.#parts;
    await client.ensureStarted();
    const lastSeen = client.getLatestDiagnostics();
    const request = await this.#resolveRequestedOutputIo();
    const fresh = await client.requestDiagnostics();
    let diagnostics: Diagnostics = fresh.ok ? fresh.payload : lastSeen;
    const isAsRequested = diagnosticsMatchRequestedIo(diagnostics, request);

    const known = state.configuredSampleRate;
    // Without a rate of its own, the page adopts an engine that is already configured. If that
    // engine reports 44100 and its device 48000, the check below fails, and the engine is
    // configured anew at 48000.
    const expected = known ?? (diagnostics?.configured ? engineRateOf(diagnostics, fresh.ok) : null);
    if (expected !== null && isAsRequested && !state.mustConfigure && isReadyAt(diagnostics, expected)) {
      if (known === null) this.#setConfiguredSampleRate(expected);
      this.#verifySidecarEffectLayout(expected);
      commandBatch.syncNextBatchSequenceFromDiagnostics(diagnostics);
      return true;
    }

    if (!diagnostics?.deviceOpen || !isAsRequested) {
      const opened = await client.openDevice(openOptions(request));
      if (!opened.ok) return false;
      // From here on the rate is what the device got, which may differ from what was asked for.
      diagnostics = opened.payload;
    }
    const { sampleRate, configured } = diagnostics;
    if (!isFiniteNumber(sampleRate) || sampleRate <= 0) return false;
    if (!configured || state.mustConfigure || state.configuredSampleRate !== sampleRate) {
      const config = buildAudioEngineConfig(sampleRate, { maxTracks: SIDECAR_ENGINE_MAX_TRACKS });
      if (!(await client.configure(config)).ok) return false;
      // Noted before the engine is ready: after a timeout, the next call can go on waiting without
      // configuring a second time.
      this.#setConfiguredSampleRate(sampleRate);
    }
    // The polling doesn't look at the rate, and after a timeout it answers whatever was last seen,
    // so both are checked here.
    if (!isReadyAt(await this.#waitForDiagnosticsReady(timeoutMs), sampleRate)) return false;
    this.#verifySidecarEffectLayout(sampleRate);
    return true;
  }

  #setConfiguredSampleRate(sampleRate: number): void {
    const { state } = this.#parts;
    state.configuredSampleRate = sampleRate;
    state.mustConfigure = false;
  }

  async #resolveRequestedOutputIo(): Promise<RequestedIo | null> {
    const { options } = this.#parts;
    const preferences = await options.resolveOutputIo?.();
    // The rate in the options wins over the user's preference: 44100 there and 48000 here gives
    // 44100.
    const sampleRate = options.sampleRate ?? preferences?.sampleRate ?? null;
    if (!preferences) return sampleRate === null ? null : { sampleRate };
    return { deviceId: preferences.deviceId, bufferFrames: preferences.bufferFrames, sampleRate };
  }

  /** Polls the host until its engine is ready. When that takes too long, answers the last diagnostics. */
  async #waitForDiagnosticsReady(timeoutMs: number): Promise<Diagnostics> {
    const { client } = this.#parts;
    const end = performance.now() + timeoutMs;
    // The limit is checked between polls and doesn't cut off a request under way. With a timeout
    // of 0 the host isn't asked at all.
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
    const { client } = this.#parts;
    // Layouts depend on the rate, so one for another rate is passed over. If neither source has a
    // fitting one, just the page's own tables are checked.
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
  // Compares the rates asked for, not the one in use. A device that was asked for 96000 and runs
  // at 48000 still matches; otherwise every call would open it again.
  return requestedSampleRate === undefined || requestedSampleRate === request.sampleRate;
}

/**
 * Members that are null are left out. A buffer size of 0 would still be sent, a rate of 0 would
 * not.
 */
const openOptions = (request: RequestedIo | null): OpenDeviceOptions => ({
  ...(request?.deviceId && { deviceId: request.deviceId }),
  ...(request?.bufferFrames !== undefined && { bufferFrames: request.bufferFrames }),
  ...(request?.sampleRate && { sampleRate: request.sampleRate }),
});
