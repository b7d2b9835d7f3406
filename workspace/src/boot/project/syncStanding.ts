/*
 * Brings the sync status of a project in line with what is stored on the device. A stored conflict
 * context goes first, then queue entries in conflict, from which a context is made, and last the
 * entries given up.
 */
import {
  listOpQueueEntries,
  readProjectConflictContext,
  writeProjectConflictContext,
} from "@corvane/page/project/core";
import { syncStore } from "@corvane/page/project/sync";

/** Shows a conflict as it is stored. Answers whether there is one. */
async function showStoredConflict(projectId: string, signal: AbortSignal): Promise<boolean> {
  const context = await readProjectConflictContext(projectId);
  // After an abort a found conflict is still answered with true, though not shown, so the caller
  // stops there as well.
  if (!context || signal.aborted) return context !== null;
  const { setProjectConflictContext, setProjectSyncStatus } = syncStore.getState();
  setProjectConflictContext(context, projectId);
  setProjectSyncStatus("conflict", context.conflictedClientOpIds.length, projectId);
  return true;
}

/** Shows what an earlier session has left: a conflict, or edits that were given up. */
export async function showSyncStanding(projectId: string, signal: AbortSignal): Promise<void> {
  if (await showStoredConflict(projectId, signal)) return;
  const [conflicts, dead] = await Promise.all([
    listOpQueueEntries(projectId, ["conflict"]),
    listOpQueueEntries(projectId, ["dead"]),
  ]);
  if (signal.aborted) return;
  const [first] = conflicts;
  if (first) {
    // The context is stored first and then shown by reading it back, so a later session finds it
    // too. Three entries in conflict give a count of 3, and the reason is that of the first.
    await writeProjectConflictContext(projectId, {
      conflictedClientOpIds: conflicts.map(({ clientOpId }) => clientOpId),
      reason: first.lastError || "Sync is blocked.",
      occurredAt: Date.now(),
    });
    await showStoredConflict(projectId, signal);
  } else if (dead.length > 0) {
    syncStore.getState().setProjectSyncStatus("dead", dead.length, projectId);
  }
}
