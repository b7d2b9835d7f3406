import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { requireAuthenticatedUserId } from "../../session/authenticatedUser.ts";
import { refreshWorkingProjection } from "../core/adoption/adoptTransition.ts";
import { sessionForProject } from "../core/projectSession.ts";
import { getLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { getOpQueueStore } from "../core/store/opQueueStore.ts";
import { forgetAgentRevertIntents } from "../edit/agentRevert.ts";
import { getProjectView } from "../read/selectors/projectView.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";
import { syncStore } from "../sync/syncSlice.ts";
import { buildConflictCopy } from "./buildConflictCopy.ts";
import type { NavigateToProject } from "./projectCreation.ts";
import { isOpenProject } from "./projectList.ts";
import { projectStore } from "./projectSlice.ts";
import type { ProjectItem } from "./projectState.ts";

/** What the dialog's owner does when a way out has worked. */
export interface ConflictRecoveryEvents {
  readonly onClose: () => void;
  readonly onNavigateToProject: NavigateToProject;
  /** The project's conflict is over. */
  readonly onRecovered: () => void;
}

/** Some local work can't be put on top of the cloud version. The same request, repeated as refused, gives up just that. */
export class LocalWorkRefusedError extends Error {
  override readonly name = "LocalWorkRefusedError";
  readonly requestKey: string;

  constructor(reason: string, requestKey: string) {
    super(`Local changes could not be applied to the cloud version: ${reason}`);
    this.requestKey = requestKey;
  }
}

export interface ConflictDecision {
  readonly action: "keep-local" | "restore-cloud";
  /** Whether the service's history can't be followed any more. */
  readonly isBlocked: boolean;
  /** Of the request that the user repeats although it was refused. */
  readonly refusedKey: string | null;
}

/** Settles the conflict as the user has decided, or shows the other conflict that came up on the way. */
export async function settleConflict(
  projectId: string,
  { action, isBlocked, refusedKey }: ConflictDecision,
  { onClose, onRecovered }: Pick<ConflictRecoveryEvents, "onClose" | "onRecovered">,
): Promise<void> {
  const coordinator = getProjectSyncCoordinator();
  const requestKey = refusedKey ? `${refusedKey}:force` : crypto.randomUUID();
  const pending = action === "keep-local" ? "reapply" : "discard";
  const answer = isBlocked
    ? await coordinator.repairBlockedProject(projectId, pending, { requestKey, escalate: true })
    : await coordinator.resolveConflict(projectId, action, { requestKey });
  if (answer.status === "unavailable") throw new Error(answer.reason);
  if (answer.status === "conflict") {
    const { conflict } = answer;
    if (!conflict.syncBlocked) throw new LocalWorkRefusedError(conflict.reason, refusedKey ?? requestKey);
    if (isOpenProject(projectId)) syncStore.getState().setProjectConflictContext(conflict, projectId);
    return;
  }
  forgetAgentRevertIntents(projectId);
  if (!isOpenProject(projectId)) return;
  onRecovered();
  syncStore.getState().setProjectConflictContext(null, projectId);
  onClose();
}

/** The conflicted project's local work in a project of its own. */
export interface ConflictCopy {
  readonly project: ProjectItem;
  /** What the copy lacks stays in the conflicted project, which then keeps all of its work. */
  readonly droppedCount: number;
  readonly missingSounds: readonly string[];
}

export async function copyConflictedProject(projectId: string, projectName: string): Promise<ConflictCopy> {
  const name = `${projectName || "Project"} (local copy)`;
  const bridge = getLocalProjectBridge();
  if (!bridge) return { project: await copyThroughService(name), droppedCount: 0, missingSounds: [] };
  const { catalog, droppedOperations, missingSounds } = await bridge.duplicateLocalProject({
    sourceProjectId: projectId,
    name,
    ownerUserId: requireAuthenticatedUserId(),
    withAllLocalWork: true,
  });
  return {
    project: projectStore.getState().adoptImportedProject(catalog),
    droppedCount: droppedOperations?.length ?? 0,
    missingSounds: missingSounds ?? [],
  };
}

async function copyThroughService(name: string): Promise<ProjectItem> {
  const { trackOrder: trackIds, tracks, clips, clipsByTrack } = getProjectView();
  const clipsOf = (trackId: string) =>
    (clipsByTrack.get(trackId) ?? []).map((id) => clips.get(id)).filter((clip) => clip !== undefined);
  const { ops } = buildConflictCopy(trackIds, tracks, new Map(trackIds.map((id) => [id, clipsOf(id)])));
  const project = await projectStore.getState().createProject(name);
  if (ops.length > 0) {
    const service = getAgentApiService();
    const { revision: baseRevision } = await service.getProject(project.id);
    await service.applyProjectOps(project.id, { clientOpId: crypto.randomUUID(), baseRevision, ops });
  }
  return project;
}

/** Goes on in the copy. The conflicted project's work is given up only when the copy has all of it. */
export async function moveToConflictCopy(
  projectId: string,
  { project, droppedCount }: ConflictCopy,
  { onClose, onNavigateToProject, onRecovered }: ConflictRecoveryEvents,
): Promise<void> {
  const isWhole = droppedCount === 0;
  if (isWhole) await giveUpConflictedWork(projectId);
  if (!isOpenProject(projectId)) return;
  const coordinator = getProjectSyncCoordinator();
  if (isWhole) {
    onRecovered();
    syncStore.getState().setProjectConflictContext(null, projectId);
    coordinator.pauseProject(projectId);
  }
  if ((await onNavigateToProject(project.id, project.name)) === "completed") onClose();
  // The user stays, and goes on with what the project has without that work.
  else if (isWhole) coordinator.resumeProject(projectId);
}

async function giveUpConflictedWork(projectId: string): Promise<void> {
  const store = getOpQueueStore();
  await store.abandonConflictedEntries(projectId);
  await store.clearConflict(projectId);
  const session = sessionForProject(projectId);
  if (session) await refreshWorkingProjection(session, "projection-repair");
}
