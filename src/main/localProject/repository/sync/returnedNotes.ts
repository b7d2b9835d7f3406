import {
  findReturnedNotes,
  type HistoryRestoreRequest,
  mergeHistorySteps,
  normalizeHistoryMeter,
  notesWrittenBy,
} from "@corvane/agent";
import { type EngineProjectSnapshot, findClip, type ProjectOperation } from "@corvane/project-ops";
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
  readonly sides: TextSides;
}

const MOST_KEPT = 50;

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
  if (basis.meter?.before !== present || basis.meter.after !== present) return request;
  const earlier = deleted.filter(({ localSequence }) => localSequence < edit.localSequence);
  const [before, after] = [{ ...basis.before.clips }, { ...basis.after.clips }];
  for (const clipId of new Set(earlier.map((each) => each.clipId))) {
    const [found, left, now] = [before[clipId], after[clipId], findClip(live, clipId)];
    if (!found || !left || !now) continue;
    const sides = [found.ravoscript, left.ravoscript] as const;
    const [foundText, leftText] = addReturnedNotes(earlier, clipId, sides, now.ravoscript, present);
    before[clipId] = { ...found, ravoscript: foundText };
    after[clipId] = { ...left, ravoscript: leftText };
  }
  const isAsKnown = Object.values(after).every(
    ({ id, ravoscript }) => ravoscript === basis.after.clips[id]?.ravoscript,
  );
  if (isAsKnown) return request;
  const sides = { before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  return { ...request, bases: [{ ...basis, ...sides }] };
}

type TextSides = readonly [found: string, left: string];

/** The sides of an edit of a clip, with the notes that would have been among those that it changed, and are `present` again. */
export function addReturnedNotes(
  deleted: readonly DeletedNotes[],
  clipId: string,
  edit: TextSides,
  present: string,
  meter: string,
): TextSides {
  const deletions = deleted.filter((each) => each.clipId === clipId && each.meter === meter);
  if (deletions.length === 0) return edit;
  const notes = findReturnedNotes(
    deletions.map(({ sides }) => sides),
    edit,
    present,
    meter,
  );
  const withNotes = (side: 0 | 1) => [...linesOf(edit[side]), ...notes.map((lines) => lines[side])].join("\n");
  return notes.length > 0 ? [withNotes(0), withNotes(1)] : edit;
}
