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

/** The clips that were trimmed here last, before others have trimmed the same end without knowing it. */
export function findLostEnds(
  store: LocalProjectStore,
  { projectId, clips }: EngineProjectSnapshot,
  revision: number,
): readonly SavedEntity[] {
  const query = statement<{ ops_json: string; revision: number }>(
    store,
    `SELECT ops_json, remote_revision AS revision FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote' AND instr(ops_json, '"updates":{}') > 0`,
  );
  const lost = query.all(projectId, revision).flatMap((row) => {
    const ops: readonly ProjectOperation[] = JSON.parse(row.ops_json);
    return trimmedClips(ops).filter((id) => wasTrimmedHere(store, projectId, id, row.revision));
  });
  return selectById(clips, lost).map(({ id, name }) => ({ id, name }));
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

/** None where room was made for something. */
function trimmedClips(ops: readonly ProjectOperation[]): readonly string[] {
  const trims = ops.filter(movesEnd);
  return ops.every((op) => movesEnd(op) || doesNothing(op)) ? trims.map(({ clipId }) => clipId) : [];
}
