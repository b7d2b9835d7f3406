import {
  AUDIO_CLIP_BEAT_EPSILON,
  type AudioClipStateV1,
  type ClipRecord,
  type ProjectTempo,
} from "@corvane/project-ops";
import { contentOf } from "./placeBesideOthers.ts";

interface Uncovering {
  readonly before: readonly ClipRecord[];
  readonly after: (clipId: string) => ClipRecord | undefined;
  readonly tempo: ProjectTempo;
}

/**
 * How a recording fades where other clips have lain over its edge, and don't any more. A fade that was set meanwhile belongs to
 * where the rest of it, the `shown` part, began or ended beside them.
 */
export function uncoveredFades(
  shown: ClipRecord,
  whole: ClipRecord,
  { before, after, tempo }: Uncovering,
): Partial<Pick<AudioClipStateV1, "fadeInSeconds" | "fadeOutSeconds">> {
  if (!whole.audioState) return {};
  const { reversed, fadeInSeconds, fadeOutSeconds } = whole.audioState;
  const [part, all] = [contentOf(shown, reversed, tempo), contentOf(whole, reversed, tempo)];
  const wasBeside = (edgeOf: (clip: ClipRecord) => number, beat: number) => {
    const isThere = (clip: ClipRecord | undefined) =>
      clip?.trackId === shown.trackId && Math.abs(edgeOf(clip) - beat) < AUDIO_CLIP_BEAT_EPSILON;
    return before.some((clip) => isThere(clip) && !isThere(after(clip.id)));
  };
  return {
    ...(all.first < part.first - AUDIO_CLIP_BEAT_EPSILON && wasBeside(endOf, shown.startBeat) && { fadeInSeconds }),
    ...(all.last > part.last + AUDIO_CLIP_BEAT_EPSILON && wasBeside(startOf, endOf(shown)) && { fadeOutSeconds }),
  };
}

const startOf = ({ startBeat }: ClipRecord) => startBeat;
const endOf = ({ startBeat, lengthBeats }: ClipRecord) => startBeat + lengthBeats;
