import { type ClipRecord, finiteOr, MIN_CLIP_LENGTH_BEATS } from "@corvane/project-ops";
import { trackClips } from "./clipEditContext.ts";
import { endOfClips } from "./cursorPlace.ts";
import { isOnGrid } from "./earlyHit.ts";

const MAX_CLIP_BEAT = Number.MAX_SAFE_INTEGER;

interface WantedPlace {
  readonly preferredStartBeat?: number;
  readonly lengthBeats: number;
  /** The clips of the track. */
  readonly existingClips: readonly Pick<ClipRecord, "startBeat" | "lengthBeats">[];
}

/** The first beat from the preferred one on where the clip overlaps no other. */
export function findFreeClipStart({ preferredStartBeat, lengthBeats, existingClips }: WantedPlace): number {
  const length = withinRange(Math.max(MIN_CLIP_LENGTH_BEATS, finiteOr(lengthBeats, MIN_CLIP_LENGTH_BEATS)));
  const occupied = existingClips
    .filter((clip) => Number.isFinite(clip.startBeat) && Number.isFinite(clip.lengthBeats) && clip.lengthBeats > 0)
    .map((clip) => ({ start: Math.max(0, clip.startBeat), end: withinRange(clip.startBeat + clip.lengthBeats) }))
    .sort((a, b) => a.start - b.start);

  let start = withinRange(Math.max(0, finiteOr(preferredStartBeat, 0)));
  for (const clip of occupied) {
    if (clip.end <= start) continue;
    if (withinRange(start + length) <= clip.start) break;
    start = clip.end;
  }
  withinRange(start + length);
  return start;
}

/** Far below any length, far above what sums of beats are off by. */
const TOLERANCE_BEATS = 1e-6;

type PlacedClip = Pick<ClipRecord, "trackId" | "startBeat" | "lengthBeats" | "audioState">;

/** How much later all of them must begin, so that none takes the place of a clip that is there. */
export function beatsToRoomFor(clips: readonly PlacedClip[]): number {
  for (let way = 0; ; ) {
    const ways = clips.map((clip) => {
      const wanted = clip.startBeat + way;
      const lengthBeats = playedSpan(clip).lengthBeats - TOLERANCE_BEATS;
      const existingClips = trackClips(clip.trackId).map(playedSpan);
      return findFreeClipStart({ preferredStartBeat: wanted, lengthBeats, existingClips }) - wanted;
    });
    const further = Math.max(...ways);
    if (further < TOLERANCE_BEATS) return way;
    way += further;
  }
}

/**
 * The same for a copy that begins so much before its beat. An early first hit comes over the end of what lies there, or it
 * would be late for want of room. Behind a take that ends anywhere it can't be in time: it would only cut the take's end.
 */
export function beatsToRoomInTime(copy: PlacedClip, early: number): number {
  const beat = copy.startBeat + early;
  const way = beatsToRoomFor([{ ...copy, startBeat: beat }]);
  return isOnGrid(beat + way) ? way : beatsToRoomFor([copy]);
}

const playedSpan = (clip: PlacedClip) => ({
  startBeat: clip.startBeat,
  lengthBeats: endOfClips([clip]) - clip.startBeat,
});

function withinRange(beat: number): number {
  if (beat > MAX_CLIP_BEAT) throw new Error("Clip placement exceeds the supported beat range");
  return beat;
}
