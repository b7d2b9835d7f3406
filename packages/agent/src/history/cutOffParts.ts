import { AUDIO_CLIP_BEAT_EPSILON, type ClipRecord, clipsOverlap, type ProjectTempo } from "@corvane/project-ops";
import { contentOf } from "./placeBesideOthers.ts";
import type { RestoreStep, Wanted } from "./planEntities.ts";

/**
 * Without the parts that a step cuts off a clip again, where they would lie over that clip, which goes on playing them: somebody
 * has given it another end since, which stays, and they would sound twice. Elsewhere they may be the only ones: copies of the clip
 * hold the same music.
 */
export function withoutPartsStillPlayed(
  wanted: Wanted<ClipRecord>,
  { from, to, tally }: RestoreStep,
  tempo: ProjectTempo,
): Wanted<ClipRecord> {
  const read = (clip: ClipRecord) => contentOf(clip, clip.audioState?.reversed, tempo);
  const shareContent = (one: ClipRecord, other: ClipRecord) =>
    Math.min(read(one).last, read(other).last) - Math.max(read(one).first, read(other).first) > AUDIO_CLIP_BEAT_EPSILON;

  const liesOver = (part: ClipRecord, clip: ClipRecord) =>
    part.trackId === clip.trackId && clipsOverlap(part.startBeat, part.lengthBeats, clip.startBeat, clip.lengthBeats);

  const wholes = Object.values(from.clips).filter(({ id }) => to.clips[id] && wanted.get(id));
  const isStillPlayed = (part: ClipRecord) =>
    wholes.some((clip) => {
      const [left, planned] = [to.clips[clip.id]!, wanted.get(clip.id)!];
      const isOfClip = clip.ravoscript === part.ravoscript && clip.asset?.assetId === part.asset?.assetId;
      const isCutOff = isOfClip && shareContent(part, clip) && !shareContent(part, left);
      return isCutOff && shareContent(part, planned) && liesOver(part, planned);
    });
  const parts = Object.values(to.clips).filter(({ id }) => !from.clips[id] && wanted.get(id));
  for (const { id } of parts.filter(isStillPlayed)) {
    wanted.delete(id);
    tally.restored -= 1;
    tally.skipped += 1;
  }
  return wanted;
}
