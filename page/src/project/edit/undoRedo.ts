import type { HistoryDirection } from "@corvane/agent";
import { holdWindow } from "../../desktop/index.ts";
import { onHistoryAvailability, publishHistoryAvailability } from "../core/history/historyAvailability.ts";
import { waitForHistoryIdle } from "../core/history/historyGesture.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import {
  currentHistory,
  type HistoryEntry,
  type HistoryScope,
  settleEditsBetweenRedos,
  settleRedo,
  type UndoHistory,
} from "../core/history/undoHistory.ts";
import { type HistoryPress, isStillWanted, runHistoryStep } from "./runHistoryStep.ts";

/** With a scope, only edits of those notes. Ends when it is done. */
export const undoLastChange = (scope?: HistoryScope): Promise<void> => queueHistoryRun("undo", scope);

export const redoLastChange = (scope?: HistoryScope): Promise<void> => queueHistoryRun("redo", scope);

/** Whether an undo or redo is under way. A held key waits for it, or the song would go on changing after its release. */
export function isRestoringHistory(): boolean {
  const { undo, redo } = currentHistory()?.waiting ?? { undo: 0, redo: 0 };
  return undo + redo > 0;
}

/** The entries that presses of Undo have been spent on. */
const takenBack = new WeakSet<HistoryEntry>();

function queueHistoryRun(direction: HistoryDirection, scope: HistoryScope | undefined): Promise<void> {
  const history = currentHistory();
  if (!history) return Promise.resolve();
  const release = holdWindow("edit");
  history.waiting[direction] += 1;
  publishHistoryAvailability();
  // What a gesture that is still open will record belongs to what is to be undone.
  const stepsAtPress =
    history.gestures.size === 0 ? history.recordedSteps : waitForHistoryIdle(history).then(() => history.recordedSteps);
  const isRefused = direction === "undo" ? watchLatestEdit(history, scope) : async () => false;
  const run = history.queue.then(async () => {
    const recordedSteps = await stepsAtPress;
    if (direction === "redo") settleEditsBetweenRedos(history, recordedSteps);
    history.redoneAt = direction === "redo" ? recordedSteps : null;
    try {
      if (await isRefused(recordedSteps)) history.droppedUndos += 1;
      else await runHistoryDirection(history, { direction, recordedSteps }, scope);
    } finally {
      history.waiting[direction] -= 1;
      if (history.waiting.undo + history.waiting.redo === 0) history.droppedUndos = 0;
      settleRedo(history, recordedSteps);
      publishHistoryAvailability();
    }
  });
  history.queue = run.catch(() => {}).finally(release);
  return run;
}

/**
 * What an undo is pressed for may be refused while that waits. The edit before it isn't meant then, unless by the next
 * press.
 */
function watchLatestEdit(
  history: UndoHistory,
  scope: HistoryScope | undefined,
): (recordedSteps: number) => Promise<boolean> {
  const { undo } = history;
  const gestures = [...history.gestures];
  return async (recordedSteps) => {
    const entries = [...undo, ...gestures.flatMap(({ entry }) => entry ?? [])]
      .filter((entry) => !takenBack.has(entry) || history.undo.includes(entry))
      .toSorted((one, other) => one.madeAt - other.madeAt);
    const latest = findHistoryEntry(entries, scope);
    if (!latest) return false;
    await whenSettled(history, latest, recordedSteps);
    if (latest.steps.length > 0) return false;
    takenBack.add(latest);
    return true;
  };
}

/** Who sees nothing happen presses again, and would take back the edit before as well. */
const LONGEST_SILENCE_MS = 1000;
const WAITING = "What you did last is still being saved. It is undone as soon as it is there.";
const OVERTAKEN = "You went on editing before your last Undo could be done, so it was left out.";

/** The sound of a take is saved for seconds. Whoever goes on editing meanwhile waits for it no longer. */
async function whenSettled(history: UndoHistory, { steps }: HistoryEntry, recordedSteps: number): Promise<void> {
  const { promise: isOvertaken, resolve } = Promise.withResolvers<void>();
  const look = () => history.recordedSteps !== recordedSteps && resolve();
  const stopLooking = onHistoryAvailability(look);
  look();
  const telling = setTimeout(postHistoryNotice, LONGEST_SILENCE_MS, { type: "info", message: WAITING });
  await Promise.race([Promise.all(steps.map(({ settled }) => settled)), isOvertaken]);
  clearTimeout(telling);
  stopLooking();
}

async function runHistoryDirection(
  history: UndoHistory,
  press: HistoryPress,
  scope: HistoryScope | undefined,
): Promise<void> {
  await waitForHistoryIdle(history);
  if (press.direction === "redo" && history.droppedUndos > 0) {
    history.droppedUndos -= 1;
    return;
  }
  // Pressed after the edit that has overtaken others: the next redo takes back this one.
  if (press.direction === "undo" && isStillWanted(history, press)) history.droppedUndos = 0;
  while (isStillWanted(history, press)) {
    const older = history[press.direction].filter(({ madeAt }) => madeAt < press.recordedSteps);
    const entry = findHistoryEntry(older, scope);
    if (entry && press.direction === "undo") takenBack.add(entry);
    const end = entry ? await runHistoryStep(history, entry, press) : "done";
    if (end === "done" && entry && press.direction === "redo") await redoPassedOver(history, press);
    if (end === "done") return;
    if (end === "failed") break;
  }
  if (press.direction === "redo") return;
  history.droppedUndos += 1;
  const { undo, redo } = history.waiting;
  // Once for several presses, and not for one that a redo takes back anyway.
  const isLast = undo === 1 && redo === 0;
  if (isLast && !isStillWanted(history, press)) postHistoryNotice({ type: "info", message: OVERTAKEN });
}

/** What an undo had passed over on its way to the entry that was just redone. */
async function redoPassedOver(history: UndoHistory, press: HistoryPress): Promise<void> {
  for (let entry = history.redo.at(-1); entry?.isPassedOver; entry = history.redo.at(-1)) {
    if ((await runHistoryStep(history, entry, press)) !== "skip") return;
  }
}

/** The newest; with a scope, the newest edit of those notes. */
function findHistoryEntry(entries: readonly HistoryEntry[], scope: HistoryScope | undefined): HistoryEntry | undefined {
  if (!scope) return entries.at(-1);
  return entries.findLast((entry) => {
    if (entry.label !== "note-edit" || !entry.scope) return false;
    if (scope.clipId) return entry.scope.clipId === scope.clipId;
    return entry.scope.trackId === scope.trackId && entry.scope.clipId === null;
  });
}
