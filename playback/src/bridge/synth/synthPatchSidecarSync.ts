import type { SynthPatchWire } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { SynthPatch } from "@corvane/sound-catalog";
import { buildEngineSynthPatch, withOscillatorBufferIds } from "../../plans/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import { oscillatorBufferIds } from "./sampleOscillators.ts";

type Parts = Pick<BridgeParts, "commandBatch" | "sampleSession" | "state">;

export interface SynthPatchChange {
  readonly engineTrackId: number;
  readonly patch: SynthPatch;
  readonly tempoBpm: number;
  readonly levelDb: number;
  /** For a patch that plays samples: it is sent once the host holds them. */
  readonly loadSamples?: () => Promise<unknown>;
}

interface PendingPatch {
  readonly engineTrackId: number;
  readonly patch: SynthPatchWire;
}

/** Lets the engine have the synthesizers' patches: of each track the newest, after the samples that it plays. */
export class SynthPatchSidecarSync {
  /** Throttles a knob that is turned while the song plays: it would send far more than is heard. */
  static readonly COALESCE_MS = 16;
  static readonly LIVE_RAMP_MS = 10;

  readonly #parts: Parts;
  readonly #newest = new Map<string, SynthPatchChange>();
  readonly #loads = new Map<string, Promise<void>>();
  readonly #pending = new Map<string, PendingPatch>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  sync(trackId: string, change: SynthPatchChange): void {
    this.#newest.set(trackId, change);
    this.#loads.delete(trackId);
    const wasPlaying = this.#parts.state.isPlaying;
    if (!change.loadSamples) {
      this.#queue(trackId, change, wasPlaying);
      return;
    }
    const load = this.#queueAfterLoad(trackId, change, wasPlaying).finally(() => {
      if (this.#loads.get(trackId) === load) this.#loads.delete(trackId);
    });
    this.#loads.set(trackId, load);
  }

  /** Waits for the samples of the track's patch, also when the patch changes meanwhile. Never fails. */
  async awaitTrackPatchReady(trackId: string): Promise<void> {
    for (let load = this.#loads.get(trackId); load; load = this.#loads.get(trackId)) await load;
  }

  hasPendingForTrack(trackId: string): boolean {
    return this.#loads.has(trackId) || this.#pending.has(trackId);
  }

  flushTracks(trackIds: readonly string[]): void {
    this.#send(trackIds);
  }

  /** Drops what waits to be sent, for a track that is no synthesizer any more. */
  cancelTrack(trackId: string): void {
    this.#newest.delete(trackId);
    this.#loads.delete(trackId);
    this.#pending.delete(trackId);
  }

  /** Sends what waits and gives up what still loads, before the bridge is disposed of. */
  clearAndFlush(): void {
    this.#newest.clear();
    this.#loads.clear();
    this.#flush();
  }

  /** The patch as the engine takes it, with the samples that the host holds by now. */
  buildPatchWire(patch: SynthPatch, tempoBpm: number, levelDb: number): SynthPatchWire {
    const { synthSampleBuffers } = this.#parts.sampleSession;
    return withOscillatorBufferIds(
      buildEngineSynthPatch(patch, tempoBpm, levelDb),
      oscillatorBufferIds(patch, (reference) => synthSampleBuffers.getBufferIdForReference(reference)),
    );
  }

  async #queueAfterLoad(trackId: string, change: SynthPatchChange, wasPlaying: boolean): Promise<void> {
    try {
      await change.loadSamples?.();
      this.#queue(trackId, change, wasPlaying);
    } catch (error) {
      pageLogger.warn("[SynthPatchSidecarSync] Sample preload failed before patch queue", { trackId, error });
    }
  }

  #queue(trackId: string, change: SynthPatchChange, wasPlaying: boolean): void {
    if (this.#newest.get(trackId) !== change) return;
    const { engineTrackId, patch, tempoBpm, levelDb } = change;
    this.#pending.set(trackId, { engineTrackId, patch: this.buildPatchWire(patch, tempoBpm, levelDb) });
    if (wasPlaying) this.#timer ??= setTimeout(() => this.#flush(), SynthPatchSidecarSync.COALESCE_MS);
    else this.flushTracks([trackId]);
  }

  #flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#send([...this.#pending.keys()]);
  }

  #send(trackIds: readonly string[]): void {
    const patches = trackIds.flatMap((trackId) => this.#pending.get(trackId) ?? []);
    for (const trackId of trackIds) this.#pending.delete(trackId);
    if (patches.length === 0) return;
    this.#parts.commandBatch.send(
      patches.map(({ engineTrackId, patch }) => ({
        type: "set_synth_patch",
        trackId: engineTrackId,
        patch,
        rampMs: SynthPatchSidecarSync.LIVE_RAMP_MS,
      })),
    );
  }
}
