import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  clampAudioClipState,
  clipsOverlap,
  findClip,
  type ProjectTempo,
} from "@corvane/project-ops";
import { changesOfPlace, contentOf } from "./placeBesideOthers.ts";
import type { RestoreStep, Wanted } from "./planEntities.ts";
import { uncoveredFades } from "./uncoveredFades.ts";

/**
 * The parts that a step cuts off clips again, as these clips are by now: where they were moved to since, with the notes that were
 * written there, and as loud. They stay away where they would lie over their clip, which goes on playing them: somebody has given
 * it another end since, which stays, and they would sound twice. Elsewhere they may be the only ones: copies hold the same music.
 */
export function withPartsAsNow(
  wanted: Wanted<ClipRecord>,
  { live, from, to, tally }: RestoreStep,
  tempo: ProjectTempo,
): Wanted<ClipRecord> {
  const read = (clip: ClipRecord) => contentOf(clip, clip.audioState?.reversed, tempo);
  const shareContent = (one: ClipRecord, other: ClipRecord) =>
    Math.min(read(one).last, read(other).last) - Math.max(read(one).first, read(other).first) > AUDIO_CLIP_BEAT_EPSILON;
  const liesOver = (part: ClipRecord, clip: ClipRecord) =>
    part.trackId === clip.trackId && clipsOverlap(part.startBeat, part.lengthBeats, clip.startBeat, clip.lengthBeats);

  const wholes = Object.values(from.clips).filter(({ id }) => to.clips[id] && wanted.get(id));
  const parts = Object.values(to.clips).filter(({ id }) => !from.clips[id] && wanted.get(id));
  for (const recorded of parts) {
    const sources = wholes.flatMap((clip) => {
      const [left, now] = [to.clips[clip.id]!, wanted.get(clip.id)!];
      const isOfClip = isSameContent(recorded, clip) || isSameContent(recorded, left);
      const isCutOff = isOfClip && shareContent(recorded, clip) && !shareContent(recorded, left);
      return isCutOff ? { clip, left, now, present: findClip(live, clip.id)! } : [];
    });
    // One of several copies is known by its place, and one of several tracks that play the same by its track.
    const inPlace = sources.filter(({ clip }) => liesOver(recorded, clip));
    const onTrack = sources.filter(({ clip }) => clip.trackId === recorded.trackId);
    const [source, ...others] = [inPlace, onTrack, sources].find(({ length }) => length > 0) ?? [];
    const isKnown = source && others.length === 0;
    const part = isKnown && inPlace.length > 0 ? movedAlong(recorded, source.clip, source.present, tempo) : recorded;
    // Somebody may have cut it off since, too: then another part plays it.
    const players = live.clips.filter(({ id }) => !from.clips[id] && !to.clips[id]);
    const isCutOffSince = sources.every(({ present }) => !shareContent(part, present));
    const playing = sources.flatMap(({ present, now }) => [
      now,
      ...(isCutOffSince ? players.filter((other) => isSameContent(other, present)) : []),
    ]);
    if (playing.some((clip) => shareContent(part, clip) && liesOver(part, clip))) {
      wanted.delete(part.id);
      tally.restored -= 1;
      tally.skipped += 1;
      continue;
    }
    if (!isKnown) continue;
    const { left, now, present } = source;
    wanted.set(part.id, withChangesSince(part, left, now));
    // A new fade-out belongs to where the whole clip ends, and not to the cut.
    const fadeOutSeconds = now.audioState?.fadeOutSeconds;
    const isEnd = Math.abs(read(part).last - read(present).last) < AUDIO_CLIP_BEAT_EPSILON;
    if (!fadeOutSeconds || !isEnd || fadeOutSeconds === left.audioState?.fadeOutSeconds) continue;
    wanted.set(part.id, withFades(wanted.get(part.id)!, { fadeOutSeconds }));
    wanted.set(now.id, withFades(now, { fadeOutSeconds: left.audioState?.fadeOutSeconds ?? 0 }));
  }
  return wanted;
}

/**
 * Where a step joins clips with their ends again, or takes away what lay over them, they fade as the ends do by now, or as they did
 * before. A fade that was set since at the edge of what was left belongs to that place, and not to the edge of all of it.
 */
export function withJoinedFades(
  wanted: Wanted<ClipRecord>,
  { live, from, to }: RestoreStep,
  tempo: ProjectTempo,
): Wanted<ClipRecord> {
  const placeOf = (clip: ClipRecord) => contentOf(clip, clip.audioState?.reversed, tempo);
  const isAt = (one: number, other: number) => Math.abs(one - other) < AUDIO_CLIP_BEAT_EPSILON;
  const before = Object.values(from.clips);
  const joined = before.filter(({ id, audioState }) => audioState && !to.clips[id]);
  for (const whole of Object.values(to.clips)) {
    const [front, present, now] = [from.clips[whole.id], findClip(live, whole.id), wanted.get(whole.id)];
    const setSince = FADES.filter((fade) => present?.audioState?.[fade] !== front?.audioState?.[fade]);
    if (!front || !now || setSince.length === 0) continue;
    const [all, shown, wantedPlace] = [placeOf(whole), placeOf(front), placeOf(now)];
    const isEnd = (part: ClipRecord) => isSameContent(part, whole) && isAt(placeOf(part).last, all.last);
    const end = isAt(shown.last, all.last) ? undefined : joined.find(isEnd);
    const fades = {
      ...uncoveredFades(front, whole, { before, after: (id) => to.clips[id], tempo }),
      ...(end && { fadeOutSeconds: (findClip(live, end.id) ?? whole).audioState?.fadeOutSeconds }),
    };
    const hasEdge = {
      fadeInSeconds: isAt(wantedPlace.first, all.first),
      fadeOutSeconds: isAt(wantedPlace.last, all.last),
    };
    const own = setSince.flatMap((fade) => (fades[fade] !== undefined && hasEdge[fade] ? [[fade, fades[fade]]] : []));
    if (own.length > 0) wanted.set(whole.id, withFades(now, Object.fromEntries(own)));
  }
  return wanted;
}

const FADES = ["fadeInSeconds", "fadeOutSeconds"] as const;

const withFades = (clip: ClipRecord, fades: ReturnType<typeof uncoveredFades>): ClipRecord =>
  clip.audioState ? { ...clip, audioState: clampAudioClipState({ ...clip.audioState, ...fades }, clip.asset) } : clip;

const isSameContent = (one: ClipRecord, other: ClipRecord): boolean =>
  one.ravoscript === other.ravoscript && one.asset?.assetId === other.asset?.assetId;

/** What was changed in all of a clip, in a part of it. */
function withChangesSince(part: ClipRecord, left: ClipRecord, now: ClipRecord): ClipRecord {
  const [sound, gainDb] = [part.audioState, now.audioState?.gainDb];
  const isAsLoud = sound?.gainDb === left.audioState?.gainDb;
  return {
    ...part,
    ...(part.ravoscript === left.ravoscript && { ravoscript: now.ravoscript }),
    ...(sound && gainDb !== undefined && isAsLoud && { audioState: { ...sound, gainDb } }),
  };
}

/** A part that lay in the place of its clip, where that is by now. */
function movedAlong(part: ClipRecord, clip: ClipRecord, present: ClipRecord, tempo: ProjectTempo): ClipRecord {
  const beats = changesOfPlace(clip, present, tempo).get("move") ?? 0;
  return { ...part, trackId: present.trackId, startBeat: Math.max(0, part.startBeat + beats) };
}
