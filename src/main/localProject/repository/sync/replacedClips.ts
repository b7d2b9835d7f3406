import type { HistoryRestoreRequest, ProjectState } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip, type ProjectOperation } from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { showSamePart } from "./cutPieces.ts";

// Where two devices have made the same cut, the piece of the one takes the place of the other's. Whoever still works with
// that one goes on in the new one.

/** Lets the waiting entries go on in the clips that have taken the place of theirs. */
export function followReplacedClips(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  { confirmedSnapshot, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  waitingOps: readonly ProjectOperation[],
): boolean {
  const used = new Set(waitingOps.flatMap((op) => ("clipId" in op && op.clipId ? [op.clipId] : [])));
  // As the others know it: a waiting entry may have cut it again.
  const findFormer = (id: string) => findClip(confirmedSnapshot, id) ?? findClip(workingSnapshot, id);
  const gone = [...used].flatMap((id) => (findClip(confirmed, id) ? [] : (findFormer(id) ?? [])));
  const replaced = gone.flatMap((clip) => {
    const successor = successorOf(store, confirmed, clip);
    return successor ? [[clip.id, successor] as const] : [];
  });
  const rename = statement(
    store,
    `UPDATE project_operation_log
     SET ops_json = replace(ops_json, ?, ?), metadata_json = replace(metadata_json, ?, ?)
     WHERE project_id = ? AND status IN ('pending', 'conflict')`,
  );
  for (const [id, successor] of replaced) rename.run(id, successor, id, successor, confirmed.projectId);
  return replaced.length > 0;
}

/** The same for what is to be undone or done again. */
export function withReplacedClips<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const recorded = request.bases.flatMap(({ before, after }) => Object.values({ ...before.clips, ...after.clips }));
  const gone = new Map(recorded.filter(({ id }) => !findClip(live, id)).map((clip) => [clip.id, clip]));
  let bases = request.bases;
  for (const clip of gone.values()) {
    const successor = successorOf(store, live, clip);
    if (successor) bases = JSON.parse(JSON.stringify(bases).replaceAll(clip.id, successor));
  }
  return bases === request.bases ? request : { ...request, bases };
}

function successorOf(store: LocalProjectStore, live: EngineProjectSnapshot, clip: ClipRecord): string | undefined {
  // Notes that were cut off begin later than at their first beat.
  if (!clip.asset && clip.contentOffsetBeats === 0) return undefined;
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND status = 'remote' AND instr(ops_json, ?) > 0
     ORDER BY remote_revision DESC LIMIT 1`,
  );
  const row = query.get(live.projectId, `{"type":"clip.delete","clipId":"${clip.id}"`);
  const ops = row ? (JSON.parse(row.ops_json) as ProjectOperation[]) : [];
  const index = ops.findIndex((op) => op.type === "clip.delete" && op.clipId === clip.id);
  const next = ops[index + 1];
  const successor = next?.type === "clip.create" && next.clip.id ? findClip(live, next.clip.id) : undefined;
  return successor && clip.asset?.assetId === successor.asset?.assetId && showSamePart(clip, successor)
    ? successor.id
    : undefined;
}
