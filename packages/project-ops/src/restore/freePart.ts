import { MIN_AUDIO_CLIP_LENGTH_BEATS } from "../audioClipState.ts";
import type { ProjectTempo } from "../audioTime.ts";
import { MIN_CLIP_LENGTH_BEATS } from "../clipRules.ts";
import type { ClipRecord } from "../records.ts";
import { freeRanges, type KeepRange, rangeOf, sliceWindow } from "../windowEdits.ts";
import { clipsCollide } from "./freeSlots.ts";

/** The clip as far as there is room for it among the others, cut to the longest free part; none without any room. */
export function fitIntoFreePart(
  clip: ClipRecord,
  others: readonly ClipRecord[],
  tempo: ProjectTempo,
): ClipRecord | undefined {
  const inTheWay = others.filter((other) => clipsCollide(clip, other));
  if (inTheWay.length === 0) return clip;

  const gaps = freeRanges(rangeOf(clip), inTheWay.map(rangeOf));
  const longest = gaps.reduce((best, gap) => (lengthOf(gap) > lengthOf(best) ? gap : best));
  const shortest = clip.audioState ? MIN_AUDIO_CLIP_LENGTH_BEATS : MIN_CLIP_LENGTH_BEATS;
  return lengthOf(longest) >= shortest ? { ...clip, ...sliceWindow(clip, longest, tempo) } : undefined;
}

function lengthOf({ startBeats, endBeats }: KeepRange): number {
  return endBeats - startBeats;
}
