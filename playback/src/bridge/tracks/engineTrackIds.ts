import { SIDECAR_ENGINE_MAX_TRACKS } from "@corvane/agent";
import { getWorkingAppView } from "@corvane/page/project/core";
import type { BridgeParts } from "../bridgeParts.ts";

/** The player's track on which presets are tried out. No project has it. */
export const AUDITION_TRACK_ID = "__instrument_audition__";

/** Those that are left always belong to the metronome. */
export const MOST_ENGINE_TRACKS_FOR_PROJECT = SIDECAR_ENGINE_MAX_TRACKS - 4;

type Parts = Pick<BridgeParts, "options" | "state">;

/** The numbers by which the engine knows the tracks. */
export class EngineTrackIds {
  readonly #parts: Parts;
  readonly #idByTrack = new Map<string, number>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * A track keeps its number; that of a deleted one comes free. Nothing when there are more tracks than numbers. The
   * tracks that are about to be wired along with it keep theirs, whether or not the project has them yet.
   */
  allocate(trackId: string, wiredWith: ReadonlySet<string> = new Set()): number | undefined {
    const known = this.#idByTrack.get(trackId);
    if (known !== undefined) return known;
    const isNeeded = (each: string) => wiredWith.has(each) || this.isInUse(each);
    const { wiredTracks } = this.#parts.state;
    // What is left of a deleted track may still sound, and its solo silence the others: its number is the last to be taken.
    const id = this.#lowestFree((each) => isNeeded(each) || wiredTracks.isKnown(each)) ?? this.#lowestFree(isNeeded);
    if (id === undefined) return undefined;
    for (const [other, held] of this.#idByTrack) if (held === id) this.#idByTrack.delete(other);
    this.#idByTrack.set(trackId, id);
    return id;
  }

  /** False for a track that was deleted. */
  isInUse(trackId: string): boolean {
    return trackId === AUDITION_TRACK_ID || this.isProjectTrack(trackId);
  }

  /** True also for a track that is only proposed so far. */
  isProjectTrack(trackId: string): boolean {
    const { readProjectState = getWorkingAppView } = this.#parts.options;
    return readProjectState().entities.tracks.has(trackId);
  }

  /** Frees all numbers, for another project. */
  clear(): void {
    this.#idByTrack.clear();
  }

  #lowestFree(holds: (trackId: string) => boolean): number | undefined {
    const held = new Set([...this.#idByTrack].filter(([trackId]) => holds(trackId)).map(([, id]) => id));
    for (let id = 1; id <= MOST_ENGINE_TRACKS_FOR_PROJECT; id++) if (!held.has(id)) return id;
    return undefined;
  }
}
