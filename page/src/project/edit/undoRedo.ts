import type { HistoryDirection } from "@corvane/agent";
import { waitForHistoryIdle } from "../core/history/historyGesture.ts";
import { currentHistory, type HistoryEntry, type HistoryScope, type UndoHistory } from "../core/history/undoHistory.ts";
import { runHistoryStep } from "./runHistoryStep.ts";

/** With a scope, only edits of those notes. Ends when it is done. */
export const undoLastChange = (scope?: HistoryScope): Promise<void> => queueHistoryRun("undo", scope);

export const redoLastChange = (scope?: HistoryScope): Promise<void> => queueHistoryRun("redo", scope);

function queueHistoryRun(direction: HistoryDirection, scope: HistoryScope | undefined): Promise<void> {
  const history = currentHistory();
  if (!history) return Promise.resolve();
  // What a gesture that is still open will record belongs to what is to be undone.
  const expectedSteps = waitForHistoryIdle(history).then(() => history.recordedSteps);
  const run = history.queue.then(async () => runHistoryDirection(history, direction, scope, await expectedSteps));
  history.queue = run.catch(() => {});
  return run;
}

/**
 * Ends at once when something was edited since it was asked for: a held key asks faster than a large project can follow,
 * and whoever lets go of it at the right state must not lose what is done then.
 */
async function runHistoryDirection(
  history: UndoHistory,
  direction: HistoryDirection,
  scope: HistoryScope | undefined,
  expectedSteps: number,
): Promise<void> {
  await waitForHistoryIdle(history);
  while (history.recordedSteps === expectedSteps) {
    const entry = findHistoryEntry(history[direction], scope);
    if (!entry || (await runHistoryStep(history, entry, direction)) === "done") return;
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
