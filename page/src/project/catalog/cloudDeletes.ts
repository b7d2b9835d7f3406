/*
 * Carries deletions made here over to the hosted service, at once or in a later retry. The retry
 * goes through the catalog, archived projects included, and takes those that still need deleting
 * and belong to the signed-in user. Before deleting, it compares the service's revision with the
 * last one known here, so that newer work by others brings the project back instead. An entry that
 * fails counts as pending and doesn't stop the rest.
 */
import type { CatalogEntry } from "@corvane/agent";
import { describeApiError } from "../../api/agentApiError.ts";
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import {
  belongsToSignedInUser,
  listCatalogProjects,
  markArchivedCloudDeleteCompleted,
} from "../core/catalog/catalogClient.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import { lacksLocalProjectBridge, requireLocalProjectBridge } from "../core/store/localProjectBridge.ts";

/**
 * Attempted is the sum of completed and still pending. Reopened projects are in none of these
 * numbers.
 */
export interface CloudDeleteSummary {
  readonly attempted: number;
  readonly completed: number;
  readonly stillPending: number;
  readonly completedProjectIds: readonly string[];
}

/** Whether the project was deleted here and the hosted service still has it. */
export function needsCloudDelete({
  lifecycle,
  pendingRemoteDelete,
  remoteDeleteCompletedAt,
  remoteRevision,
}: CatalogEntry): boolean {
  if (lifecycle !== "archived" || remoteDeleteCompletedAt !== null) return false;
  // A known remote revision means the service has had the project, even if no delete was marked as
  // pending.
  return pendingRemoteDelete || remoteRevision !== null;
}

/** False when the service couldn't be asked: then a later retry deletes the project there. */
export async function deleteCloudCopy(projectId: string): Promise<boolean> {
  try {
    await getAgentApiService().deleteProject(projectId);
  } catch (error) {
    // A 404 means that it is already gone there, which is as good as deleted.
    if (describeApiError(error).status !== 404) return false;
  }
  // Failing to note it doesn't undo the delete. The entry then still asks for one, and the next
  // retry gets a 404 and notes it again.
  await markArchivedCloudDeleteCompleted(projectId).catch((error) =>
    pageLogger.debug("[ProjectSlice] A cloud delete was not noted as done", error),
  );
  return true;
}

/**
 * Deletes on the hosted service what was deleted here without it. Where others have gone on with a project since, it comes
 * back instead; `hasReopened` says so.
 */
export async function retryCloudDeletes(): Promise<CloudDeleteSummary & { readonly hasReopened: boolean }> {
  const completedProjectIds: string[] = [];
  let stillPending = 0;
  let hasReopened = false;
  const entries = lacksLocalProjectBridge() ? [] : await listCatalogProjects({ includeArchived: true });
  for (const entry of entries) {
    if (!needsCloudDelete(entry) || !belongsToSignedInUser(entry)) continue;
    const outcome = await retryCloudDelete(entry).catch(() => "pending" as const);
    if (outcome === "completed") completedProjectIds.push(entry.projectId);
    else if (outcome === "pending") stillPending += 1;
    else hasReopened = true;
  }
  const completed = completedProjectIds.length;
  return { attempted: completed + stillPending, completed, stillPending, completedProjectIds, hasReopened };
}

async function retryCloudDelete(entry: CatalogEntry): Promise<"completed" | "pending" | "reopened"> {
  const { projectId, name } = entry;
  // Has to come before the delete, which would take the others' changes with it.
  if (await hasChangedSinceDeletion(entry)) {
    await requireLocalProjectBridge().reopenLocalProject(projectId);
    postHistoryNotice({
      type: "warn",
      message: `"${name}" was changed on another device after you deleted it, and is back`,
    });
    return "reopened";
  }
  return (await deleteCloudCopy(projectId)) ? "completed" : "pending";
}

async function hasChangedSinceDeletion({ projectId, remoteRevision }: CatalogEntry): Promise<boolean> {
  try {
    const { revision } = await getAgentApiService().getProject(projectId);
    const state = await requireLocalProjectBridge().getProjectState(projectId);
    // With 5 confirmed here, revision 7 counts as changed and 5 doesn't. The catalog's revision
    // stands in when the project has no stored state.
    return revision > (state?.confirmedRevision ?? remoteRevision ?? 0);
  } catch (error) {
    if (describeApiError(error).status === 404) return false;
    // Whether others changed it is unknown, so the error goes up and the project stays pending
    // rather than being deleted.
    throw error;
  }
}
