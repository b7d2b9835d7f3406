import { describeApiError } from "../../../api/agentApiError.ts";
import { refreshWorkingProjection } from "../../core/adoption/adoptTransition.ts";
import { seedProjectSnapshot } from "../../core/adoption/seedProjection.ts";
import { sessionForProject } from "../../core/projectSession.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { ACTIVE_OUTBOX_STATES } from "../../core/store/opQueueEntry.ts";
import { isOffline } from "../network.ts";
import { hasConflictedEntries, isCloudDrainEnabled } from "../outbox/cloudOutbox.ts";
import { catchUpFromConfirmed } from "./catchUp.ts";
import { reportLostCloudCopy, resumeAfterResolvedConflict } from "./conflicts.ts";
import { CLOUD_COPY_IS_GONE } from "./newerLocalCopy.ts";
import { localConfirmedRevision, type ProjectSync } from "./projectSync.ts";
import { isProjectSyncBlocked } from "./syncBlock.ts";

export interface BootOptions {
  /** Whether the page shows the project already, from this device. */
  hasLocalOnlyHydration(): boolean;
}

/**
 * Brings a project and the hosted service together, and keeps them so from then on. A failure is the caller's to follow
 * with another try. The gate keeps live events back until what was missed is there.
 */
export async function bootProject(
  sync: ProjectSync,
  projectId: string,
  { hasLocalOnlyHydration }: BootOptions,
  gate: (run: () => Promise<void>) => Promise<void>,
): Promise<void> {
  const { cloud, store, worker } = sync;
  await store.recoverSyncingToPending();
  await store.warmOutboxFromDurable(projectId);
  if (!(await isCloudDrainEnabled(projectId))) return;
  worker.tellOfWaitingEdits(projectId);
  const isInConflict = async () =>
    (await hasConflictedEntries(projectId)) || (await store.getConflictContext(projectId)) !== null;

  const isKnownAsGone = async () => (await store.getConflictContext(projectId))?.reason === CLOUD_COPY_IS_GONE;
  if (!isOffline() && ((await isKnownAsGone()) || !(await isInConflict()))) {
    try {
      await gate(() => takeInMissedHistory(sync, projectId));
      // The service may have been without it for a while only.
      if (await isKnownAsGone()) await resumeAfterResolvedConflict(sync, projectId);
    } catch (error) {
      if (!(await isOnlyHere(projectId, error))) throw error;
      if (!(await isKnownAsGone())) await reportLostCloudCopy(sync, projectId, CLOUD_COPY_IS_GONE);
    }
  }
  const hasConflict = await isInConflict();
  if (!hasConflict) worker.resumeProject(projectId);
  const hasWork = async () =>
    (await store.listByProject(projectId, ACTIVE_OUTBOX_STATES)).length > 0 ||
    requireLocalProjectBridge().hasPendingLocalWork(projectId);
  if (!isOffline() && (await hasWork())) await worker.drainProject(projectId);
  // An earlier session may have left a conflict, with nothing that waits. The user may have settled it meanwhile.
  if (await isInConflict()) worker.pauseProject(projectId);

  // The service's first snapshot would be older than what is shown.
  const eventsOnly =
    hasConflict ||
    hasLocalOnlyHydration() ||
    (await store.listByProject(projectId, ["conflict", "dead"])).length > 0 ||
    (await hasWork());
  worker.scheduleRetryWakeForProject(projectId);
  await cloud.connect(projectId, eventsOnly);
}

/** Whether the service has deleted a project that this device still has. */
const isOnlyHere = async (projectId: string, error: unknown): Promise<boolean> =>
  describeApiError(error).status === 404 && (await localConfirmedRevision(projectId)) !== null;

async function takeInMissedHistory(sync: ProjectSync, projectId: string): Promise<void> {
  if (await isProjectSyncBlocked(sync, projectId)) return;
  if ((await localConfirmedRevision(projectId)) === null) {
    const snapshot = await sync.cloud.snapshot(projectId);
    await seedProjectSnapshot(snapshot, { project: snapshot.project });
  }
  const session = sessionForProject(projectId);
  if (session) await refreshWorkingProjection(session, "boot");
  await catchUpFromConfirmed(sync, projectId);
}
