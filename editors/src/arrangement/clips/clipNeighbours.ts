/*
 * Answers two questions about where clips lie, from its arguments alone: which audio clips touch a
 * given one, and whether a beat leaves enough on both sides for a split.
 */
import { areAudioClipsAdjacent, type ClipRecord, type ProjectTempo } from "@corvane/project-ops";

const SHORTEST_PIECE_BEATS = 1;

interface AudioClipNeighbours {
  readonly previous?: ClipRecord;
  readonly next?: ClipRecord;
}

/** The audio clips that touch this one, and so can be faded into each other. */
export function findAdjacentAudioClips(
  trackClips: readonly ClipRecord[],
  clip: ClipRecord,
  tempo: ProjectTempo,
): AudioClipNeighbours {
  if (!clip.audioState) return {};
  const others = trackClips.filter(({ id }) => id !== clip.id);
  return {
    previous: others.find((other) => areAudioClipsAdjacent(other, clip, tempo)),
    next: others.find((other) => areAudioClipsAdjacent(clip, other, tempo)),
  };
}

export function canSplitClipAt(
  clip: Pick<ClipRecord, "startBeat" | "lengthBeats"> | null | undefined,
  beat: number | null | undefined,
): boolean {
  // A clip from beat 4 with 3 beats can be split from 5 up to and including 6; one under 2 beats
  // nowhere.
  if (!clip || typeof beat !== "number") return false;
  const before = beat - clip.startBeat;
  return before >= SHORTEST_PIECE_BEATS && clip.lengthBeats - before >= SHORTEST_PIECE_BEATS;
}
