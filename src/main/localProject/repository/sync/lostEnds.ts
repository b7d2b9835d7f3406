import type { OperationMetadata, SavedEntity } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  selectById,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { afterOps, contentEnd, contentStart, isAt, originOf } from "./carriedCuts.ts";
import { movesEnd } from "./carriedEnds.ts";
import { doesNothing, leaveTrack } from "./idleOperation.ts";

// Two people have trimmed the same end of a clip, apart from each other. The later trim counts, and only its maker's device can
// tell the other one of it: an operation that does nothing is added to it.

/** The operations with that word for others. */
export function tellLostEnds(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const receipt = ops.length > 0 && ops.every(movesEnd) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tempo } = live.project;
  const isAsFound = (found: ClipRecord, clip: ClipRecord) => isAt(originOf(clip, tempo), originOf(found, tempo));
  const lost = Object.values(receipt.revert.beforeSnapshots.clips).find((found) => {
    const theirs = findClip(live, found.id);
    if (!theirs || theirs === found || !isAsFound(found, theirs) || piecesOf(found.id).length > 0) return false;
    const trimmed = [contentStart, contentEnd].filter((end) => !isAt(end(theirs, tempo), end(found, tempo)));
    const mine = trimmed.length > 0 && findClip(afterOps(live, ops), found.id);
    return mine && isAsFound(found, mine) && trimmed.some((end) => !isAt(end(mine, tempo), end(theirs, tempo)));
  });
  return lost ? [...ops, leaveTrack(lost.trackId)] : ops;
}

/** The clips whose end was moved with word for whoever has trimmed it: an idle operation behind that. */
export const toldEnds = (ops: readonly ProjectOperation[]): readonly string[] =>
  ops.flatMap((op, index) => (movesEnd(op) && doesNothing(ops[index + 1]) ? op.clipId : []));

/**
 * The clips that were trimmed here last, before others have trimmed the same end without knowing it, or have taken away what they had
 * put over it.
 */
export function findLostEnds(
  store: LocalProjectStore,
  working: EngineProjectSnapshot,
  revision: number,
): readonly SavedEntity[] {
  const { projectId, clips } = working;
  const query = statement<{ ops_json: string; revision: number }>(
    store,
    `SELECT ops_json, remote_revision AS revision FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote' AND instr(ops_json, '"lengthBeats"') > 0`,
  );
  const lost = query.all(projectId, revision).flatMap((row) => {
    const ops: readonly ProjectOperation[] = JSON.parse(row.ops_json);
    const trimmed = ops.filter(movesEnd).map(({ clipId }) => clipId);
    const wasTrimmed = (id: string) => wasTrimmedHere(store, projectId, id, row.revision);
    if (isOnlyTrimming(ops)) return ops.some(doesNothing) ? trimmed.filter(wasTrimmed) : [];
    const told = toldEnds(ops);
    return trimmed.filter((id) => isEndBack(store, working, id) || (told.includes(id) && wasTrimmed(id)));
  });
  return selectById(clips, lost).map(({ id, name }) => ({ id, name }));
}

/** Whether it shows again what was trimmed off it here while others put something there: the service has never had that trim. */
function isEndBack(store: LocalProjectStore, working: EngineProjectSnapshot, clipId: string): boolean {
  const { projectId, project } = working;
  const { tempo } = project;
  const query = statement<{ ops_json: string; metadata_json: string; isApart: number }>(
    store,
    `SELECT own.ops_json, own.metadata_json, EXISTS (
       SELECT 1 FROM project_operation_log AS theirs
       WHERE theirs.project_id = own.project_id AND theirs.status = 'remote' AND instr(theirs.ops_json, $clipId) > 0
         AND theirs.remote_revision > own.base_revision AND theirs.remote_revision < own.remote_revision
     ) AS isApart
     FROM project_operation_log AS own
     WHERE own.project_id = $projectId AND own.status = 'confirmed' AND instr(own.metadata_json, $clipId) > 0
     ORDER BY own.local_sequence DESC LIMIT 1`,
  );
  const latest = query.get({ projectId, clipId });
  const isTrim = latest?.isApart && isOnlyTrimming(JSON.parse(latest.ops_json));
  const receipt = isTrim ? readLocalMutationReceipt(JSON.parse(latest.metadata_json)) : null;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt?.revert ?? {};
  const [was, is, clip] = [before?.clips[clipId], after?.clips[clipId], findClip(working, clipId)];
  if (!was || !is || !clip || !isAt(originOf(was, tempo), originOf(is, tempo))) return false;
  const isTrimmed = (end: typeof contentEnd) => !isAt(end(was, tempo), end(is, tempo));
  return [contentStart, contentEnd].some((end) => isTrimmed(end) && isAt(end(was, tempo), end(clip, tempo)));
}

function wasTrimmedHere(store: LocalProjectStore, projectId: string, clipId: string, revision: number): boolean {
  const query = statement<{ status: string; ops_json: string }>(
    store,
    `SELECT status, ops_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision < ? AND instr(ops_json, ?) > 0 ORDER BY remote_revision DESC`,
  );
  const entries = query.all(projectId, revision, clipId);
  return entries.find((row) => trimmedClips(JSON.parse(row.ops_json)).includes(clipId))?.status === "confirmed";
}

function trimmedClips(ops: readonly ProjectOperation[]): readonly string[] {
  return isOnlyTrimming(ops) ? ops.filter(movesEnd).map(({ clipId }) => clipId) : [];
}

/** Not where room was made for something. */
const isOnlyTrimming = (ops: readonly ProjectOperation[]) => ops.every((op) => movesEnd(op) || doesNothing(op));
