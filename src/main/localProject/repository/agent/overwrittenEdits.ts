import { hasOnlyMoved, mergeNotes, normalizeHistoryMeter, placeBesideOthers, takeBackNotes } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  type GuardedInverseConflict,
  type GuardedProjectInverse,
  guardedClipFields,
  guardedLane,
  guardedProjectMetadata,
  guardedTrackFields,
  type ProjectTempo,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { isAt, playSamePart } from "../sync/carriedCuts.ts";

/**
 * Whether taking a change back, which leads from the live project to the reached one, would cost somebody's later edit of
 * the given entity, or meets it deleted. Who has only changed something else of it loses nothing.
 */
export function isOverwritten(
  { entityType, entityId }: GuardedInverseConflict,
  { beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse,
  live: EngineProjectSnapshot,
  reached: EngineProjectSnapshot,
): boolean {
  const isIt = ({ id }: { readonly id: string }) => id === entityId;
  switch (entityType) {
    case "project":
      return losesEdits(...mapped([live.project, after.project, reached.project], guardedProjectMetadata));
    case "track": {
      const [earlier, left] = [before.tracks[entityId], after.tracks[entityId]];
      const present = live.tracks.find(isIt);
      const isOnIt = ({ trackId }: { readonly trackId: string | null }) => trackId === entityId;
      const isTouched = [before, after].some(({ clips, automationLanes }) =>
        [...Object.values(clips), ...Object.values(automationLanes)].some(isOnIt),
      );
      const hasMadeRoom = earlier && left && hasOnlyMoved(earlier, left) && earlier.version === left.version;
      if (hasMadeRoom && (present || !isTouched)) return false;
      const hasOwnPlace = present?.version !== left?.version;
      const read = (track: TrackRecord) => ({ ...guardedTrackFields(track), ...(!hasOwnPlace && { orderIndex: 0 }) });
      return isLost(...mapped([present, left, reached.tracks.find(isIt)], read));
    }
    case "clip": {
      const sides = [live.clips.find(isIt), after.clips[entityId], reached.clips.find(isIt)] as const;
      const texts = [before.clips[entityId], ...sides].map((clip) => clip?.ravoscript);
      const keepsNotes = couldComeAgain(texts, live.project.timeSignature);
      const keepsPlace = couldBePlacedAgain([before.clips[entityId], ...sides], live.project.tempo);
      return isLost(
        ...mapped(sides, (clip) => ({
          ...guardedClipFields(keepsPlace ? placedAs(clip, sides[0]!) : clip),
          ravoscript: keepsNotes ? [] : notesIn(clip.ravoscript),
        })),
      );
    }
    case "automation_lane": {
      const [present, final] = [live, reached].map(({ automationLanes }) => automationLanes?.find(isIt));
      const tracks = [...Object.values(after.tracks), ...live.tracks];
      return isLost(...mapped([present, after.automationLanes[entityId], final], (lane) => guardedLane(lane, tracks)));
    }
  }
}

/** Whether doing the change once more would lead back to the present notes: then all that others have made of them is still in them. */
export function couldComeAgain(
  texts: readonly (string | undefined)[],
  timeSignature: string | null | undefined,
): boolean {
  if (!texts.every((text) => text !== undefined)) return false;
  const [found, present, left, reached] = texts as [string, string, string, string];
  const inOrder = (text: string) => notesIn(text).sort().join("\n");
  const meter = normalizeHistoryMeter(timeSignature);
  // The notes of others may have gone along with it, or it with theirs.
  const again = [mergeNotes(found, left, reached, meter), takeBackNotes(left, [found, reached], meter)];
  return again.some((text) => inOrder(text) === inOrder(present));
}

/** Whether notes that a change had replaced don't come back with it, since others have been written in their place. */
export function leavesNotes(
  { beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse,
  live: EngineProjectSnapshot,
  reached: EngineProjectSnapshot,
): boolean {
  return Object.values(before.clips).some(({ id, ravoscript }) => {
    const others = [after.clips[id], ...[live, reached].map(({ clips }) => clips.find((clip) => clip.id === id))];
    if (!others.every((clip) => clip !== undefined)) return false;
    const [left, present, next] = others.map((clip) => clip.ravoscript) as [string, string, string];
    return countNew(next, present) < countNew(ravoscript, left);
  });
}

/** The names of deleted clips that come back with a part of their music only, since others lie there by now. */
export const findCutClips = (
  inverses: readonly GuardedProjectInverse[],
  live: EngineProjectSnapshot,
  reached: EngineProjectSnapshot,
): readonly string[] =>
  inverses.flatMap(({ beforeSnapshots: before, afterSnapshots: after }) => {
    const deleted = Object.values(before.clips).filter(({ id }) => !after.clips[id]);
    return deleted.flatMap((clip) => {
      const isIt = ({ id }: ClipRecord) => id === clip.id;
      const back = live.clips.some(isIt) ? undefined : reached.clips.find(isIt);
      // What these changes had added to it before is taken back as well.
      const added = inverses.reduce((sum, { beforeSnapshots, afterSnapshots }) => {
        const [found, left] = [beforeSnapshots.clips[clip.id], afterSnapshots.clips[clip.id]];
        return found && left ? sum + lengthOf(left) - lengthOf(found) : sum;
      }, 0);
      return back && lengthOf(back) < lengthOf(clip) - Math.max(0, added) - 0.001 ? back.name : [];
    });
  });

/** Another tempo changes the beats of a sound, and not what is heard of it. */
const lengthOf = ({ audioState, lengthBeats }: ClipRecord) => audioState?.sourceDurationSeconds ?? lengthBeats;

/** Of the notes of a text, those that the other one doesn't have. */
function countNew(text: string, other: string): number {
  const known = new Set(notesIn(other));
  return notesIn(text).filter((note) => !known.has(note)).length;
}

/** A text may end with an empty line, as after a note was drawn. */
const notesIn = (text: string): string[] => text.split(/\r?\n/).filter((line) => line.trim() !== "");

/** The same of where a clip lies, and which part of its notes or its sound it plays there. */
function couldBePlacedAgain(clips: readonly (ClipRecord | undefined)[], tempo: ProjectTempo): boolean {
  if (!clips.every((clip) => clip !== undefined)) return false;
  const [found, present, left, reached] = clips as [ClipRecord, ClipRecord, ClipRecord, ClipRecord];
  const again = placeBesideOthers(reached, [found, left], tempo);
  return again !== undefined && isAt(again.startBeat, present.startBeat) && playSamePart(again, present, tempo);
}

function placedAs(
  clip: ClipRecord,
  { startBeat, lengthBeats, contentOffsetBeats, audioState }: ClipRecord,
): ClipRecord {
  const place = { ...clip, startBeat, lengthBeats, contentOffsetBeats };
  if (!clip.audioState || !audioState) return place;
  const { sourceStartSeconds, sourceDurationSeconds } = audioState;
  return { ...place, audioState: { ...clip.audioState, sourceStartSeconds, sourceDurationSeconds } };
}

type Sides = readonly [present: unknown, left: unknown, reached: unknown];

function mapped<Entity>(
  [present, left, reached]: readonly [Entity | undefined, Entity | undefined, Entity | undefined],
  read: (entity: Entity) => unknown,
): Sides {
  return [present && read(present), left && read(left), reached && read(reached)];
}

const isLost = (...[present, left, reached]: Sides): boolean =>
  present === undefined || reached === undefined || losesEdits(present, left, reached);

/** Value by value; of notes, points and other lists, one by one. */
function losesEdits(...[present, left, reached]: Sides): boolean {
  if (valuesEqual(present, reached) || valuesEqual(present, left)) return false;
  if (isRecord(present) && isRecord(reached)) {
    const own = isRecord(left) ? left : {};
    return Object.keys({ ...present, ...reached }).some((name) => losesEdits(present[name], own[name], reached[name]));
  }
  if (Array.isArray(present) && Array.isArray(reached)) {
    const [now, then, next] = [present, Array.isArray(left) ? left : [], reached].map(
      (items) => new Set(items.map((item) => JSON.stringify(item))),
    ) as [Set<string>, Set<string>, Set<string>];
    // What was put in the place of something, and was changed or deleted since, goes for that.
    const isReplacedAgain = then.difference(next).difference(now).size > 0 && next.difference(now).size > 0;
    return isReplacedAgain || now.difference(next).difference(then).size > 0;
  }
  return true;
}
