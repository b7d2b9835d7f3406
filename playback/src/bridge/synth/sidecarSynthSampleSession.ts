import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge, getWorkingAppView } from "@corvane/page/project/core";
import { assetPlayability } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { sleep } from "@corvane/page/time";
import { errorMessage, isSyntheticPresetId, type SynthPatch, type SynthSampleReference } from "@corvane/sound-catalog";
import type { NotesByTrack } from "../../host/index.ts";
import { type OscillatorBufferIds, type PlaybackProjectSnapshot, resolveTrackSynthPatch } from "../../plans/index.ts";
import {
  isProjectAssetRegistration,
  type ProjectAssetRegistration,
  type RegisterSampleAsset,
  registerProjectSampleAssetWithHost,
  type SampleRegistration,
  type SampleRegistrationResult,
  SynthSampleBufferRegistry,
  type SynthSampleContext,
} from "../../sampler/index.ts";
import { collectProjectAudioAssets } from "../../sampler/projectAudio/projectAudioAssets.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { oscillatorBufferIds } from "./sampleOscillators.ts";

type Parts = Pick<BridgeParts, "client" | "options" | "readiness" | "state">;

/** "loading" when the samples may still come. */
type SynthSamplesUnavailable = (
  trackId: string,
  missingSampleIds: readonly string[],
  reason: "loading" | "unavailable",
) => void;

const STALE: SampleRegistrationResult = {
  ok: false,
  decoded: false,
  error: { message: "stale sidecar sample session" },
};
const BUFFER_TIMEOUT_MS = 8000;
const MONITOR_BUFFER_TIMEOUT_MS = 30_000;
const POLL_MS = 50;

/**
 * The samples that the host holds for the bridge. A new session begins whenever the engine's tracks are built anew: what
 * was under way for an older one is undone.
 */
export class SidecarSynthSampleSession {
  readonly synthSampleBuffers = new SynthSampleBufferRegistry();
  readonly #parts: Parts;
  #generation = 0;
  /** The ids of the assets that the host holds for the bridge. */
  readonly #registered = new Set<string>();
  /** The recordings among them that only clips play, by the same ids. */
  readonly #recordings = new Map<string, string>();
  #releasedRecordings = 0;
  #release = Promise.resolve();
  /** Those that the current session has asked the host for, whatever it has answered so far. */
  #requested = new Set<string>();
  readonly #monitorPreloads = new Map<string, number>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get generation(): number {
    return this.#generation;
  }

  get registeredAssetCount(): number {
    return this.#registered.size;
  }

  beginNewSession(): number {
    this.#generation += 1;
    this.#requested = new Set();
    this.#monitorPreloads.clear();
    this.synthSampleBuffers.clear();
    return this.#generation;
  }

  /** What has no generation belongs to every session. */
  isSessionCurrent(generation: number | undefined): boolean {
    return generation === undefined || (!this.#parts.state.isDisposed && generation === this.#generation);
  }

  // Registrations.

  /** Answers a function that registers samples for this session, and for the project that is open now. */
  createRegisterSampleAssetHandler(): RegisterSampleAsset {
    const generation = this.#generation;
    const projectId = sessionStore.getState().projectId ?? "";
    return async (registration) => {
      if (!this.isSessionCurrent(generation)) return STALE;
      const { assetId } = registration;
      this.#requested.add(assetId);
      const ask = () =>
        isProjectAssetRegistration(registration)
          ? registerProjectAsset(projectId, registration)
          : this.#registerFile(registration);
      const result = await this.#askWithRoom(ask);
      if (!result.ok) return result;
      if (this.isSessionCurrent(generation)) {
        this.#noteRegistered(registration);
        return result;
      }
      // A newer session may have asked for the same sample meanwhile, and needs it.
      if (!this.#requested.has(assetId)) await this.#unregister(assetId);
      return STALE;
    };
  }

  getRegistrationContext(): SynthSampleContext {
    return {
      projectId: sessionStore.getState().projectId,
      resolveSamplePath: this.#parts.options.resolveSamplePath,
      registerSampleAsset: this.createRegisterSampleAssetHandler(),
    };
  }

  async unregisterAssets(assetIds: readonly string[]): Promise<void> {
    await Promise.all(assetIds.filter((assetId) => this.#registered.has(assetId)).map((id) => this.#unregister(id)));
  }

  async unregisterSessionAssets(): Promise<void> {
    this.synthSampleBuffers.clear();
    await this.unregisterAssets([...this.#registered]);
  }

  /** Asks once more when deleted takes were all that filled the host. */
  async #askWithRoom(ask: () => Promise<SampleRegistrationResult>): Promise<SampleRegistrationResult> {
    const releasedBefore = this.#releasedRecordings;
    const result = await ask();
    if (result.error?.code !== "sample_buffer_capacity") return result;
    // Many samples may find no room at once: what was released for one of them is there for all.
    this.#release = this.#release.then(() => this.#releaseDeletedTakes());
    await this.#release;
    return this.#releasedRecordings > releasedBefore ? ask() : result;
  }

  /** The host still holds every take that was deleted. One that an undo brings back is registered anew. */
  async #releaseDeletedTakes(): Promise<void> {
    const { readProjectState = getWorkingAppView } = this.#parts.options;
    const played = new Set(collectProjectAudioAssets(readProjectState()).map(({ assetId }) => assetId));
    const deleted = [...this.#recordings].filter(([, recordingId]) => !played.has(recordingId));
    await this.unregisterAssets(deleted.map(([assetId]) => assetId));
    this.#releasedRecordings += deleted.length;
  }

  #noteRegistered(registration: SampleRegistration): void {
    const { assetId, usage } = registration;
    // An oscillator that has played it relies on it.
    if (usage !== "clip") this.#recordings.delete(assetId);
    else if (isProjectAssetRegistration(registration) && !this.#registered.has(assetId)) {
      this.#recordings.set(assetId, registration.projectAssetId);
    }
    this.#registered.add(assetId);
  }

  async #registerFile(
    registration: Exclude<SampleRegistration, ProjectAssetRegistration>,
  ): Promise<SampleRegistrationResult> {
    const answer = await this.#parts.client.registerSampleAsset(registration);
    if (!answer.ok) return { ok: false, decoded: false, error: answer.error };
    const { decoded, pendingInstall } = answer.payload;
    return { ok: true, decoded, ...(pendingInstall !== undefined && { pendingInstall }) };
  }

  async #unregister(assetId: string): Promise<void> {
    this.#registered.delete(assetId);
    this.#recordings.delete(assetId);
    this.#requested.delete(assetId);
    try {
      const answer = await this.#parts.client.unregisterSampleAsset(assetId);
      if (!answer.ok) throw new Error(answer.error.message);
    } catch (error) {
      pageLogger.debug("[SidecarSynthSampleSession] Sample could not be unregistered", { assetId, error });
    }
  }

  // What synthesizers play.

  /** Lets the host load the patch's samples. Ends with the keys of those that it can't get. */
  ensureBuffersForPatch(patch: SynthPatch): Promise<readonly string[]> {
    return this.synthSampleBuffers.preloadPatchSamples(patch, this.getRegistrationContext());
  }

  async resolvePlanSampleBufferIds(
    { trackIds, tracksById }: Pick<PlaybackProjectSnapshot, "trackIds" | "tracksById">,
    onUnavailable: SynthSamplesUnavailable,
  ): Promise<ReadonlyMap<string, OscillatorBufferIds>> {
    const byTrack = new Map<string, OscillatorBufferIds>();
    const bufferIdOf = this.synthSampleBuffers.getBufferIdForReference.bind(this.synthSampleBuffers);
    for (const trackId of trackIds) {
      const track = tracksById[trackId];
      if (!track || track.isAudioTrack || !isSyntheticPresetId(track.presetId)) continue;
      const patch = resolveTrackSynthPatch(track.presetId, track.instrumentSource);
      const references = this.synthSampleBuffers.collectSampleReferencesFromPatch(patch);
      if (references.length === 0) continue;
      const missing = await this.ensureBuffersForPatch(patch);
      if (missing.length > 0) {
        const unloaded = references.filter((reference) => bufferIdOf(reference) === undefined);
        const areLost = await Promise.all(unloaded.map((reference) => this.#isLost(reference)));
        onUnavailable(trackId, missing, areLost.every(Boolean) ? "unavailable" : "loading");
      }
      byTrack.set(trackId, oscillatorBufferIds(patch, bufferIdOf));
    }
    return byTrack;
  }

  async #isLost(reference: SynthSampleReference): Promise<boolean> {
    if (reference.kind !== "projectAsset") return reference.kind !== "curated";
    const projectId = sessionStore.getState().projectId;
    const store = getLocalProjectBridge();
    if (!projectId || !store) return false;
    // When the store doesn't answer, the sample isn't taken for lost.
    const read = store.getProjectAsset(projectId, reference.asset.assetId);
    return read.then((asset) => assetPlayability(asset) === "unavailable").catch(() => false);
  }

  canDispatchSynthNoteOn(missingSampleIds: readonly string[]): boolean {
    if (missingSampleIds.length === 0) return true;
    pageLogger.warn("[SidecarPlaybackBridge] Skipping synth note-on; sample buffers unavailable", { missingSampleIds });
    return false;
  }

  // What samplers play.

  /** Loads all sounds of a track that is played live, in the background. */
  startMonitorTrackPreload(
    player: Pick<MultiTrackPlayer, "preloadSidecarSamplerTrackBuffers">,
    trackId: string,
    notesByTrack: NotesByTrack,
    generation: number,
  ): void {
    if (this.#monitorPreloads.get(trackId) === generation) return;
    this.#monitorPreloads.set(trackId, generation);
    void this.#preloadMonitorTrack(player, trackId, notesByTrack, generation).finally(() => {
      if (this.#monitorPreloads.get(trackId) === generation) this.#monitorPreloads.delete(trackId);
    });
  }

  async #preloadMonitorTrack(
    player: Pick<MultiTrackPlayer, "preloadSidecarSamplerTrackBuffers">,
    trackId: string,
    notesByTrack: NotesByTrack,
    generation: number,
  ): Promise<void> {
    try {
      const only = [trackId];
      const options = { fullPreloadTrackIds: only, trackIdsFilter: only };
      const expected = await player.preloadSidecarSamplerTrackBuffers(notesByTrack, options);
      if (this.isSessionCurrent(generation)) await this.waitForSampleBuffers(expected, MONITOR_BUFFER_TIMEOUT_MS);
    } catch (error) {
      if (!this.isSessionCurrent(generation)) return;
      this.#parts.readiness.reportCommandBatchFailure("monitor-sample-preload", errorMessage(error));
    }
  }

  /** Ends with false when the host doesn't hold that many in time, or when the session is over. */
  async waitForSampleBuffers(expectedMinimum: number, timeoutMs = BUFFER_TIMEOUT_MS): Promise<boolean> {
    if (expectedMinimum <= 0) return true;
    const generation = this.#generation;
    const end = performance.now() + timeoutMs;
    let observedCount = 0;
    do {
      observedCount = await this.#countHostBuffers();
      if (observedCount >= expectedMinimum) return true;
      await sleep(POLL_MS);
      if (!this.isSessionCurrent(generation)) return false;
    } while (performance.now() < end);
    pageLogger.error("[SidecarSynthSampleSession] Sample buffer readiness timed out", {
      expectedMinimum,
      observedCount,
      timeoutMs,
      acknowledgedAssetCount: this.#registered.size,
    });
    return false;
  }

  async #countHostBuffers(): Promise<number> {
    const { client } = this.#parts;
    const answer = await client.requestDiagnostics().catch(() => null);
    const diagnostics = answer?.ok ? answer.payload : client.getLatestDiagnostics();
    return diagnostics?.sampleBufferCount ?? 0;
  }
}

/** By way of the main process, which finds the project's file. */
async function registerProjectAsset(
  projectId: string,
  { assetId, projectAssetId, contentHash, byteLength, bufferId, usage }: ProjectAssetRegistration,
): Promise<SampleRegistrationResult> {
  const asset = { assetId: projectAssetId, contentHash, byteLength };
  const isUsualId = assetId === `project-audio-${projectAssetId}`;
  const result = await registerProjectSampleAssetWithHost(projectId, { asset, bufferId }, usage, {
    ...(!isUsualId && { nativeAssetId: assetId }),
  });
  if (result.ok) return { ok: true, decoded: true };
  const { code, message } = result.error ?? {};
  return {
    ok: false,
    decoded: false,
    error: { ...(code && { code }), message: message || "Project sample registration failed" },
  };
}
