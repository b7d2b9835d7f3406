import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  knownDuration,
  type ProjectOperation,
  type ProjectTempo,
  sourceWindowEnd,
} from "@corvane/project-ops";
import { readCutsSince } from "../agent/notesInPieces.ts";
import { type Connected, statement } from "../statement.ts";
import { areOfOneClip, type CutPiece, clipBefore } from "./cutPieces.ts";
import { followClip, takesPiecesAlong } from "./followClip.ts";
import { isSameTime, mirrorOf, turned, withSound } from "./heardSounds.ts";

// All parts of a clip lie where it was put, and of a recording, play it in one direction, as far slipped and as loud. Who takes such a
// change back does that to all parts that are there: those that others had deleted are to follow when they return.

/** Its notes don't matter, and are left out. */
export type SharedChange = readonly [from: ClipRecord, to: ClipRecord];

/** Only both sides of an edit tell what was done to its clips. */
export const SHARED_CHANGES_METADATA_KEY = "sharedChanges";

/** What the operations do to clips that goes for all their parts. */
export function sharedChanges(
  before: Pick<EngineProjectSnapshot, "clips">,
  after: Pick<EngineProjectSnapshot, "clips">,
  ops: readonly ProjectOperation[],
): readonly SharedChange[] {
  return [...changedClips(ops)].flatMap((id) => changeOf(findClip(before, id), findClip(after, id)));
}

export const changedClips = (ops: readonly ProjectOperation[]): ReadonlySet<string> =>
  new Set(ops.flatMap((op) => (CHANGES.has(op.type) && "clipId" in op && op.clipId ? op.clipId : [])));

const CHANGES: ReadonlySet<ProjectOperation["type"]> = new Set([
  "clip.update",
  "clip.move",
  "clip.transfer",
  "clip.content.replace",
]);

export const changeOf = (from: ClipRecord | undefined, to: ClipRecord | undefined): readonly SharedChange[] =>
  from && to && takesPiecesAlong(from, to) ? [[withoutNotes(from), withoutNotes(to)]] : [];

const withoutNotes = (clip: ClipRecord): ClipRecord => ({ ...clip, ravoscript: "" });

/** The part after an edit that did this to others of its clip, where it was in one with them until then. */
export function followEdit(
  part: ClipRecord,
  changes: readonly SharedChange[],
  cuts: readonly CutPiece[],
  tempo: ProjectTempo,
): ClipRecord {
  const reached = changes.map((change) => followChange(part, change, cuts, tempo));
  return reached.find((found) => !isSamePlace(found, part)) ?? part;
}

function followChange(
  part: ClipRecord,
  [from, to]: SharedChange,
  cuts: readonly CutPiece[],
  tempo: ProjectTempo,
): ClipRecord {
  if (!areOfOneClip(from.id, part.id, cuts)) return part;
  const mirror = mirrorOf(from, to);
  if (mirror === undefined) return followClip(part, [from, to], cuts, tempo);
  return part.audioState?.reversed === from.audioState!.reversed ? mirrored(part, mirror) : part;
}

/** Where the sound doesn't reach that far, the clip has been drawn out since: then it is turned around by itself. */
function mirrored(clip: ClipRecord, mirror: number): ClipRecord {
  const state = clip.audioState!;
  const latest = (knownDuration(clip.asset) ?? Number.POSITIVE_INFINITY) - state.sourceDurationSeconds;
  const start = mirror - sourceWindowEnd(state);
  const sourceStartSeconds = Math.max(0, Math.min(start, latest));
  return withSound(turned(clip), isSameTime(start, sourceStartSeconds) ? { sourceStartSeconds } : {});
}

/**
 * Tells of a part what others have taken back since a revision, or done again, the earlier changes first. Nothing tells an undo, but
 * that it leads back to where an earlier change began. That has to have gone for the part, or for the clip that it was in then.
 */
export function changesTakenBackSince(
  store: Connected,
  { projectId, project: { tempo } }: EngineProjectSnapshot,
  revision: number,
): (partId: string) => readonly (readonly SharedChange[])[] {
  const query = statement<{ revision: number; ops_json: string; metadata_json: string }>(
    store,
    `SELECT remote_revision AS revision, ops_json, metadata_json FROM project_operation_log
     WHERE project_id = ? AND status = 'remote' AND remote_revision > ? AND remote_revision <= ?
       AND instr(metadata_json, '"${SHARED_CHANGES_METADATA_KEY}"') > 0
     ORDER BY remote_revision`,
  );
  const read = (after: number, upTo: number) =>
    query.all(projectId, after, upTo).map(({ revision: place, ops_json, metadata_json }) => {
      const changes: readonly SharedChange[] = JSON.parse(metadata_json)[SHARED_CHANGES_METADATA_KEY];
      return { place, changes, ops: JSON.parse(ops_json) as readonly ProjectOperation[] };
    });
  const since = read(revision, Number.MAX_SAFE_INTEGER);
  if (since.length === 0) return () => [];
  const cuts = readCutsSince(store, projectId, 0);
  const earlier = read(0, revision).map(({ place, changes }) => {
    const changed = new Set(changes.map(([{ id }]) => id));
    return { changes, changed, cutsSince: cuts.filter((cut) => cut.revision > place) };
  });
  return (partId) => {
    const ofItsClip = (changes: readonly SharedChange[]) =>
      changes.filter(([{ id }]) => areOfOneClip(id, partId, cuts));
    const known = earlier
      .filter(({ changed, cutsSince }) => changed.has(clipBefore(cutsSince, partId)))
      .flatMap(({ changes }) =>
        ofItsClip(changes).flatMap(([from, to]): SharedChange[] => [
          [to, from],
          [from, to],
        ]),
      );
    const isTurned = known.some(([from, to]) => mirrorOf(from, to) !== undefined);
    const isKnown = ([from, to]: SharedChange) =>
      known.some((change) => isSamePlace(followChange(from, change, cuts, tempo), to));
    return since.map(({ changes, ops }) =>
      ofItsClip(changes).filter((change) => (isTurned && isTurnedBack(change, ops)) || isKnown(change)),
    );
  };
}

/** Only an undo turns a recording around about another place than its own middle. By hand, it may be slipped as well. */
function isTurnedBack([from, to]: SharedChange, ops: readonly ProjectOperation[]): boolean {
  const isAlone = ops.filter((op) => "clipId" in op && op.clipId === from.id).length === 1;
  const [was, is] = [from.audioState, to.audioState];
  return isAlone && mirrorOf(from, to) !== undefined && !isSameTime(was!.sourceStartSeconds, is!.sourceStartSeconds);
}

const isSamePlace = (one: ClipRecord, other: ClipRecord): boolean =>
  one.trackId === other.trackId &&
  Math.abs(one.startBeat - other.startBeat) < 1e-3 &&
  one.audioState?.gainDb === other.audioState?.gainDb &&
  one.audioState?.reversed === other.audioState?.reversed &&
  isSameTime(one.audioState?.sourceStartSeconds ?? 0, other.audioState?.sourceStartSeconds ?? 0);
