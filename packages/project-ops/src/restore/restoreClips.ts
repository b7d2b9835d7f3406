import { AUDIO_CLIP_BEAT_EPSILON } from "../audioClipState.ts";
import { audioWindowLengthBeats, type ProjectTempo } from "../audioTime.ts";
import { clipsOnTrack } from "../clipsOnTrack.ts";
import type { ProjectOperation } from "../operationForms.ts";
import { indexById } from "../projection.ts";
import type { ClipRecord } from "../records.ts";
import { appendClip, findClip, replaceClip } from "../workingSnapshot.ts";
import { buildClipRestoreOps } from "./clipRestoreOps.ts";
import { freeName, isRenamed, nameKey, numberTakenNames, sharesName } from "./freeNames.ts";
import { fitIntoFreePart } from "./freePart.ts";
import { clipsCollide, handOver } from "./freeSlots.ts";
import { atSlowestTempo, canPassSlowestTempo, SLOWEST_TEMPO } from "./slowestTempo.ts";

interface RestoredClips {
  readonly operations: readonly ProjectOperation[];
  /** All that stand on the tracks then. */
  readonly clips: readonly ClipRecord[];
  /** Those that couldn't get to their place, or couldn't come back, because others are there. */
  readonly keptIds: readonly string[];
  /** Those that came back shorter than they were. */
  readonly cutIds: readonly string[];
}

/**
 * Gives clips the state that is wanted of each, new ones included, among those that stand on the same tracks. What others
 * have put in a clip's place stays there: a clip that comes back, or was longer, takes what room is left; one that was to
 * move stays where it is.
 *
 * Sounds that a faster tempo had laid over one another get back to just that. No operation can place them so, but a tempo
 * can: they take their places while the project is slow.
 */
export function restoreClips(
  standing: readonly ClipRecord[],
  wanted: readonly ClipRecord[],
  trackIds: ReadonlySet<string>,
  tempo: ProjectTempo,
  former: readonly ClipRecord[] = [],
): RestoredClips {
  const restored = restoreAtTempo(standing, wanted, trackIds, tempo);
  if (lackOf(restored) === 0 || !canPassSlowestTempo(tempo) || !wanted.some(({ audioState }) => audioState))
    return restored;

  const shrunk = standing.map((clip) => withSoundingLength(clip, SLOWEST_TEMPO));
  const laidOver = restoreAtTempo(shrunk, wanted, trackIds, SLOWEST_TEMPO);
  if (lackOf(laidOver) >= lackOf(restored)) return restored;
  if (isAnyOverOthers(laidOver.clips, standing, wanted, tempo, former)) return restored;
  return { ...laidOver, operations: atSlowestTempo(laidOver.operations, tempo) };
}

const lackOf = ({ keptIds, cutIds }: RestoredClips): number => keptIds.length + cutIds.length;

/**
 * Whether a wanted clip now lies over another one, and didn't before. Only what others have put there counts, or drawn out to
 * there: a faster tempo would have laid a clip over its neighbour in any case.
 */
function isAnyOverOthers(
  placed: readonly ClipRecord[],
  standing: readonly ClipRecord[],
  wanted: readonly ClipRecord[],
  tempo: ProjectTempo,
  former: readonly ClipRecord[],
): boolean {
  const formerTempo = tempoOfClips(former) ?? tempo;
  const then = indexById(former);
  const wantedIds = new Set(wanted.map(({ id }) => id));
  const before = new Map(standing.map((clip) => [clip.id, clip]));
  const sounding = placed.map((clip) => withSoundingLength(clip, tempo));
  const near = neighboursAmong(sounding);
  const isOfOthers = (clip: ClipRecord, other: ClipRecord) => {
    if (!wantedIds.has(other.id)) return true;
    const [one, neighbour] = [then.get(clip.id), then.get(other.id)];
    return one !== undefined && neighbour !== undefined && !clipsCollide(one, neighbour);
  };
  const collidedThen = (clip: ClipRecord, other: ClipRecord) =>
    clipsCollide(withSoundingLength(clip, formerTempo), withSoundingLength(other, formerTempo));
  return sounding.some((clip) => {
    const earlier = before.get(clip.id);
    const isOver = (other: ClipRecord) =>
      isOfOthers(clip, other) &&
      clipsCollide(clip, other) &&
      !(earlier && clipsCollide(earlier, other)) &&
      collidedThen(clip, other);
    return wantedIds.has(clip.id) && near(clip).some(isOver);
  });
}

function restoreAtTempo(
  standing: readonly ClipRecord[],
  wanted: readonly ClipRecord[],
  trackIds: ReadonlySet<string>,
  tempo: ProjectTempo,
): RestoredClips {
  const present = new Map(standing.map((clip) => [clip.id, clip]));
  const isPresent = ({ id }: ClipRecord) => present.has(id);
  const sounding = wanted.map((clip) => withSoundingLength(clip, tempo));
  const blockedIds = findBlocked(sounding.filter(isPresent), present, trackIds);
  const places = sounding.map((clip) => (blockedIds.has(clip.id) ? keepPlace(clip, present.get(clip.id)!) : clip));
  const named = numberTakenNames(places, present);
  // A faster tempo may have laid them over one another: then each ends where the next one begins, and none goes missing.
  const returning = named.filter((clip) => !isPresent(clip)).sort((one, other) => other.startBeat - one.startBeat);

  const operations: ProjectOperation[] = [];
  for (const clip of moveClips(named.filter(isPresent), present)) {
    operations.push(...buildClipRestoreOps(clip, present.get(clip.id)).ops);
    present.set(clip.id, clip);
  }
  const keptIds = [...blockedIds];
  const cutIds: string[] = [];
  const placed = { clips: [...present.values()] };
  const fit = (clip: ClipRecord) => {
    const others = clipsOnTrack(placed, clip.trackId).around(clip.startBeat, clip.lengthBeats);
    return fitIntoFreePart(clip, others, tempo);
  };
  for (const clip of returning) {
    const fitting = trackIds.has(clip.trackId) && fit(clip);
    if (fitting) {
      operations.push(...buildClipRestoreOps(fitting, undefined).ops);
      appendClip(placed, fitting);
      if (isElsewhere(fitting, clip)) cutIds.push(clip.id);
    } else {
      keptIds.push(clip.id);
    }
  }
  for (const clip of sounding.filter(({ id }) => blockedIds.has(id))) {
    const standing = findClip(placed, clip.id);
    const grown = standing && growIntoFreePart(standing, fit(clip));
    if (!grown) continue;
    operations.push(...buildClipRestoreOps(grown, standing).ops);
    replaceClip(placed, grown);
  }
  return { operations, clips: placed.clips, keptIds, cutIds };
}

/** The clip as far towards its longer state as that fits; none when it would take anything from it. */
function growIntoFreePart(standing: ClipRecord, fitting: ClipRecord | undefined): ClipRecord | undefined {
  if (!fitting || !isWithin(standing, fitting) || !isElsewhere(fitting, standing)) return undefined;
  const { startBeat, lengthBeats, contentOffsetBeats, audioState } = fitting;
  return { ...standing, startBeat, lengthBeats, contentOffsetBeats, ...(audioState && { audioState }) };
}

/** Whether the one lies in the place of the other. */
export function isWithin(clip: ClipRecord, { trackId, startBeat, lengthBeats }: ClipRecord): boolean {
  return (
    clip.trackId === trackId &&
    clip.startBeat >= startBeat - AUDIO_CLIP_BEAT_EPSILON &&
    clip.startBeat + clip.lengthBeats <= startBeat + lengthBeats + AUDIO_CLIP_BEAT_EPSILON
  );
}

/** How long an audio clip is follows from the tempo, which may be another than when the clip was recorded here. */
export function withSoundingLength(clip: ClipRecord, tempo: ProjectTempo): ClipRecord {
  return clip.audioState ? { ...clip, lengthBeats: audioWindowLengthBeats(clip.audioState, tempo) } : clip;
}

/** The tempo at which clips were recorded here, which shows in how long their sounds are. */
function tempoOfClips(clips: readonly ClipRecord[]): number | undefined {
  const sound = clips.find(({ audioState }) => audioState);
  return sound?.audioState ? Math.round((60 * sound.lengthBeats) / sound.audioState.sourceDurationSeconds) : undefined;
}

type Clips = ReadonlyMap<string, ClipRecord>;

function isElsewhere(clip: ClipRecord, { trackId, startBeat, lengthBeats }: ClipRecord): boolean {
  return (
    clip.trackId !== trackId ||
    Math.abs(clip.startBeat - startBeat) > AUDIO_CLIP_BEAT_EPSILON ||
    Math.abs(clip.lengthBeats - lengthBeats) > AUDIO_CLIP_BEAT_EPSILON
  );
}

/** The clips that can't get to their place. Each of them is in the way of others in turn. */
function findBlocked(changes: readonly ClipRecord[], present: Clips, trackIds: ReadonlySet<string>): Set<string> {
  const movers = changes.filter((clip) => isElsewhere(clip, present.get(clip.id)!));
  const moving = new Map(movers.map((clip) => [clip.id, clip]));
  const near = neighboursAmong(movers);
  const obstacles = [...present.values()].filter(({ id }) => !moving.has(id));
  const block = (clip: ClipRecord) => {
    moving.delete(clip.id);
    obstacles.push(present.get(clip.id)!);
  };

  for (const clip of moving.values()) {
    // A change of tempo can have laid clips over one another, where no move can bring them back to.
    const collides = near(clip).some((other) => moving.has(other.id) && clipsCollide(clip, other));
    if (!trackIds.has(clip.trackId) || collides) block(clip);
  }
  // Grows while it is walked.
  for (const obstacle of obstacles) {
    for (const clip of near(obstacle)) if (moving.has(clip.id) && clipsCollide(clip, obstacle)) block(clip);
  }
  return new Set(movers.map(({ id }) => id).filter((id) => !moving.has(id)));
}

function keepPlace(clip: ClipRecord, present: ClipRecord): ClipRecord {
  const { id, name, ravoscript } = clip;
  return { ...present, id, ravoscript, name: clip.trackId === present.trackId ? name : present.name };
}

/** The steps that bring clips to their places and names, where these pass from one to the other too. */
function moveClips(changes: readonly ClipRecord[], present: Clips): ClipRecord[] {
  const moved = new Set(changes.filter((clip) => isElsewhere(clip, present.get(clip.id)!)).map(({ id }) => id));
  const renamed = new Set(changes.filter((clip) => isRenamed(clip, present.get(clip.id))).map(({ id }) => id));
  if (moved.size === 0 && renamed.size === 0) return [...changes];
  const collide = (clip: ClipRecord, other: ClipRecord) =>
    (moved.has(clip.id) && clipsCollide(clip, other)) || (renamed.has(clip.id) && sharesName(clip, other));

  const stepAside = (clip: ClipRecord, wayOf: ClipRecord, everything: readonly ClipRecord[]) => ({
    ...clip,
    ...(clipsCollide(wayOf, clip) && { startBeat: endOfTrack(clip.trackId, everything) }),
    ...(sharesName(wayOf, clip) && { name: freeName(clip, everything) }),
  });
  return handOver(changes, [...present.values()], collide, stepAside, neighboursAndNamesakes);
}

function neighboursAmong(clips: readonly ClipRecord[]) {
  return ({ trackId, startBeat, lengthBeats }: ClipRecord) =>
    clipsOnTrack({ clips }, trackId).around(startBeat, lengthBeats);
}

function neighboursAndNamesakes(clips: readonly ClipRecord[]) {
  const neighbours = neighboursAmong(clips);
  const namesakes = Map.groupBy(clips, nameKey);
  return (clip: ClipRecord) => new Set([...neighbours(clip), ...(namesakes.get(nameKey(clip)) ?? [])]);
}

function endOfTrack(trackId: string, clips: readonly ClipRecord[]): number {
  const onTrack = clips.filter((clip) => clip.trackId === trackId);
  return onTrack.reduce((end, { startBeat, lengthBeats }) => Math.max(end, startBeat + lengthBeats), 0);
}
