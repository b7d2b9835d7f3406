import type { ClipRecord, EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, lengthOf } from "./carriedCuts.ts";
import type { WaitingEntry } from "./carriedNotes.ts";
import { type CutPiece, piecesIn } from "./cutPieces.ts";
import { inOneDirection } from "./heardSounds.ts";
import { doesNothing, leaveTrack } from "./idleOperation.ts";
import { linesOf } from "./noteLines.ts";

type Content = Partial<Pick<ClipRecord, "asset" | "ravoscript">>;

/**
 * Who cuts a clip that others delete meanwhile keeps its part: that is made of what it held. Answers such parts of a clip that
 * comes back, by their ids. They are new since the revision.
 */
export function findRemadeParts(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  returning: ClipRecord,
  revision: number,
): readonly string[] {
  const { tempo } = live.project;
  const parts = live.clips.filter((clip) => {
    const { whole, parts } = inOneDirection(returning, [clip], tempo);
    const beats = contentStart(parts[0]!, tempo) - contentStart(whole, tempo);
    return beats > 0 && !isAt(beats, 0) && beats < lengthOf(whole, tempo) && haveSameContent(clip, returning);
  });
  if (parts.length === 0) return [];
  const made = idsOfPartsSince(store, live.projectId, revision);
  return parts.map(({ id }) => id).filter((id) => made.has(id));
}

/**
 * How such a part is made. Others would take it for a clip that somebody has pasted, which takes nothing from the one that comes
 * back: so an operation that does nothing follows, and tells them.
 */
export function makeAsPart(creation: ProjectOperation): readonly ProjectOperation[] {
  return creation.type === "clip.create" ? [creation, leaveTrack(creation.clip.trackId)] : [creation];
}

function idsOfPartsSince(store: LocalProjectStore, projectId: string, revision: number): ReadonlySet<string> {
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote' AND instr(ops_json, '"clip.create"') > 0`,
  );
  const entries = query.all(projectId, revision).map((row): readonly ProjectOperation[] => JSON.parse(row.ops_json));
  return new Set(entries.flatMap(partsIn).map(({ id }) => id));
}

const partsIn = (ops: readonly ProjectOperation[]) =>
  ops.flatMap((op, place) => (op.type === "clip.create" && doesNothing(ops[place + 1]) ? op.clip : []));

/** What an entry made here has cut off clips, also where it was made of what it held since. */
export function piecesMadeBy({ ops, metadata }: WaitingEntry): readonly CutPiece[] {
  const parts = partsIn(ops);
  const receipt = parts.length > 0 ? readLocalMutationReceipt(metadata) : null;
  const found = Object.values(receipt?.revert.beforeSnapshots.clips ?? {});
  const remade = parts.flatMap(({ id, startBeat: cutBeat = 0, ...content }): readonly CutPiece[] => {
    const source = found.find((clip) => haveSameContent(clip, content));
    return source && source.id !== id ? [{ id, sourceId: source.id, cutBeat }] : [];
  });
  return [...piecesIn(ops), ...remade];
}

/** Whether both play the same sound, or have notes in common. */
export function haveSameContent(one: Content, other: Content): boolean {
  if (one.asset || other.asset) return one.asset?.assetId === other.asset?.assetId;
  return !new Set(linesOf(one.ravoscript ?? "")).isDisjointFrom(new Set(linesOf(other.ravoscript ?? "")));
}
