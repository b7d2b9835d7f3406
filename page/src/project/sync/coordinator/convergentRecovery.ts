import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";
import { hasConflictedEntries } from "../outbox/cloudOutbox.ts";
import type { RecoveryFromConflict, RevisionConflict } from "../outbox/outboxDrainWorker.ts";
import { reconcileByCatchUp } from "./catchUp.ts";
import { type ProjectSync, storedConfirmedRevision } from "./projectSync.ts";

/**
 * Puts an edit on top of what others have made since. Tried once for each revision of the service: an edit that is refused
 * again on the same one won't get through by itself.
 */
export async function tryConvergentRecover(
  sync: ProjectSync,
  { projectId, clientOpId, snapshot, reason, baseRevision }: RevisionConflict,
): Promise<RecoveryFromConflict> {
  const { store, autoRecoveredRevisions } = sync;
  if (snapshot.revision <= (autoRecoveredRevisions.get(clientOpId) ?? -1)) return "unresolved";
  await store.resetToPending(clientOpId);
  if (!(await reconcileByCatchUp(sync, projectId))) return "unreachable";
  autoRecoveredRevisions.set(clientOpId, snapshot.revision);

  if ((await hasConflictedEntries(projectId)) || (await store.getConflictContext(projectId))) return "in_conflict";
  const confirmed = (await storedConfirmedRevision(projectId)) ?? -1;
  if (confirmed < snapshot.revision || confirmed <= baseRevision) return "unresolved";
  telemetryTracker.track("sync_conflict_autoresolved", projectId, { clientOpId, reason });
  return "resolved";
}
