import { matchEdgeFailure, replayGeneratedIds } from "@corvane/agent";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { announceConflict } from "./conflicts.ts";
import type { ProjectSync } from "./projectSync.ts";
import { autoRepairBlockedProject } from "./repair.ts";

/** Whether the service's history leaves open which ids it gave, so that no replay can give the same. */
export function isGeneratedIdsRefusal(error: unknown): boolean {
  return (
    matchEdgeFailure(replayGeneratedIds, error) !== null ||
    errorMessageOf(error, "").includes("replay never generates ids")
  );
}

export async function isProjectSyncBlocked({ store }: ProjectSync, projectId: string): Promise<boolean> {
  return (await store.getConflictContext(projectId))?.syncBlocked !== undefined;
}

/** Nothing more is taken from the service's history, until the project has begun anew from the service's copy. */
export async function blockProjectSync(sync: ProjectSync, projectId: string, cause: unknown): Promise<void> {
  const { store, worker, loggedSyncBlocks } = sync;
  worker.pauseProject(projectId);
  const known = await store.getConflictContext(projectId);
  if (!known?.syncBlocked) {
    await store.setConflictContext(projectId, {
      conflictedClientOpIds: [],
      ...known,
      reason: "cloud history needs repair",
      occurredAt: Date.now(),
      syncBlocked: "cloud_history_needs_repair",
    });
  }
  if (!loggedSyncBlocks.has(projectId)) {
    loggedSyncBlocks.add(projectId);
    const text = "[ProjectSyncCoordinator] Cloud sync blocked: cloud history needs repair";
    pageLogger.warn(text, { projectId, message: errorMessageOf(cause, "unknown error") });
  }
  await announceConflict(sync, projectId);
  void autoRepairBlockedProject(sync, projectId);
}
