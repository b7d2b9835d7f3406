import {
  CLOUD_COPY_UNAVAILABLE,
  type RecoveryOutcome,
  type ReseedFromCloudInput,
  type ReseedPreview,
} from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { adoptSyncedWork } from "../outbox/adoptSyncedWork.ts";
import { reportRebasedWork } from "../outbox/rebasedWork.ts";
import { listCommittedEntries } from "./committedEntries.ts";
import { announceConflict } from "./conflicts.ts";
import { askForCloudCopy, LOCAL_COPY_IS_NEWER } from "./newerLocalCopy.ts";
import type { ProjectSync } from "./projectSync.ts";

/** How a way out of a conflict ended. */
export type SyncRecovery =
  Exclude<RecoveryOutcome, { status: "unavailable" }> | { readonly status: "unavailable"; readonly reason: string };

export interface RepairOptions {
  /** A repeated request carries the same one, and is carried out once. */
  readonly requestKey: string;
  /** Fetched when it isn't given. */
  readonly snapshot?: EngineProjectSnapshot;
  /** Local work that conflicts again is put on top whatever others have changed. */
  readonly escalate?: boolean;
}

/** Begins the project anew from the service's copy. What the service lacks is sent again, or given up. */
export async function repairBlockedProject(
  sync: ProjectSync,
  projectId: string,
  pending: ReseedFromCloudInput["pending"],
  { requestKey, snapshot: given, escalate = false }: RepairOptions,
): Promise<SyncRecovery> {
  const cloudCopy = await askForCloudCopy(projectId);
  if (cloudCopy === "outdated") return { status: "unavailable", reason: LOCAL_COPY_IS_NEWER };
  if (cloudCopy === "unreachable") return { status: "unavailable", reason: CLOUD_COPY_UNAVAILABLE };
  const snapshot = given ?? (await sync.cloud.snapshot(projectId));
  const committed = await listCommittedEntries(sync, projectId, snapshot.revision);
  const request = { projectId, snapshot, pending, requestKey, ...(committed.length > 0 && { committed }) };
  let outcome = await reseedFromCloud(request);
  if (outcome.status === "conflict" && escalate && pending === "reapply") {
    outcome = await reseedFromCloud({ ...request, requestKey: `${requestKey}:force`, force: true });
  }
  if (outcome.status === "conflict") {
    await sync.store.setConflictContext(projectId, outcome.conflict);
    await announceConflict(sync, projectId);
    return outcome;
  }
  sync.loggedSyncBlocks.delete(projectId);
  await settleRecoveredProject(sync, projectId);
  return outcome;
}

async function reseedFromCloud(request: ReseedFromCloudInput): Promise<RecoveryOutcome> {
  const outcome = await requireLocalProjectBridge().reseedFromCloud(request);
  if (outcome.status !== "applied") return outcome;
  // A repeated answer has told all this before.
  if (!outcome.replayed) await reportRebasedWork(request.projectId, outcome);
  await adoptSyncedWork(request.projectId, outcome);
  const count = outcome.reapplied + outcome.recreated;
  if (!outcome.replayed && count > 0) {
    const message = `Sync repaired, ${count} local ${count === 1 ? "change" : "changes"} re-applied`;
    postHistoryNotice({ type: "info", message });
  }
  return outcome;
}

/** Lets everything go on from the state that the store has now. */
export async function settleRecoveredProject(sync: ProjectSync, projectId: string): Promise<void> {
  await sync.store.resyncProject(projectId);
  sync.conflictsResolved.emit(projectId);
  sync.worker.resumeProject(projectId);
}

export async function previewBlockedRepair(
  { cloud }: ProjectSync,
  projectId: string,
): Promise<{ readonly snapshot: EngineProjectSnapshot; readonly preview: ReseedPreview }> {
  const snapshot = await cloud.snapshot(projectId);
  return { snapshot, preview: await requireLocalProjectBridge().previewReseed(projectId, snapshot) };
}

/** Repairs the project by itself where nothing of the user's is at stake, and once for each revision of the service. */
export async function autoRepairBlockedProject(sync: ProjectSync, projectId: string): Promise<void> {
  const { autoRepairing, autoRepairedRevisions } = sync;
  if (autoRepairing.has(projectId)) return;
  autoRepairing.add(projectId);
  try {
    const { snapshot, preview } = await previewBlockedRepair(sync, projectId);
    const { revision } = snapshot;
    const isAtStake = preview.pendingCount > 0 || Object.values(preview.missing).some((ids) => ids.length > 0);
    if (isAtStake || autoRepairedRevisions.get(projectId) === revision) return;
    autoRepairedRevisions.set(projectId, revision);
    await repairBlockedProject(sync, projectId, "reapply", { requestKey: `auto-reseed-${revision}`, snapshot });
  } catch (error) {
    pageLogger.debug("[ProjectSyncCoordinator] Silent sync repair failed", errorMessageOf(error, "unknown error"));
  } finally {
    autoRepairing.delete(projectId);
  }
}
