import type { HistoryRestoreRequest, LocalProjectOperation } from "@corvane/agent";
import { type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { findSamePieces, type OthersCuts } from "./carriedCuts.ts";

// Where two devices have made the same cut, whoever comes later goes on in the piece of the first.

/** Lets the waiting entries go on in others' pieces where they have made the same ones. */
export function shareSamePieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  othersOf: (entry: LocalProjectOperation) => OthersCuts,
): boolean {
  const same = findSamePieces(confirmed, pending, othersOf);
  for (const [own, theirs] of same) store.samePieces.set(own, theirs);
  goOnInPieces(store, confirmed.projectId, same);
  return same.size > 0;
}

/** The same for those that a rebase has found that was rolled back: an entry with the cut may be given up before the next one. */
export function shareFoundPieces(store: LocalProjectStore, confirmed: EngineProjectSnapshot): void {
  const isThere = (id: string) => findClip(confirmed, id) !== undefined;
  const found = [...store.samePieces].filter(([own, theirs]) => !isThere(own) && isThere(theirs));
  goOnInPieces(store, confirmed.projectId, new Map(found));
}

function goOnInPieces(store: LocalProjectStore, projectId: string, same: ReadonlyMap<string, string>): void {
  const rename = statement(
    store,
    `UPDATE project_operation_log
     SET ops_json = replace(ops_json, ?, ?), metadata_json = replace(metadata_json, ?, ?)
     WHERE project_id = ? AND status IN ('pending', 'conflict')`,
  );
  for (const [own, theirs] of same) rename.run(own, theirs, own, theirs, projectId);
}

/** The same for what is to be undone or done again. */
export function withSamePieces<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  if (store.samePieces.size === 0) return request;
  const recorded = request.bases.flatMap(({ before, after }) => Object.keys({ ...before.clips, ...after.clips }));
  let bases = request.bases;
  for (const id of new Set(recorded)) {
    const theirs = findClip(live, id) ? undefined : store.samePieces.get(id);
    if (theirs) bases = JSON.parse(JSON.stringify(bases).replaceAll(id, theirs));
  }
  return bases === request.bases ? request : { ...request, bases };
}
