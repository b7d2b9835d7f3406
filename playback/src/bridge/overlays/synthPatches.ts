/*
 * Sends the synth tracks' patches to the engine through patchSync and decides when they may go. A
 * patch is made from the preset in the track's routing and the instrument source that the player
 * holds, both read when it is needed. If the preset differs from the installed plan's while the
 * song plays, the track is only noted, and its patch is sent later if the plan turns out not to
 * bring it. Callers that need the engine to be ready wait for the flush and then for the command
 * queue.
 */
import { pageLogger } from "@corvane/page/log";
import { type SynthPatch, unknownSynthOscillatorSampleIds } from "@corvane/sound-catalog";
import { type EngineTrackRouting, isSamePreset, resolveTrackSynthPatch, type SynthSource } from "../../plans/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<BridgeParts, "commandBatch" | "patchSync" | "sampleSession" | "state">;

/** The synthesizers' patches, as the player's tracks have them. */
export class SynthPatches {
  readonly #parts: Parts;
  /** Tracks whose preset has changed while the song plays, which goes on with the old one until its plan follows. */
  readonly #awaitingPlan = new Set<string>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  syncSynthPatch(trackId: string, tempoBpm?: number): void {
    const { state } = this.#parts;
    const routing = state.wiredTracks.routingOf(trackId);
    if (!routing?.isSynthetic) return;
    // With preset A in the plan and B on the track, a playing song keeps A for now; when stopped,
    // B is sent at once.
    if (state.isPlaying && this.#awaitsPlan(routing)) {
      this.#awaitingPlan.add(trackId);
      return;
    }
    // If the track stayed noted after a stop, its patch could be sent a second time when the
    // waiting ones are applied.
    this.#awaitingPlan.delete(trackId);
    this.#send(routing, tempoBpm);
  }

  /** Sends the patches that waited for a plan, when it has come without them or couldn't be built. */
  applyPatchOverlaysThePlanDidNotCarry(): void {
    const trackIds = [...this.#awaitingPlan];
    this.#awaitingPlan.clear();
    for (const trackId of trackIds) {
      const routing = this.#parts.state.wiredTracks.routingOf(trackId);
      // Once a plan has brought the preset, the track no longer waits and nothing is sent. The
      // others go straight to #send, as syncSynthPatch would hold them back again during playback.
      if (routing?.isSynthetic && this.#awaitsPlan(routing)) this.#send(routing);
    }
  }

  async awaitSynthPatchesReady(trackIds: readonly string[]): Promise<void> {
    const { wiredTracks } = this.#parts.state;
    const synths = trackIds.filter((trackId) => wiredTracks.routingOf(trackId)?.isSynthetic);
    this.#parts.commandBatch.sendTogether(() => {
      for (const trackId of synths) this.syncSynthPatch(trackId);
    });
    await this.ensureFlushed(synths);
  }

  hasPending(trackId: string): boolean {
    return this.#parts.patchSync.hasPendingForTrack(trackId);
  }

  /** Ends when the engine has the tracks' patches, with their samples. */
  async ensureFlushed(trackIds: readonly string[]): Promise<void> {
    const { patchSync, commandBatch } = this.#parts;
    // The queue comes last, so that the commands of the flush are waited for too. If the wait for
    // one track fails, nothing is flushed and the caller gets the error.
    await Promise.all(trackIds.map((trackId) => patchSync.awaitTrackPatchReady(trackId)));
    patchSync.flushTracks(trackIds);
    await commandBatch.awaitQueue();
  }

  getMissingSynthSampleIds(trackId: string): readonly string[] {
    const routing = this.#parts.state.wiredTracks.routingOf(trackId);
    if (!routing?.isSynthetic) return [];
    return this.#parts.sampleSession.synthSampleBuffers.getMissingSampleIdsFromPatch(this.#patchOf(routing));
  }

  /** The patch as the engine would get it now. */
  currentPatchWire(routing: EngineTrackRouting) {
    const { patchSync, state } = this.#parts;
    // The same default level as in #send, so that PlanFollowUp compares like with like.
    const levelDb = this.#sourceOf(routing)?.levelDb ?? 0;
    return patchSync.buildPatchWire(this.#patchOf(routing), state.tempoBpm, levelDb);
  }

  #awaitsPlan({ trackId, presetId }: EngineTrackRouting): boolean {
    // A track that the plan has no preset for has nothing to wait for.
    const planned = this.#parts.state.plannedPresetIds.get(trackId);
    return planned !== undefined && !isSamePreset(planned, presetId);
  }

  #send(routing: EngineTrackRouting, tempoBpm = this.#parts.state.tempoBpm): void {
    const { patchSync, sampleSession } = this.#parts;
    const { trackId, engineTrackId } = routing;
    const source = this.#sourceOf(routing);
    const unknownSampleIds = unknownSynthOscillatorSampleIds(source?.synthPatch);
    // Unknown samples only cause a warning; the patch is sent all the same.
    if (unknownSampleIds.length > 0) {
      const message = "[SidecarPlaybackBridge] Synth patch references unknown oscillator sample IDs";
      pageLogger.warn(message, { trackId, unknownSampleIds });
    }
    const patch = this.#patchOf(routing);
    const playsSamples = sampleSession.synthSampleBuffers.collectSampleReferencesFromPatch(patch).length > 0;
    patchSync.sync(trackId, {
      engineTrackId,
      patch,
      tempoBpm,
      levelDb: source?.levelDb ?? 0,
      ...(playsSamples && { loadSamples: () => this.#loadSamples(patch) }),
    });
  }

  async #loadSamples(patch: SynthPatch): Promise<void> {
    // Missing buffers are logged and the promise still resolves, whereas an error from the loading
    // itself is passed on.
    const missingSampleIds = await this.#parts.sampleSession.ensureBuffersForPatch(patch);
    if (missingSampleIds.length === 0) return;
    pageLogger.warn("[SidecarPlaybackBridge] Synth patch sync with missing sample buffers", { missingSampleIds });
  }

  #patchOf(routing: EngineTrackRouting): SynthPatch {
    return resolveTrackSynthPatch(routing.presetId, this.#sourceOf(routing));
  }

  /**
   * Undefined without a player or when it doesn't know the track; the level then falls back to 0
   * dB.
   */
  #sourceOf({ trackId }: EngineTrackRouting): SynthSource {
    return this.#parts.state.player?.getTrackState(trackId)?.instrumentSource;
  }
}
