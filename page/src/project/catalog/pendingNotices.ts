/*
 * Builds the notices for work that still has to reach the hosted service, and puts given-up
 * operations back in the queue. The two notices differ just in their words and share one builder.
 */
import { getOpQueueStore } from "../core/store/opQueueStore.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";

/** Says that something done here still waits for the hosted service. */
export interface PendingNotice {
  readonly count: number;
  readonly label: string;
  readonly tooltip: string;
  readonly showRetry: true;
}

export const chatSyncPendingNotice = (count: number): PendingNotice | null =>
  pendingNotice(
    count,
    "Chat sync pending",
    "Some chat changes are saved locally and will sync when you are back online.",
    "change",
  );

export const cloudDeletePendingNotice = (count: number): PendingNotice | null =>
  pendingNotice(
    count,
    "Cloud delete pending",
    "This project was removed locally; the cloud copy will be deleted when you are back online.",
    "delete",
  );

function pendingNotice(count: number, label: string, text: string, unit: string): PendingNotice | null {
  // Nothing pending means no notice, so callers have to handle null.
  if (count <= 0) return null;
  // A count of 1 ends in "(1 pending change).", a count of 3 in "(3 pending changes).".
  const tooltip = `${text} (${count} pending ${unit}${count === 1 ? "" : "s"}).`;
  return { count, label, tooltip, showRetry: true };
}

/** Takes up again what the project gave up to send. */
export async function retryDeadOperations(projectId: string): Promise<void> {
  const store = getOpQueueStore();
  // One after the other, and all before the project is resumed below, so that the sync finds them
  // pending. If one reset fails, the project isn't resumed.
  for (const { clientOpId } of await store.listByProject(projectId, ["dead"])) await store.resetToPending(clientOpId);
  getProjectSyncCoordinator().resumeProject(projectId);
}
