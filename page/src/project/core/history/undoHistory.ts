import type { AskedRestore, HistoryDirection, KeptStep } from "@corvane/agent";
import type { HistoryStepBasis } from "@corvane/project-ops";
import { type Chosen, readChosen } from "../../../appState/chosen.ts";
import { currentProjectSession, onProjectSessionChange, type ProjectSession } from "../projectSession.ts";

/** What the user did, as the menu names it. */
export type HistoryLabel = "mixer" | "device" | "note-edit" | "arrangement" | "project" | "meter" | "automation";

/** Whose notes were edited: a clip's, or with null those of the track itself. */
export interface HistoryScope {
  readonly trackId: string;
  readonly clipId: string | null;
}

/** What one press of Undo takes back. */
export interface HistoryEntry {
  readonly label: HistoryLabel;
  readonly scope: HistoryScope | null;
  /** In the order in which they were made. */
  steps: readonly HistoryStep[];
  /** Until it was made. Null while its changes are still being prepared. */
  chosenBefore: Chosen | null;
  /** By the edit itself, or left chosen by it. */
  chosenAfter: Chosen | null;
  /** How many steps had been recorded before it. */
  readonly madeAt: number;
  pending: PendingRestore | null;
  /** What could be redone until this entry was made, for the case that it comes to nothing. Null once it stands. */
  replacedRedo: readonly HistoryEntry[] | null;
  readonly owner?: GestureState;
  /** Its changes are still being prepared. */
  isReserved?: boolean;
  /** If it is a revert of the agent's work: that revert's client operation id. */
  readonly agentRevert?: string;
  /** Its undo had nothing to change, and went on to the entry before it. Its redo comes with that one's. */
  isPassedOver?: boolean;
}

/** The undo or redo of an entry that is under way. If its end isn't known, the very same request is sent again. */
export interface PendingRestore {
  readonly direction: HistoryDirection;
  readonly requestKey: string;
  readonly request: AskedRestore;
  /** The request's steps as the store is asked for them at first: large ones only by their name. */
  readonly named: AskedRestore["bases"];
}

export interface GestureState {
  readonly history: UndoHistory | null;
  readonly label: HistoryLabel;
  readonly scope: HistoryScope | null;
  entry: HistoryEntry | null;
  sealed: boolean;
  discarded: boolean;
  /** How many changes are still to come. */
  reservations: number;
}

/** One change of the project. */
export interface HistoryStep {
  /** The change's client operation id. */
  readonly requestKey: string;
  /** "lost": it is stored, but the store can't say any more what it was. "unknown": the store has to be asked. */
  status: "pending" | "accepted" | "lost" | "unknown";
  basis: HistoryStepBasis | KeptStep | null;
  /** Whether the store can be asked for the basis at any time. */
  isKept?: boolean;
  /** Ends when the change has its outcome. */
  readonly settled: Promise<void>;
}

/** What can be undone and redone in the open project. The last entry of each list is the next. */
export interface UndoHistory {
  readonly session: ProjectSession;
  undo: readonly HistoryEntry[];
  redo: readonly HistoryEntry[];
  /** Gestures that may still make steps. */
  readonly gestures: Set<GestureState>;
  idleWaiters: readonly (() => void)[];
  /** The last of the undo and redo runs that wait for each other. */
  queue: Promise<unknown>;
  /** How many presses of Undo and of Redo haven't had their effect yet. */
  readonly waiting: Record<HistoryDirection, number>;
  /** How many steps were recorded. */
  recordedSteps: number;
  /** How many there were when Redo was last pressed; null once something has been undone since. */
  redoneAt: number | null;
  /** How many waiting presses of Undo an edit has overtaken, and no Redo has taken back yet. */
  droppedUndos: number;
}

let current: UndoHistory | null = null;

export const currentHistory = (): UndoHistory | null => current;

export function historyForSession(session: ProjectSession): UndoHistory | null {
  if (current?.session.sessionId === session.sessionId) return current;
  if (currentProjectSession()?.sessionId !== session.sessionId) return null;
  current = newHistory(session);
  return current;
}

onProjectSessionChange((session) => {
  current = session && newHistory(session);
});

function newHistory(session: ProjectSession): UndoHistory {
  return {
    session,
    undo: [],
    redo: [],
    gestures: new Set(),
    idleWaiters: [],
    queue: Promise.resolve(),
    waiting: { undo: 0, redo: 0 },
    recordedSteps: 0,
    redoneAt: null,
    droppedUndos: 0,
  };
}

type NewEntry = Pick<HistoryEntry, "label" | "scope" | "owner" | "agentRevert">;

export function pushUndoEntry(history: UndoHistory, given: NewEntry): HistoryEntry {
  const entry: HistoryEntry = {
    ...given,
    steps: [],
    chosenBefore: null,
    chosenAfter: null,
    madeAt: history.recordedSteps,
    pending: null,
    replacedRedo: [],
  };
  history.undo = [...history.undo, entry];
  // What was to be redone before this edit still is.
  if (history.waiting.redo === 0) replaceRedo(history, entry);
  return entry;
}

/** For an edit that chooses what it has made only once that is stored. */
export function noteChosenAfter(requestKey: string): void {
  const entry = current?.undo.findLast(({ steps }) => steps.some((step) => step.requestKey === requestKey));
  if (entry) entry.chosenAfter = readChosen();
}

/** Nothing can be redone past an edit. */
function replaceRedo(history: UndoHistory, edit: HistoryEntry): void {
  if (edit.replacedRedo) edit.replacedRedo = [...edit.replacedRedo, ...history.redo];
  history.redo = [];
}

/** Once all presses of Redo have had their effect, for what was edited since the last of them. */
export function settleRedo(history: UndoHistory, recordedSteps: number): void {
  const edit = history.undo.find(({ madeAt }) => madeAt >= recordedSteps);
  if (edit && history.waiting.redo === 0) replaceRedo(history, edit);
}

/** For a press of Redo that waited for an earlier one: it redoes nothing past what was edited between the two. */
export function settleEditsBetweenRedos(history: UndoHistory, recordedSteps: number): void {
  const { redoneAt, undo } = history;
  const edit = redoneAt !== null && undo.find(({ madeAt }) => madeAt >= redoneAt && madeAt < recordedSteps);
  if (edit) replaceRedo(history, edit);
}

/** So many changes can be undone without asking the store. */
export const STEPS_AT_HAND = 100;

/**
 * The texts of a day's edits would fill the memory: what lies further back is asked for when it is undone. Called after
 * each change, it has one step to let go of. An entry may hold hundreds: held arrow keys are undone as one.
 */
export function leaveOldStepToStore({ undo }: UndoHistory): void {
  let newer = STEPS_AT_HAND;
  for (let place = undo.length - 1; place >= 0; place -= 1) {
    const { steps } = undo[place];
    const step = steps.at(-1 - newer);
    if (step) {
      if (step.status === "accepted" && step.isKept) Object.assign(step, { status: "unknown", basis: null });
      return;
    }
    newer -= steps.length;
  }
}

/** Of an entry without steps nothing was stored: what it took from the redo list comes back, if nothing newer stands. */
export function dropHistoryEntry(history: UndoHistory, entry: HistoryEntry): void {
  const place = history.undo.indexOf(entry);
  const next = history.undo[place + 1];
  takeOut(history, entry);
  if (place < 0 || entry.steps.length > 0 || !entry.replacedRedo) return;
  if (!next) history.redo = [...entry.replacedRedo, ...history.redo];
  else if (next.replacedRedo) next.replacedRedo = [...entry.replacedRedo, ...next.replacedRedo];
}

/**
 * Puts an undone entry where it can be redone, and the other way round. What was recorded since the key was pressed came
 * after: it is undone first, and nothing can be redone past it.
 */
export function moveHistoryEntry(
  history: UndoHistory,
  entry: HistoryEntry,
  direction: HistoryDirection,
  recordedSteps: number,
): void {
  takeOut(history, entry);
  const firstNewer = history.undo.findIndex(({ madeAt }) => madeAt >= recordedSteps);
  const newer = history.undo[firstNewer];
  if (direction === "redo") {
    history.undo = history.undo.toSpliced(newer ? firstNewer : history.undo.length, 0, entry);
  } else if (!newer || history.waiting.redo > 0) {
    history.redo = [...history.redo, entry];
  } else if (newer.replacedRedo) {
    newer.replacedRedo = [...newer.replacedRedo, entry];
  }
}

function takeOut(history: UndoHistory, entry: HistoryEntry): void {
  const others = (entries: readonly HistoryEntry[]) => entries.filter((each) => each !== entry);
  history.undo = others(history.undo);
  history.redo = others(history.redo);
  for (const each of history.undo) each.replacedRedo &&= others(each.replacedRedo);
}

export function replaceEntrySteps(
  entry: HistoryEntry,
  step: Pick<HistoryStep, "requestKey" | "basis" | "isKept">,
): void {
  entry.steps = [{ ...step, status: "accepted", settled: Promise.resolve() }];
}
