import { currentProjectSession } from "../projectSession.ts";
import { publishHistoryAvailability } from "./historyAvailability.ts";
import {
  currentHistory,
  dropHistoryEntry,
  type GestureState,
  type HistoryLabel,
  type HistoryScope,
  historyForSession,
  type UndoHistory,
} from "./undoHistory.ts";

/** One interaction whose changes are undone as one: a drag, a burst of edits. */
export interface HistoryGesture {
  readonly label: HistoryLabel;
  readonly scope: HistoryScope | null;
  /** Keeps the gesture open for a change that is still to come, until what it answers is called. */
  reserve(): () => void;
  /** Ends the gesture. What comes late still joins it, unless it is discarded. */
  seal(discard?: boolean): void;
}

const states = new WeakMap<HistoryGesture, GestureState>();

export const gestureStateOf = (gesture: HistoryGesture): GestureState | undefined => states.get(gesture);

export const isGestureActive = ({ sealed, reservations }: GestureState): boolean => !sealed || reservations > 0;

export function beginHistoryGesture(label: HistoryLabel, scope: HistoryScope | null = null): HistoryGesture {
  const session = currentProjectSession();
  const history = session && historyForSession(session);
  const state: GestureState = {
    history,
    label,
    scope,
    entry: null,
    sealed: false,
    discarded: false,
    reservations: 0,
  };
  history?.gestures.add(state);
  const gesture: HistoryGesture = {
    label,
    scope,
    reserve() {
      state.reservations += 1;
      history?.gestures.add(state);
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        state.reservations -= 1;
        if (history) settleHistoryGestures(history);
      };
    },
    seal(discard = false) {
      if (state.sealed) return;
      state.sealed = true;
      state.discarded = discard;
      if (!history) return;
      if (discard && state.entry) dropHistoryEntry(history, state.entry);
      settleHistoryGestures(history);
    },
  };
  states.set(gesture, state);
  return gesture;
}

/** Whether it is what Undo would take back. */
export function isNextToUndo(gesture: HistoryGesture): boolean {
  const { history, entry } = states.get(gesture)!;
  return entry !== null && history === currentHistory() && history?.undo.at(-1) === entry;
}

/**
 * Whether what is done now can be undone together with the gesture: nothing else has been done since, nor undone. What is
 * still being prepared, such as automation that is recorded beside a take, isn't done yet.
 */
export function isNewestGesture(gesture: HistoryGesture): boolean {
  const { history, entry, discarded } = states.get(gesture)!;
  if (!history || history !== currentHistory() || discarded || !entry) return false;
  const newest = history.undo.findLast((each) => each === entry || !each.isReserved);
  return newest === entry && entry.pending === null && history.redo.length === 0;
}

/** Whether it has changed something, or may still do so, and isn't undone. */
export function isGestureStanding(gesture: HistoryGesture): boolean {
  const state = states.get(gesture)!;
  const { history, entry } = state;
  if (!entry) return isGestureActive(state);
  // An undo that is still being stored is shown already.
  return history?.undo.includes(entry) === true && entry.pending?.direction !== "undo";
}

/** Lets go of the gestures that have ended, and wakes who waited for that. */
export function settleHistoryGestures(history: UndoHistory): void {
  for (const gesture of history.gestures) {
    if (isGestureActive(gesture)) continue;
    history.gestures.delete(gesture);
    if (gesture.entry?.steps.length === 0) dropHistoryEntry(history, gesture.entry);
  }
  if (history.gestures.size === 0) {
    const waiters = history.idleWaiters;
    history.idleWaiters = [];
    for (const wake of waiters) wake();
  }
  publishHistoryAvailability();
}

/** Ends when no gesture can still add to what would be undone. */
export function waitForHistoryIdle(history: UndoHistory): Promise<void> {
  if (history.gestures.size === 0) return Promise.resolve();
  return new Promise((resolve) => {
    history.idleWaiters = [...history.idleWaiters, resolve];
  });
}
