import {
  findLastStanding,
  type HistoryRestoreRequest,
  mergeEarlierChanges,
  mergeHistorySteps,
  mergeNotes,
  type NotesEdit,
  normalizeHistoryMeter,
  notesWithout,
  notesWrittenBy,
  withNotes,
} from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  selectById,
  valuesEqual,
} from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { readNotesMade, setsMeter } from "./carriedNotes.ts";
import { entriesTakenBack, findSharedEntry, type SharedEntry, takenBackReader } from "./carriedSteps.ts";
import { linesOf } from "./noteLines.ts";
import { readBroughtBack } from "./notesBroughtBack.ts";

/** An edit of a clip's notes that the service has. */
export interface ConfirmedNotes extends NotesEdit {
  readonly clipId: string;
  readonly meter: string;
  readonly revision: number;
  readonly isOwn: boolean;
  /** Of an undo or redo, the edit that it is about. */
  readonly named: readonly string[];
}

const MOST_KEPT = 100;

export function withNotesEdit(
  earlier: readonly ConfirmedNotes[],
  [before, after]: readonly [EngineProjectSnapshot, EngineProjectSnapshot],
  ops: readonly ProjectOperation[],
  taken: Pick<ConfirmedNotes, "id" | "revision" | "isOwn" | "takesBack">,
): readonly ConfirmedNotes[] {
  const meter = normalizeHistoryMeter(after.project.timeSignature);
  // Texts of two meters can't be put on top of each other.
  if (meter !== normalizeHistoryMeter(before.project.timeSignature)) return earlier;
  const written = ops.flatMap((op) => notesWrittenBy(op) ?? []);
  const clipIds = new Set(written.flatMap(({ clipId }) => clipId ?? []));
  const edits = [...clipIds].flatMap((clipId): ConfirmedNotes[] => {
    const texts = written.flatMap((each) => (each.clipId === clipId ? each.text : []));
    const [was, is] = [before, after].map((side) => findClip(side, clipId));
    if (!was || !is) return [];
    const [found, left] = [was.ravoscript, is.ravoscript];
    const isJoined = ops.some(({ type }) => type === "clip.delete") && is.lengthBeats > was.lengthBeats;
    if (isJoined && replacesNotes(found, left)) return [];
    const known = earlier.filter((edit) => edit.clipId === clipId);
    const broughtBack = readBroughtBack(ops, clipId);
    const takesBack = taken.isOwn
      ? taken.takesBack
      : broughtBack
        ? []
        : findTakenBack(known, found, texts, taken.takesBack);
    const edit = { ...taken, takesBack, named: taken.takesBack, clipId, meter, found, left };
    return [broughtBack ? { ...edit, broughtBack } : edit];
  });
  return [...earlier, ...edits].slice(-MOST_KEPT);
}

/**
 * Parts that are joined again each bring their own notes. Where these take the place of others, that is no change that could be put on
 * top of another text: it would be taken for one of their pitch.
 */
function replacesNotes(found: string, left: string): boolean {
  const [old, present] = [new Set(linesOf(found)), new Set(linesOf(left))];
  return !old.isSubsetOf(present) && !present.isSubsetOf(old);
}

/**
 * What another's edit takes back: what it names, if it leaves what that had found, or those that it goes back to step by step
 * before it writes its own text (`writeTakenBack`). Of more than it has room for, it names the first, which comes last. What names
 * none is an edit like any other, as is all that others change back by hand.
 */
function findTakenBack(
  earlier: readonly ConfirmedNotes[],
  found: string,
  texts: readonly string[],
  named: readonly string[],
): readonly string[] {
  const theirs = earlier.filter(({ isOwn }) => !isOwn);
  const about = theirs.filter((edit) => named.includes(edit.id) || edit.named.some((id) => named.includes(id)));
  const last = findLastStanding(earlier);
  // The next undo of what was done again takes back that.
  const meant = about.at(-1);
  if (texts.length === 1) {
    const isLast = meant && earlier.lastIndexOf(last!) <= earlier.indexOf(meant);
    return isLast && meant.found === texts[0] && meant.found !== found ? [meant.id] : [];
  }
  // An undone turn of the agent, or a gesture: two of its edits may have found the same.
  const latest = (name: string) => about.findLast(({ id, named }) => id === name || named.includes(name))?.id ?? [];
  if (named.length > 1 && about.length > 0) return [...new Set(named.flatMap(latest))];
  // Each just once: key presses that came to nothing have found the same as their undo. A third person's edit may have, too.
  const left = new Set([...about.toReversed(), ...theirs.toReversed()].filter((edit) => edit !== meant));
  const steps = texts.slice(0, -1).map((text) => {
    const step = [...left].find((edit) => edit.found === text);
    if (step) left.delete(step);
    return step?.id;
  });
  const first = (named.length > 0 && meant?.id) || steps.at(-1);
  // Some were never sent, but not the first of them.
  return first ? [...steps.slice(0, -1).filter((id) => id !== undefined), first] : [];
}

/** An entry that waits, with the ids of those that it takes back. */
interface WaitingNotes extends Pick<NotesEdit, "id" | "takesBack"> {
  readonly ops: readonly ProjectOperation[];
}

interface NotesTakenBack {
  readonly clip: ClipRecord;
  readonly text: string;
  /** What is to be written before that, so that others know what is taken back. */
  readonly steps: readonly string[];
  /** The clip has the same notes as before. */
  readonly isSame: boolean;
  /** That is so since what was changed has been deleted or changed since, and not back to what it was. */
  readonly isLost: boolean;
  /** Others had changed the same before: without their edit, it has done something after all. */
  readonly isShared: boolean;
}

/**
 * The notes that the clip would have without the `undone` entries, with the waiting ones on top of the confirmed snapshot. Nothing
 * where not all of its history since is known.
 */
export function takeNotesBack(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  waiting: readonly WaitingNotes[],
  undone: readonly string[],
  clip: ClipRecord,
  partsOf: (edit: NotesEdit, clipId: string) => readonly NotesEdit[] = (edit) => [edit],
): NotesTakenBack | undefined {
  const meter = normalizeHistoryMeter(confirmed.project.timeSignature);
  if (waiting.some(({ ops }) => ops.some(setsMeter))) return undefined;
  const earlier = store.confirmedNotes.get(confirmed.projectId)?.filter(({ clipId }) => clipId === clip.id) ?? [];
  let present = findClip(confirmed, clip.id)?.ravoscript;
  const gap = earlier.findLastIndex((edit, index) => {
    return edit.meter !== meter || edit.left !== (earlier[index + 1]?.found ?? present);
  });
  const written: NotesEdit[] = earlier.slice(gap + 1);
  for (const { id, ops, takesBack } of waiting) {
    const left = ops.flatMap((op) => notesWrittenBy(op) ?? []).findLast(({ clipId }) => clipId === clip.id)?.text;
    if (left === undefined) continue;
    const broughtBack = readBroughtBack(ops, clip.id);
    if (present !== undefined)
      written.push({ id, found: present, left, takesBack, ...(broughtBack && { broughtBack }) });
    present = left;
  }
  const known = new Set(written.map(({ id }) => id));
  const unknown = undone.filter((id) => !known.has(id));
  if (unknown.length < undone.length && haveWrittenIn(store, unknown, clip.id)) return undefined;
  const edits = written.flatMap((edit) => partsOf(edit, clip.id));
  const without = present === clip.ravoscript ? notesWithout(edits, undone, meter) : undefined;
  if (without === undefined || present === undefined) return undefined;
  const text = haveSameLines(without, present) ? present : without;
  const own = edits.filter(({ id }) => undone.includes(id)).reverse();
  const isSame = text === present;
  const isLost = isSame && own.some(({ found, left }) => found !== text || found === left);
  const isPlain = own.length === 1 && own[0] === findLastStanding(edits) && own[0]!.found === text && !isSame;
  const isShared = own.some(({ found, left }) => found === left);
  return { clip, text, isSame, isLost, isShared, steps: isPlain ? [] : own.map(({ found }) => found) };
}

/**
 * Whether entries that the clip's history doesn't hold have written notes there, such as the one that has brought it back. Without
 * the undo of its last notes, but with itself, these would be there again.
 */
function haveWrittenIn(store: LocalProjectStore, entryIds: readonly string[], clipId: string): boolean {
  const query = statement<{ ops: string }>(
    store,
    "SELECT ops_json AS ops FROM project_operation_log WHERE id = ? AND remote_revision IS NOT NULL",
  );
  return entryIds.some((id) => {
    const ops: readonly ProjectOperation[] = JSON.parse(query.get(id)?.ops ?? "[]");
    return ops.some((op) => notesWrittenBy(op)?.clipId === clipId);
  });
}

const haveSameLines = (one: string, other: string): boolean =>
  valuesEqual(linesOf(one).toSorted(), linesOf(other).toSorted());

/** The operation with the clip's notes, behind what tells others what is taken back. */
export const writeTakenBack = (
  { clip, text, steps }: NotesTakenBack,
  op: ProjectOperation,
): readonly ProjectOperation[] => [...steps.map((step) => writeNotes(clip.id, step)), withNotes(op, text)];

const writeNotes = (clipId: string, ravoscript: string): ProjectOperation => {
  return { type: "clip.content.replace", clipId, ravoscript };
};

/**
 * For an undo of only the latest edits of an entry. The earlier ones stay as they came to be on what others had written by then:
 * raised notes that they had replaced were never raised there, and mustn't be lowered.
 */
function withoutEndOf({ entry, undos }: SharedEntry, { bases }: HistoryRestoreRequest) {
  const made = readNotesMade(entry.metadata);
  const { before, meter } = mergeHistorySteps(bases);
  const meters = new Set([made?.meter, meter].flatMap((each) => [each?.before, each?.after]));
  if (!made || meters.size > 1) return undefined;
  const partsOf = (edit: NotesEdit, clipId: string): readonly NotesEdit[] => {
    const texts = [made.before[clipId], before.clips[clipId], made.after[clipId]].map((clip) => clip?.ravoscript);
    const [found, kept, last] = texts;
    if (edit.id !== entry.id || found === undefined || kept === undefined || last === undefined) return [edit];
    const takenBackTo = (text: string) => mergeNotes(last, edit.left, text, made.meter.after, { takesBack: "theirs" });
    // Where all of it came about, others may by chance have made the same change as the earlier edits alone.
    const isWhole = haveSameLines(takenBackTo(found), edit.found);
    const left = isWhole
      ? takenBackTo(kept)
      : mergeEarlierChanges(found, kept, last, edit.found, edit.left, made.meter.after);
    return [
      { ...edit, id: `${edit.id} kept`, left },
      { id: edit.id, found: left, left: edit.left, takesBack: [] },
    ];
  };
  return { undone: [entry.id, ...undos], found: made.before, partsOf };
}

interface StepWithoutUndone {
  readonly step: HistoryRestoreRequest;
  readonly taken: readonly NotesTakenBack[];
}

/** The undo or redo with the notes that its clips would have, had what it takes back never been made. */
export function withNotesWithout(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  step: HistoryRestoreRequest,
): StepWithoutUndone {
  const { projectId } = live;
  const ofOthers = store.confirmedNotes.get(projectId)?.filter(({ isOwn }) => !isOwn) ?? [];
  if (ofOthers.length === 0) return { step, taken: [] };
  const entries = entriesTakenBack(store, projectId, step.clientOpIds);
  const shared = entries.length === 0 ? findSharedEntry(store, projectId, step.clientOpIds) : undefined;
  const end = shared && withoutEndOf(shared, step);
  const undone = end?.undone ?? entries;
  if (undone.length === 0) return { step, taken: [] };
  const basis = mergeHistorySteps(step.bases);
  const isUndo = step.direction === "undo";
  const [from, to] = isUndo ? [basis.after.clips, basis.before.clips] : [basis.before.clips, basis.after.clips];
  const ids = new Set(ofOthers.flatMap(({ clipId }) => (from[clipId] && to[clipId] ? clipId : [])));
  if (ids.size === 0) return { step, taken: [] };
  const { confirmedSnapshot: confirmed } = requireProjectState(store, projectId);
  const takenBackBy = takenBackReader(store);
  const waiting = loadPendingOperationsForFold(store, projectId).map(({ id, ops }) => {
    return { id, ops, takesBack: takenBackBy(id) };
  });
  const taken = selectById(live.clips, [...ids]).flatMap((clip) => {
    if (end && !end.found[clip.id]) return [];
    const own = takeNotesBack(store, confirmed, waiting, undone, clip, end?.partsOf);
    // To others, an entry stands as long as any of its edits does.
    return own ? { ...own, ...(end && { steps: [] }) } : [];
  });
  if (taken.length === 0) return { step, taken };
  const side = (clips: typeof from, textOf: (each: NotesTakenBack) => string) => {
    const written = taken.map((each) => [each.clip.id, { ...clips[each.clip.id]!, ravoscript: textOf(each) }]);
    return { ...clips, ...Object.fromEntries(written) };
  };
  const [left, reached] = [side(from, ({ clip }) => clip.ravoscript), side(to, ({ text }) => text)];
  const [before, after] = isUndo ? [reached, left] : [left, reached];
  const sides = { before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  return { step: { ...step, bases: [{ ...basis, ...sides }] }, taken };
}

/**
 * The planned operations, so that others know what they take back, also where that can't be seen: when they bring back what they
 * have deleted since, it comes without it.
 */
export function tellTakenBack(
  ops: readonly ProjectOperation[],
  taken: readonly NotesTakenBack[],
): readonly ProjectOperation[] {
  const unseen = taken.flatMap(({ clip, text, isSame }) => (isSame ? writeNotes(clip.id, text) : []));
  return [...ops, ...unseen].flatMap((op) => {
    const clipId = notesWrittenBy(op)?.clipId;
    const own = taken.find(({ clip }) => clip.id === clipId);
    return own ? writeTakenBack(own, op) : [op];
  });
}
