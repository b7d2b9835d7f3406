import type { KeptStep } from "@corvane/agent";
import type { HistoryStepBasis } from "@corvane/project-ops";
import { readChosen } from "../../../appState/chosen.ts";
import type { ProjectSession } from "../projectSession.ts";
import { publishHistoryAvailability, recomputeHistoryAvailability } from "./historyAvailability.ts";
import { gestureStateOf, type HistoryGesture, isGestureActive } from "./historyGesture.ts";
import {
  dropHistoryEntry,
  type HistoryEntry,
  type HistoryLabel,
  type HistoryScope,
  type HistoryStep,
  historyForSession,
  leaveOldStepToStore,
  pushUndoEntry,
  type UndoHistory,
} from "./undoHistory.ts";

/** Where a change goes in the undo history. */
export interface HistoryOptions {
  readonly label: HistoryLabel;
  readonly scope?: HistoryScope | null;
  readonly gesture?: HistoryGesture;
  readonly agentRevert?: string;
}

/** What became of a change, as far as undoing it goes. */
export type HistoryOutcome =
  | { readonly status: "accepted"; readonly step: HistoryStepBasis | KeptStep | null; readonly isStepKept?: boolean }
  | { readonly status: "rejected" | "unknown" };

/** Notes that a change is being made. Answers how to say what became of it; null when no history is kept for it. */
export function recordHistoryStep(
  session: ProjectSession,
  requestKey: string,
  options: HistoryOptions,
): ((outcome: HistoryOutcome) => void) | null {
  const history = historyForSession(session);
  if (!history) return null;
  const { undo, redo } = history;
  const gesture = options.gesture && gestureStateOf(options.gesture);
  const gestureEntry = gesture?.entry;
  const entry = entryForHistoryRequest(history, options);
  if (!entry) return null;

  const { promise: settled, resolve: complete } = Promise.withResolvers<void>();
  const step: HistoryStep = { requestKey, status: "pending", basis: null, settled };
  entry.steps = [...entry.steps, step];
  entry.chosenBefore ??= readChosen();
  // What an edit makes, it chooses at once. Nobody can have chosen anything else by then.
  queueMicrotask(() => {
    entry.chosenAfter = readChosen();
  });
  try {
    publishHistoryAvailability();
  } catch (error) {
    removeStep(entry, step);
    Object.assign(history, { undo, redo });
    if (gesture && gestureEntry !== undefined) gesture.entry = gestureEntry;
    recomputeHistoryAvailability();
    complete();
    throw error;
  }
  // What was prepared while its place was reserved was done then, and overtakes no undo that was pressed since.
  if (!entry.isReserved) history.recordedSteps += 1;

  let isOpen = true;
  return (outcome) => {
    if (!isOpen) return;
    isOpen = false;
    try {
      settleHistoryStep(history, entry, step, outcome);
    } finally {
      complete();
    }
  };
}

function entryForHistoryRequest(
  history: UndoHistory,
  { label, scope = null, gesture: handle, agentRevert }: HistoryOptions,
): HistoryEntry | null {
  const gesture = handle && gestureStateOf(handle);
  if (gesture?.history === history) {
    if (gesture.discarded) return null;
    if (!gesture.entry) {
      // The gesture may have begun before there was a clip.
      const place = gesture.scope?.clipId === null && scope ? scope : gesture.scope;
      gesture.entry = pushUndoEntry(history, { label: gesture.label, scope: place, owner: gesture });
    }
    if (history.undo.includes(gesture.entry)) return gesture.entry;
  }
  return pushUndoEntry(history, { label, scope, ...(agentRevert && { agentRevert }) });
}

function settleHistoryStep(
  history: UndoHistory,
  entry: HistoryEntry,
  step: HistoryStep,
  outcome: HistoryOutcome,
): void {
  if (outcome.status === "accepted") {
    step.status = outcome.step ? "accepted" : "lost";
    step.basis = outcome.step;
    step.isKept = outcome.isStepKept;
    leaveOldStepToStore(history);
    entry.replacedRedo = null;
  } else if (outcome.status === "unknown") {
    step.status = "unknown";
  } else {
    removeStep(entry, step);
    const mayGrow = entry.owner && isGestureActive(entry.owner);
    if (entry.steps.length === 0 && !mayGrow) dropHistoryEntry(history, entry);
  }
  publishHistoryAvailability();
}

function removeStep(entry: HistoryEntry, step: HistoryStep): void {
  entry.steps = entry.steps.filter((each) => each !== step);
}
