/*
 * Takes in the service's history of a project batch by batch and reports how that ended. Each
 * batch goes through applyRemoteProjectEvents, and then this device's own edits among it are
 * settled in the store. A history other than the one known here, a waiting edit that no longer
 * fits, or a batch that can't be applied ends the run early, once the conflict or block has been
 * recorded. A service that can't be reached makes it throw, except through reconcileByCatchUp,
 * which gives null.
 */
import { confirmedRevision, type ProjectSyncEvent } from "@corvane/project-ops";
import { applyRemoteProjectEvents, type RemoteEventsOutcome } from "../outbox/applyRemoteProjectEvents.ts";
import {
  handleRemoteApplyConflict,
  handleReplayConflict,
  reportLostCloudCopy,
  resumeAfterResolvedConflict,
} from "./conflicts.ts";
import { isCloudCopyBack, isLocalCopyNewer, LOCAL_COPY_IS_NEWER } from "./newerLocalCopy.ts";
import { localConfirmedRevision, type ProjectSync } from "./projectSync.ts";
import { listHistory } from "./remoteHistory.ts";
import { blockProjectSync, isGeneratedIdsRefusal, isProjectSyncBlocked } from "./syncBlock.ts";

interface CatchUpResult {
  readonly status: "caught_up" | "blocked" | "failed" | "replay_conflict" | "other_history";
  /** Edits of this device that the service turned out to have. */
  readonly confirmedClientOpIds: readonly string[];
}

/** Takes in what the service has and this device hasn't. Fails when the service can't be asked. */
export async function catchUpFromConfirmed(sync: ProjectSync, projectId: string): Promise<CatchUpResult> {
  const confirmed = (await localConfirmedRevision(projectId)) ?? 0;
  // With revision 7 confirmed here, the listing starts after 6, so that edit 7 comes along and can
  // be compared. With 0 there is nothing to compare.
  return catchUpAfter(sync, projectId, confirmed, Math.max(0, confirmed - 1));
}

/** Listed from before the latest edit that is known here, unless that has been compared. */
async function catchUpAfter(
  sync: ProjectSync,
  projectId: string,
  confirmed: number,
  listedFrom = confirmed,
): Promise<CatchUpResult> {
  const confirmedClientOpIds: string[] = [];
  const endAs = (status: CatchUpResult["status"]): CatchUpResult => ({ status, confirmedClientOpIds });
  if (await isProjectSyncBlocked(sync, projectId)) return endAs("blocked");
  // True from the start when the listing leaves out the known edit. Otherwise the first listed
  // batch makes it true.
  let isKnownThere = listedFrom === confirmed;
  for await (const listed of listHistory(sync.cloud, projectId, listedFrom)) {
    isKnownThere = true;
    const known = listed.find(({ revision }) => revision === confirmed);
    const events = listed.filter(({ revision }) => revision > confirmed);
    let outcome: RemoteEventsOutcome;
    await sync.worker.untilOthersMayChange(projectId);
    try {
      outcome = await applyRemoteProjectEvents(projectId, events, known);
    } catch (error) {
      if (isGeneratedIdsRefusal(error)) {
        await blockProjectSync(sync, projectId, error);
        return endAs("blocked");
      }
      // Throws the error on when no edit waits or the store is full, so "failed" means that a
      // waiting edit took the blame.
      await handleRemoteApplyConflict(sync, projectId, error);
      return endAs("failed");
    }
    if (outcome.status === "other_history") {
      // What was lost may have been made there again, as another edit.
      if (await isCloudCopyBack(sync, projectId)) return catchUpAfter(sync, projectId, confirmed);
      await reportLostCloudCopy(sync, projectId, LOCAL_COPY_IS_NEWER);
      return endAs("other_history");
    }
    confirmedClientOpIds.push(...outcome.confirmedClientOpIds);
    // Comes before the replay conflict is handled, so that edits the service has are settled even
    // when the remaining ones don't fit.
    await settleConfirmedOwnEntries(sync, projectId, outcome.confirmedClientOpIds, events);
    if (outcome.status === "replay_conflict") {
      await handleReplayConflict(sync, projectId, outcome.replayConflict);
      return endAs("replay_conflict");
    }
  }
  // Nothing was listed, not even the known edit. That counts as a lost copy only if the service's
  // revision is below the confirmed one or the project is gone there.
  if (!isKnownThere && (await isLocalCopyNewer(projectId))) {
    await reportLostCloudCopy(sync, projectId, LOCAL_COPY_IS_NEWER);
    return endAs("other_history");
  }
  return endAs("caught_up");
}

/** Null when the service can't be asked. */
export const reconcileByCatchUp = (sync: ProjectSync, projectId: string): Promise<CatchUpResult | null> =>
  catchUpFromConfirmed(sync, projectId).catch(() => null);

async function settleConfirmedOwnEntries(
  sync: ProjectSync,
  projectId: string,
  clientOpIds: readonly string[],
  events: readonly ProjectSyncEvent[],
): Promise<void> {
  // Read before the loop, since markSynced changes the status by which these entries are found.
  const givenUp = new Set(sync.store.listStatuses(["conflict", "dead"]).map(({ clientOpId }) => clientOpId));
  for (const clientOpId of clientOpIds) {
    const event = events.find((each) => each.clientOpId === clientOpId);
    // An id without its event in this batch has no revision to store, but is still resolved below.
    if (event) sync.store.markSynced(clientOpId, confirmedRevision(event.revision));
    sync.resolveEntry(clientOpId, "synced", event);
  }
  if (clientOpIds.some((clientOpId) => givenUp.has(clientOpId))) await resumeAfterResolvedConflict(sync, projectId);
}
