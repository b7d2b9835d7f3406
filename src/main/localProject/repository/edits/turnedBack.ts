import type { HistoryRestoreRequest } from "@corvane/agent";
import {
  type ClipRecord,
  contentKey,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  indexById,
  type ProjectOperation,
  sourceWindowEnd,
  targetsOf,
} from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { afterOps, isAt, originOf } from "../sync/carriedCuts.ts";
import { newSince, placeOf } from "../sync/cutPieces.ts";
import { isSameTime, isSlipped, mirrorOf, turnsForCuts } from "../sync/heardSounds.ts";
import { mirrored } from "../sync/sharedChanges.ts";

// Turned around, a recording is mirrored about a place of its sound. Each part of it that others make since is still mirrored about
// that, so that it plays what it would without: but who cuts or trims it without having heard it so turns what is left by itself.

/** Twice the place, in seconds of the sound, by the clip. */
type Mirrors = Map<string, number>;

/** The step with every part that there is by now of the recordings that it turns around. */
export function withPartsTurnedBack<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const [basis] = request.bases;
  const clientOpId = request.clientOpIds?.[0];
  if (!basis || !clientOpId || request.bases.length > 1) return request;
  const isUndo = request.direction === "undo";
  const [from, to] = isUndo ? [basis.after.clips, basis.before.clips] : [basis.before.clips, basis.after.clips];
  const isAsLeft = (clip: ClipRecord) => contentKey("clip", findClip(live, clip.id)) === contentKey("clip", clip);
  const mirrors: Mirrors = new Map(
    Object.values(from).flatMap((clip) => {
      // What the log has of one that is as the step left it was taken back again.
      const mirror = isAsLeft(clip) ? undefined : mirrorOf(clip, to[clip.id]);
      return mirror === undefined ? [] : [[clip.id, mirror] as const];
    }),
  );
  if (mirrors.size === 0) return request;

  const edit = placeOf(store, live.projectId, clientOpId);
  if (!edit) return request;
  const isNew = newSince(store, live.projectId, edit);
  let reached: EngineProjectSnapshot = { ...live, clips: Object.values(from).filter(({ id }) => mirrors.has(id)) };
  for (const ops of opsSince(store, live.projectId, clientOpId)) reached = follow(reached, ops, mirrors, isNew);
  const parts = live.clips.filter(({ id }) => mirrors.has(id));
  // A whole snapshot leaves nothing in the log of how they have become what they are.
  const isKnown = (part: ClipRecord) => {
    const known = findClip(reached, part.id);
    return known !== undefined && playsSame(known, part);
  };
  if (!parts.every(isKnown)) return request;
  const [left, back] = [parts, parts.map((part) => mirrored(part, mirrors.get(part.id)!))].map((clips) =>
    Object.fromEntries(indexById(clips)),
  );
  const side = (name: "before" | "after"): HistoryStepBasis["before"] => {
    const clips = (name === "after") === isUndo ? left : back;
    return { ...basis[name], clips: { ...basis[name].clips, ...clips } };
  };
  return { ...request, bases: [{ ...basis, before: side("before"), after: side("after") }] };
}

const playsSame = ({ audioState: one }: ClipRecord, { audioState: other }: ClipRecord): boolean =>
  !!one &&
  !!other &&
  one.reversed === other.reversed &&
  isSameTime(one.sourceStartSeconds, other.sourceStartSeconds) &&
  isSameTime(one.sourceDurationSeconds, other.sourceDurationSeconds);

/** The recordings after the operations, of which those that others make of them are added to the mirrors. */
function follow(
  found: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  mirrors: Mirrors,
  isNew: (clipId: string) => boolean,
): EngineProjectSnapshot {
  const turns = turnsForCuts(ops);
  const { tempo } = found.project;
  let reached = found;
  for (const op of ops) {
    const ids = targetsOf(op).flatMap(({ id }) => (mirrors.has(id) ? id : []));
    if (ids.length === 0 && !(op.type === "clip.create" && mirrors.has(op.clip.id))) continue;
    const before = reached;
    reached = afterOps(before, [op]);
    if (op.type === "clip.split" && isNew(op.createdClipId)) mirrors.set(op.createdClipId, mirrors.get(op.clipId)!);
    if (op.type !== "clip.update") continue;
    const [was, is] = [findClip(before, op.clipId), findClip(reached, op.clipId)];
    // Moved, it plays the same.
    if (!was?.audioState || !is?.audioState || playsSame(was, is)) continue;
    const slip = is.audioState.sourceStartSeconds - was.audioState.sourceStartSeconds;
    if (isSlipped(was, is)) mirrors.set(is.id, mirrors.get(is.id)! + 2 * slip);
    else if (
      turns.has(op) ||
      (was.audioState.reversed === is.audioState.reversed && !isAt(originOf(was, tempo), originOf(is, tempo)))
    ) {
      mirrors.set(is.id, is.audioState.sourceStartSeconds + sourceWindowEnd(is.audioState));
    } else if (slip !== 0) {
      // Only an undo turns it around about another place than its own middle: what lay beneath this turn has been turned back.
      const other = mirrorOf(was, is);
      if (other !== undefined) mirrors.set(is.id, 2 * other - mirrors.get(is.id)!);
    }
  }
  return reached;
}

/** What was done since the edit, in the order in which the project has it. */
function opsSince(
  store: LocalProjectStore,
  projectId: string,
  clientOpId: string,
): readonly (readonly ProjectOperation[])[] {
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT later.ops_json FROM project_operation_log AS later
     JOIN project_operation_log AS edit ON edit.project_id = later.project_id
     WHERE edit.id = (SELECT operation_id FROM client_operation_keys WHERE project_id = ? AND client_op_id = ?)
       AND CASE later.status
         WHEN 'remote' THEN later.remote_revision > edit.remote_revision
         WHEN 'tombstoned' THEN 0
         ELSE later.local_sequence > edit.local_sequence
       END
     ORDER BY later.remote_revision IS NULL, later.remote_revision, later.local_sequence`,
  );
  return query.all(projectId, clientOpId).map((row) => JSON.parse(row.ops_json));
}
