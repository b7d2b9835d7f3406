/*
 * Carries out the user's choice between keeping local edits and restoring the service's copy. It
 * first asks what state the service's copy is in, and a refusal there leaves the store untouched.
 * Keeping local edits also needs a catch-up with the service's history. The local store's bridge
 * then does the resolving, and once it has, the open page follows and the project's sync goes on.
 */
import { CLOUD_COPY_UNAVAILABLE, type ResolveConflictInput } from "@corvane/agent";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { adoptSyncedWork } from "../outbox/adoptSyncedWork.ts";
import { countedChanges, reportRebasedWork } from "../outbox/rebasedWork.ts";
import { catchUpFromConfirmed } from "./catchUp.ts";
import { listCommittedEntries } from "./committedEntries.ts";
import { askForCloudCopy, isCloudCopyBack, isKnownAsNewer, LOCAL_COPY_IS_NEWER } from "./newerLocalCopy.ts";
import type { ProjectSync } from "./projectSync.ts";
import { type SyncRecovery, settleRecoveredProject } from "./repair.ts";

type Resolution = Pick<ResolveConflictInput, "snapshot" | "committed">;

/**
 * Counts the first attempt too, so at most four more follow it.
 */
const MAX_TRIES = 5;

/**
 * Settles a conflict as the user has decided. With a `requestKey` that ends with ":force", local edits that can't be applied
 * are given up, and only those.
 */
export async function resolveConflict(
  sync: ProjectSync,
  projectId: string,
  action: ResolveConflictInput["action"],
  { requestKey }: Pick<ResolveConflictInput, "requestKey">,
): Promise<SyncRecovery> {
  const { store, autoRecoveredRevisions } = sync;
  const cloudCopy = await askForCloudCopy(projectId);
  if (cloudCopy === "outdated") return { status: "unavailable", reason: LOCAL_COPY_IS_NEWER };
  // Restoring may go on without the service, because `cloudVersion` can fall back to the snapshot
  // kept with the conflict.
  if (cloudCopy === "unreachable" && action === "keep-local") {
    return { status: "unavailable", reason: CLOUD_COPY_UNAVAILABLE };
  }
  if (action === "keep-local" && (await isKnownAsNewer(sync, projectId)) && !(await isCloudCopyBack(sync, projectId))) {
    return { status: "unavailable", reason: LOCAL_COPY_IS_NEWER };
  }
  if (action === "keep-local") {
    // Local edits have to go on top of what the service has by now. A "blocked" catch-up stops
    // here only if the stored context has `syncBlocked`; with an ordinary conflict, settling it is
    // just what follows.
    const { status } = await catchUpFromConfirmed(sync, projectId);
    if (status === "other_history") return { status: "unavailable", reason: LOCAL_COPY_IS_NEWER };
    const conflict = status === "blocked" ? await store.getConflictContext(projectId) : null;
    if (conflict?.syncBlocked) return { status: "conflict", conflict };
  }

  // Listed before resolving, since afterwards these entries may no longer be in the "conflict"
  // state.
  const conflicted = await store.listByProject(projectId, ["conflict"]);
  // Each try fetches snapshot and committed entries again, under the same `requestKey`.
  const resolve = async () => {
    const resolution = action === "restore-cloud" ? await cloudVersion(sync, projectId) : {};
    return requireLocalProjectBridge().resolveConflict({ projectId, action, requestKey, ...resolution });
  };
  let outcome = await resolve();
  // While others work on it, what the service has handed out may be older than what has come in since.
  for (let tries = 1; tries < MAX_TRIES && cloudCopy === "usable" && outcome.status === "unavailable"; tries += 1) {
    outcome = await resolve();
  }
  // The new conflict is stored for later, and the return below leaves the project unsettled.
  if (outcome.status === "conflict") await store.setConflictContext(projectId, outcome.conflict);
  if (outcome.status !== "resolved") return outcome;
  if (requestKey.endsWith(":force")) {
    // Dropped edits get a notice of their own, so they are kept out of the report on rebased work.
    const { droppedOperations = [], ...tracks } = outcome;
    tellGivenUp(droppedOperations.length);
    await reportRebasedWork(projectId, tracks);
  } else await reportRebasedWork(projectId, outcome);
  await adoptSyncedWork(projectId, outcome);
  for (const { clientOpId } of conflicted) autoRecoveredRevisions.delete(clientOpId);
  await settleRecoveredProject(sync, projectId);
  return outcome;
}

/** Where the service can't be reached, what it had when the conflict came up. */
async function cloudVersion(sync: ProjectSync, projectId: string): Promise<Resolution> {
  // A snapshot that `fetchCloudSnapshot` finds invalid ends in this fallback too, not only a
  // failed request.
  const snapshot = await sync.cloud
    .snapshot(projectId)
    .catch(async () => (await sync.store.getConflictContext(projectId))?.snapshot);
  if (!snapshot) return {};
  const committed = await listCommittedEntries(sync, projectId, snapshot.revision);
  return { snapshot, ...(committed.length > 0 && { committed }) };
}

function tellGivenUp(count: number): void {
  if (count === 0) return;
  const message = `${countedChanges(count)} no longer fitted the cloud version and ${count === 1 ? "was" : "were"} given up`;
  postHistoryNotice({ type: "warn", message });
}
