import { getAuthenticatedUserId } from "../../../session/authenticatedUser.ts";
import { isCloudOutboxDrainable } from "../../core/catalog/catalogClient.ts";
import { getLocalProjectBridge, requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { ACTIVE_OUTBOX_STATES, type OpQueueEntry } from "../../core/store/opQueueEntry.ts";
import { getOpQueueStore, readProjectConflictContext } from "../../core/store/opQueueStore.ts";
import { isCloudCopyLost } from "../coordinator/newerLocalCopy.ts";

/** Whether the project's edits are the signed-in user's to send, and have a place on the hosted service. */
export async function isCloudDrainEnabled(projectId: string): Promise<boolean> {
  const bridge = getLocalProjectBridge();
  return !bridge || isCloudOutboxDrainable(await bridge.getCatalogProject(projectId));
}

export const canSendFor = async (projectId: string): Promise<boolean> =>
  getAuthenticatedUserId() !== null && (await isCloudDrainEnabled(projectId));

/** Asks for these entries only: the whole outbox may be long, and this is asked before every edit that is sent. */
export async function hasConflictedEntries(projectId: string): Promise<boolean> {
  return (await requireLocalProjectBridge().listOutboxEntries(projectId, ["conflict"])).length > 0;
}

/**
 * Whether nothing may be sent until a conflict is settled, or the service's history is repaired. Nor does it take anything
 * for a project that was deleted there.
 */
export async function hasDurableBlock(projectId: string): Promise<boolean> {
  if (await hasConflictedEntries(projectId)) return true;
  const context = await readProjectConflictContext(projectId);
  return context?.syncBlocked !== undefined || isCloudCopyLost(context);
}

/** The entry as the store has it. Null once it has been confirmed, dropped or given up, by whichever way. */
export async function findWaitingEntry({
  projectId,
  clientOpId,
}: Pick<OpQueueEntry, "projectId" | "clientOpId">): Promise<OpQueueEntry | null> {
  const waiting = await getOpQueueStore().listByProject(projectId, ACTIVE_OUTBOX_STATES);
  return waiting.find((entry) => entry.clientOpId === clientOpId) ?? null;
}
