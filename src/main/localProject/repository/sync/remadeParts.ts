import type { ClipRecord, EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, lengthOf } from "./carriedCuts.ts";
import { linesOf } from "./carriedNotes.ts";

type Content = Partial<Pick<ClipRecord, "asset" | "ravoscript">>;
type Whole = Content & Partial<Pick<ClipRecord, "lengthBeats" | "contentOffsetBeats" | "audioState">>;

/**
 * Who cuts a clip that others delete meanwhile keeps its part: that is made of what it held, and nothing tells what it was cut
 * off. Answers such parts of a clip that comes back, by their ids. They are new since the revision, and no copies: those would
 * have their original beside them.
 */
export function findRemadeParts(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  whole: Whole,
  revision: number,
): readonly string[] {
  const { tempo } = live.project;
  const { lengthBeats = 0, contentOffsetBeats = 0, audioState } = whole;
  const window = { lengthBeats, contentOffsetBeats, audioState };
  const [start, length] = [contentStart(window, tempo), lengthOf(window, tempo)];
  const parts = live.clips.filter((clip) => {
    const beats = contentStart(clip, tempo) - start;
    return beats > 0 && !isAt(beats, 0) && beats < length && haveSameContent(clip, whole);
  });
  const isCopy = (part: ClipRecord) =>
    parts.some((other) => other !== part && isAt(contentStart(other, tempo), contentStart(part, tempo)));
  const ids = parts.filter((part) => !isCopy(part)).map(({ id }) => id);
  return ids.filter((id) => isNewSince(store, live.projectId, revision, id));
}

/** Whether both play the same sound, or have notes in common. */
export function haveSameContent(one: Content, other: Content): boolean {
  if (one.asset || other.asset) return one.asset?.assetId === other.asset?.assetId;
  return !new Set(linesOf(one.ravoscript ?? "")).isDisjointFrom(new Set(linesOf(other.ravoscript ?? "")));
}

/** Whether the first that the log tells of a clip is that others have made it. */
function isNewSince(store: LocalProjectStore, projectId: string, revision: number, clipId: string): boolean {
  const findFirst = (range: ">" | "<=") =>
    statement<{ status: string; ops_json: string }>(
      store,
      `SELECT status, ops_json FROM project_operation_log
       WHERE project_id = ? AND remote_revision ${range} ? AND instr(ops_json, ?) > 0 ORDER BY remote_revision LIMIT 1`,
    ).get(projectId, revision, clipId);
  const first = findFirst(">");
  if (first?.status !== "remote") return false;
  const ops = JSON.parse(first.ops_json) as ProjectOperation[];
  const isMade = ops.some((op) => op.type === "clip.create" && op.clip.id === clipId);
  // Years of work may lie before it: they are searched last.
  return isMade && !findFirst("<=");
}
