// A batch can bring thousands of clips, and each of them needs a free place and a free name.
import { NamesInUse, type NormalizedDisplayName, requireAvailable } from "./displayNames.ts";
import type { ClipRecord, EngineProjectSnapshot } from "./records.ts";

/** What stands on one track. */
class TrackClips {
  readonly names: NamesInUse;
  readonly #byStart: ClipRecord[];
  #longestBeats: number;

  constructor(clips: readonly ClipRecord[]) {
    this.names = new NamesInUse(clips.map(({ name }) => name));
    this.#byStart = clips.toSorted((a, b) => a.startBeat - b.startBeat);
    this.#longestBeats = clips.reduce((longest, { lengthBeats }) => Math.max(longest, lengthBeats), 0);
  }

  add(clip: ClipRecord): void {
    this.names.add(clip.name);
    this.#byStart.splice(this.#firstFrom(clip.startBeat), 0, clip);
    this.#longestBeats = Math.max(this.#longestBeats, clip.lengthBeats);
  }

  delete(clip: ClipRecord): void {
    this.names.delete(clip.name);
    const place = this.#byStart.indexOf(clip, this.#firstFrom(clip.startBeat));
    if (place >= 0) this.#byStart.splice(place, 1);
  }

  /** All that may reach into the span, and few others. */
  around(startBeat: number, lengthBeats: number): readonly ClipRecord[] {
    // A beat more than the longest, whatever was rounded.
    const first = this.#firstFrom(startBeat - this.#longestBeats - 1);
    return this.#byStart.slice(first, this.#firstFrom(startBeat + lengthBeats));
  }

  /** The place of the first clip that doesn't start before the beat. */
  #firstFrom(beat: number): number {
    let [low, high] = [0, this.#byStart.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (this.#byStart[middle]!.startBeat < beat) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}

interface KnownTracks {
  readonly byId: Map<string, TrackClips>;
  /** How many clips there were on all tracks: someone else may have added to the list. */
  count: number;
}

const knownTracks = new WeakMap<readonly ClipRecord[], KnownTracks>();

export function clipsOnTrack({ clips }: Pick<EngineProjectSnapshot, "clips">, trackId: string): TrackClips {
  let known = knownTracks.get(clips);
  if (known?.count !== clips.length) {
    known = { byId: new Map(), count: clips.length };
    knownTracks.set(clips, known);
  }
  const track = known.byId.get(trackId) ?? new TrackClips(clips.filter((clip) => clip.trackId === trackId));
  known.byId.set(trackId, track);
  return track;
}

/** Leave out the clip that gets the name, so that it may change no more than its case. */
export function requireUniqueClipName(
  snapshot: EngineProjectSnapshot,
  trackId: string,
  requested: unknown,
  except?: ClipRecord,
): NormalizedDisplayName {
  const { names } = clipsOnTrack(snapshot, trackId);
  if (except?.trackId !== trackId) return requireAvailable(requested, names);
  names.delete(except.name);
  try {
    return requireAvailable(requested, names);
  } finally {
    names.add(except.name);
  }
}

/** To be told of each change of a list. */
export function followClipChange(
  clips: readonly ClipRecord[],
  { removed, added }: { readonly removed?: ClipRecord; readonly added?: ClipRecord },
): void {
  const known = knownTracks.get(clips);
  if (!known) return;
  if (removed) known.byId.get(removed.trackId)?.delete(removed);
  if (added) known.byId.get(added.trackId)?.add(added);
  known.count = clips.length;
}
