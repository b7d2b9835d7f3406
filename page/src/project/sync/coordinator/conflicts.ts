import type { ConflictContext } from "@corvane/agent";
import { buildEngineProjectSnapshot } from "@corvane/project-ops";
import { describeApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { ACTIVE_OUTBOX_STATES } from "../../core/store/opQueueEntry.ts";
import { hasConflictedEntries } from "../outbox/cloudOutbox.ts";
import type { SyncConflict } from "../outbox/outboxDrainWorker.ts";
import { saysStoreIsFull } from "../outbox/sendFailure.ts";
import { CLOUD_COPY_IS_GONE } from "./newerLocalCopy.ts";
import { cloudSnapshotIfReachable, type ProjectSync } from "./projectSync.ts";

/** Keeps what is known of a conflict for the user, who has to settle it, and tells of it. */
export async function recordConflict(
  { store, worker, conflictContexts }: ProjectSync,
  { projectId, clientOpId, snapshot, reason }: SyncConflict,
): Promise<void> {
  const project = await worker.fetchProjectForConflict(projectId);
  const known = await store.getConflictContext(projectId);
  const context: ConflictContext = {
    ...known,
    ...(snapshot && { snapshot: buildEngineProjectSnapshot(snapshot, project ?? snapshot.project) }),
    ...(project && { project }),
    conflictedClientOpIds: [...new Set([...(known?.conflictedClientOpIds ?? []), clientOpId])],
    reason,
    occurredAt: Date.now(),
  };
  await store.setConflictContext(projectId, context);
  conflictContexts.emit({ projectId, context });
}

/** Edits that wait don't fit what others have made; the store has already set them aside. */
export async function handleReplayConflict(
  sync: ProjectSync,
  projectId: string,
  context: ConflictContext,
): Promise<void> {
  await sync.store.setConflictContext(projectId, context);
  sync.worker.pauseProject(projectId);
  await announceConflict(sync, projectId, context);
}

/** Tells of the conflict as it is stored, which may say more than what has just come up. */
export async function announceConflict(
  { store, conflictContexts }: ProjectSync,
  projectId: string,
  fallback?: ConflictContext,
): Promise<void> {
  const context = (await store.getConflictContext(projectId)) ?? fallback;
  if (context) conflictContexts.emit({ projectId, context });
}

/** "Synced" would promise a copy that the service hasn't got. */
export async function reportLostCloudCopy(sync: ProjectSync, projectId: string, reason: string): Promise<void> {
  const context = { conflictedClientOpIds: [], reason, occurredAt: Date.now() };
  await sync.store.setConflictContext(projectId, context);
  sync.worker.pauseProject(projectId);
  await announceConflict(sync, projectId, context);
}

/** Whether the service has the project no more, of which it may have told while there was no connection. Then the user hears of it. */
export async function tellIfCloudCopyIsGone(sync: ProjectSync, projectId: string): Promise<boolean> {
  try {
    await getAgentApiService().getProject(projectId);
    return false;
  } catch (error) {
    if (describeApiError(error).status !== 404) return false;
  }
  await reportLostCloudCopy(sync, projectId, CLOUD_COPY_IS_GONE);
  return true;
}

/** Others' changes can't be taken in. The first edit that waits takes the blame; without one, that is a failure. */
export async function handleRemoteApplyConflict(sync: ProjectSync, projectId: string, error: unknown): Promise<void> {
  const { cloud, store, worker } = sync;
  const [blamed] = await store.listByProject(projectId, ACTIVE_OUTBOX_STATES);
  const reason = errorMessageOf(error, "The cloud's changes could not be applied");
  if (!blamed || saysStoreIsFull(reason)) throw error;
  const { clientOpId } = blamed;
  await store.markConflict(clientOpId, reason);
  sync.resolveEntry(clientOpId, "conflict");
  worker.pauseProject(projectId);
  const snapshot = await cloudSnapshotIfReachable(cloud, projectId);
  await recordConflict(sync, { projectId, clientOpId, snapshot, reason });
}

/** Goes on by itself once the service turns out to have all edits that were in conflict. */
export async function resumeAfterResolvedConflict(sync: ProjectSync, projectId: string): Promise<void> {
  if (await hasConflictedEntries(projectId)) return;
  await sync.store.clearConflict(projectId);
  sync.conflictsResolved.emit(projectId);
  sync.worker.resumeProject(projectId);
}
