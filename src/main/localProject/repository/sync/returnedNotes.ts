import {
  findReturnedNotes,
  type HistoryRestoreRequest,
  mergeHistorySteps,
  normalizeHistoryMeter,
  notesWrittenBy,
} from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip, type ProjectOperation } from "@corvane/project-ops";
import { nextLocalSequence } from "../operationLog.ts";
import { afterCommit } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { linesOf } from "./carriedNotes.ts";
import { placeOf } from "./piecesInSteps.ts";

/** A clip's notes as others found them before they deleted some, and as they left them. */
export interface DeletedNotes {
  readonly clipId: string;
  readonly meter: string;
  /** Where the log has that. */
  readonly localSequence: number;
  readonly sides: readonly [found: string, left: string];
}

const MOST_KEPT = 100;

/** Kept for as long as there is an undo, which ends with the studio, too. */
export function rememberDeletedNotes(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): void {
  const meter = normalizeHistoryMeter(after.project.timeSignature);
  if (meter !== normalizeHistoryMeter(before.project.timeSignature)) return;
  const { projectId } = after;
  const written = new Set(ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? []));
  const deleted = [...written].flatMap((clipId): DeletedNotes[] => {
    const [found, left] = [before, after].map((side) => findClip(side, clipId)?.ravoscript);
    const hasFewer = found !== undefined && left !== undefined && linesOf(left).length < linesOf(found).length;
    return hasFewer
      ? [{ clipId, meter, localSequence: nextLocalSequence(store, projectId), sides: [found, left] }]
      : [];
  });
  if (deleted.length === 0) return;
  afterCommit(store, () => {
    store.deletedNotes.set(projectId, [...(store.deletedNotes.get(projectId) ?? []), ...deleted].slice(-MOST_KEPT));
  });
}

/**
 * The undo with the notes that others had deleted before its edits changed all the others, and have brought back since: they came
 * back as the others were by then, and go back with them.
 */
export function withReturnedNotes(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: HistoryRestoreRequest,
): HistoryRestoreRequest {
  const { projectId, project } = live;
  const deleted = store.deletedNotes.get(projectId);
  const edit = deleted && request.direction === "undo" && placeOf(store, projectId, request.clientOpIds?.[0]);
  if (!edit) return request;
  const basis = mergeHistorySteps(request.bases);
  const present = normalizeHistoryMeter(project.timeSignature);
  const [before, after] = [{ ...basis.before.clips }, { ...basis.after.clips }];
  let isAsKnown = true;
  for (const { clipId, meter, localSequence, sides } of deleted) {
    const [found, left, now] = [before[clipId], after[clipId], findClip(live, clipId)];
    const isInMeter = [basis.meter?.before, basis.meter?.after, present].every((each) => each === meter);
    if (!isInMeter || localSequence > edit.localSequence || !found || !left || !now) continue;
    const notes = findReturnedNotes(sides, [found.ravoscript, left.ravoscript], now.ravoscript, meter);
    if (notes.length === 0) continue;
    isAsKnown = false;
    before[clipId] = withLines(found, notes, 0);
    after[clipId] = withLines(left, notes, 1);
  }
  if (isAsKnown) return request;
  const sides = { before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  return { ...request, bases: [{ ...basis, ...sides }] };
}

const withLines = (clip: ClipRecord, notes: readonly DeletedNotes["sides"][], side: 0 | 1): ClipRecord => ({
  ...clip,
  ravoscript: [...linesOf(clip.ravoscript), ...notes.map((lines) => lines[side])].join("\n"),
});
