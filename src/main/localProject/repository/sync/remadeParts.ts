import type { ClipRecord, EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, lengthOf } from "./carriedCuts.ts";
import { linesOf } from "./carriedNotes.ts";

type Content = Pick<ClipRecord, "lengthBeats" | "contentOffsetBeats" | "audioState" | "asset" | "ravoscript">;

/** The ids of the clips that are parts of one that comes back. */
export type FindRemadeParts = (live: EngineProjectSnapshot, whole: Content) => readonly string[];

/**
 * Who cuts a clip that others delete meanwhile keeps its part: that is made of what it held, and nothing tells what it was cut
 * off. It is new since the revision, and no copy: that would have its original beside it.
 */
export function remadePartsSince(store: LocalProjectStore, revision: number): FindRemadeParts {
  return (live, whole) => {
    const { tempo } = live.project;
    const [start, length] = [contentStart(whole, tempo), lengthOf(whole, tempo)];
    const parts = live.clips.filter((clip) => {
      const beats = contentStart(clip, tempo) - start;
      return beats > 0 && !isAt(beats, 0) && beats < length && haveSameContent(clip, whole);
    });
    const isCopy = (part: ClipRecord) =>
      parts.some((other) => other !== part && isAt(contentStart(other, tempo), contentStart(part, tempo)));
    const ids = parts.filter((part) => !isCopy(part)).map(({ id }) => id);
    return ids.filter((id) => isNewSince(store, live.projectId, revision, id));
  };
}

/** Whether both play the same sound, or have notes in common. */
export function haveSameContent(one: Pick<Content, "asset" | "ravoscript">, other: typeof one): boolean {
  if (one.asset || other.asset) return one.asset?.assetId === other.asset?.assetId;
  return !new Set(linesOf(one.ravoscript)).isDisjointFrom(new Set(linesOf(other.ravoscript)));
}

/** Whether the first that the log tells of a clip is that others have made it. */
function isNewSince(store: LocalProjectStore, projectId: string, revision: number, clipId: string): boolean {
  const query = statement<{ revision: number; status: string; ops_json: string }>(
    store,
    `SELECT remote_revision AS revision, status, ops_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision IS NOT NULL AND instr(ops_json, ?) > 0 ORDER BY remote_revision LIMIT 1`,
  );
  const first = query.get(projectId, clipId);
  if (first?.status !== "remote" || first.revision <= revision) return false;
  const ops = JSON.parse(first.ops_json) as ProjectOperation[];
  return ops.some((op) => op.type === "clip.create" && op.clip.id === clipId);
}
