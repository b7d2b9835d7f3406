import type { ConflictContext } from "@corvane/agent";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  guardedProjectMetadata,
  operationRefusal,
  stableStringify,
} from "@corvane/project-ops";
import { describeApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { type ProjectSync, storedConfirmedRevision } from "./projectSync.ts";
import { listHistory } from "./remoteHistory.ts";
import type { SyncCloud } from "./syncCloud.ts";

/** What this device has of a project, where the service's version takes its place. */
export const localCopyName = (projectName: string): string => `${projectName || "Project"} (local copy)`;

export const LOCAL_COPY_IS_NEWER = "This device has the newer copy.";
export const CLOUD_COPY_IS_GONE = "This project was deleted on another device. This device still has it.";

/** Whether the service can't take any edit, since it hasn't got what this device has had from it. */
export const isCloudCopyLost = (conflict: Pick<ConflictContext, "reason"> | null): boolean =>
  conflict?.reason === LOCAL_COPY_IS_NEWER || conflict?.reason === CLOUD_COPY_IS_GONE;

/**
 * "outdated": the hosted service has fallen behind this device, as after a restored backup, or has the project no more. Then
 * neither copy can be put on top of the other, and only a new project saves the work.
 */
type CloudCopy = "usable" | "outdated" | "unreachable";

export async function askForCloudCopy(projectId: string): Promise<CloudCopy> {
  // Not after the question: others go on meanwhile.
  const confirmed = (await storedConfirmedRevision(projectId)) ?? 0;
  let revision: number;
  try {
    ({ revision } = await getAgentApiService().getProject(projectId));
  } catch (error) {
    return describeApiError(error).status === 404 ? "outdated" : "unreachable";
  }
  return revision < confirmed ? "outdated" : "usable";
}

export const isLocalCopyNewer = async (projectId: string): Promise<boolean> =>
  (await askForCloudCopy(projectId)) === "outdated";

/** Whether that was found out before. Others may have gone on from the service's older copy since. */
export const isKnownAsNewer = async ({ store }: ProjectSync, projectId: string): Promise<boolean> =>
  (await store.getConflictContext(projectId))?.reason === LOCAL_COPY_IS_NEWER;

/**
 * Whether the service has all again that this device has had from it. Its revision doesn't say so: others may have gone on
 * from its older copy.
 */
export async function isCloudCopyBack({ cloud }: ProjectSync, projectId: string): Promise<boolean> {
  const state = await requireLocalProjectBridge().getProjectState(projectId);
  const copy = await cloud.snapshot(projectId);
  if (!state || copy.revision < state.confirmedRevision) return false;
  return leadsToCloudCopy(cloud, copy, state.confirmedSnapshot, state.confirmedRevision);
}

/**
 * Whether what the service has made after a revision leads from a snapshot to its own copy: only if that has been the same
 * at the revision.
 */
export async function leadsToCloudCopy(
  cloud: SyncCloud,
  copy: EngineProjectSnapshot,
  snapshot: EngineProjectSnapshot,
  revision: number,
): Promise<boolean> {
  let reached = snapshot;
  for await (const events of listHistory(cloud, copy.projectId, revision)) {
    for (const { revision, operations } of events) {
      if (revision > copy.revision) break;
      try {
        reached = applyProjectOperations(reached, operations, { guardPolicy: "latest" }).snapshot;
      } catch (error) {
        if (operationRefusal(error)) return false;
        throw error;
      }
    }
  }
  return contentText(reached) === contentText(copy);
}

/**
 * Without when something was written, which each side notes for itself; and without the project's name, which this device
 * writes before the service has it.
 */
function contentText({ project, tracks, clips, automationLanes = [] }: EngineProjectSnapshot): string {
  const untimed = (entities: readonly object[]) =>
    entities.map((entity) => stableStringify({ ...entity, createdAt: null, updatedAt: null })).sort();
  const { name, ...settings } = guardedProjectMetadata(project);
  return stableStringify([settings, ...[tracks, clips, automationLanes].map(untimed)]);
}
