import { INITIAL_WORKING_GENERATION } from "@corvane/project-ops";
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { holdWindow } from "../../desktop/index.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { requireAuthenticatedUserId } from "../../session/authenticatedUser.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import { serializeSessionMutation } from "../core/mutations/submitChange.ts";
import { sessionForProject } from "../core/projectSession.ts";
import { getLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { getOpQueueStore } from "../core/store/opQueueStore.ts";
import { forgetAgentRevertIntents } from "../edit/agentRevert.ts";
import { getProjectView } from "../read/selectors/projectView.ts";
import { LOCAL_COPY_IS_NEWER, localCopyName } from "../sync/coordinator/newerLocalCopy.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";
import { syncStore } from "../sync/syncSlice.ts";
import { buildConflictCopy } from "./buildConflictCopy.ts";
import { keepLatestConflictCopy, readLatestConflictCopy } from "./latestConflictCopy.ts";
import type { NavigateToProject } from "./projectCreation.ts";
import { findProject, isOpenProject } from "./projectList.ts";
import { projectStore } from "./projectSlice.ts";
import type { ProjectItem } from "./projectState.ts";

/** What the dialog's owner does for the ways out of a conflict. */
export interface ConflictRecoveryEvents {
  /** Ends what is being recorded into the project. Answers whether all of it has been saved. */
  readonly finishRecording: (projectId: string) => Promise<boolean>;
  readonly onNavigateToProject: NavigateToProject;
  /** One has worked. */
  readonly onClose: () => void;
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

interface ConflictDecision {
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
  { onClose }: Pick<ConflictRecoveryEvents, "onClose">,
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
  syncStore.getState().setProjectConflictContext(null, projectId);
  onClose();
}

/** The conflicted project as the user saw it, in a project of its own. */
export interface ConflictCopy {
  readonly project: ProjectItem;
  readonly missingSounds: readonly string[];
  /** The conflicted project's when it was copied. Null where no store keeps the projects. */
  readonly workingGeneration: number | null;
}

/** A large project takes a while, and without the window it would be copied in vain. */
export const copyConflictedProject = (...project: Parameters<typeof copyProject>): Promise<ConflictCopy> =>
  copyProject(...project).finally(holdWindow("file"));

async function copyProject(
  projectId: string,
  projectName: string,
  { finishRecording }: Pick<ConflictRecoveryEvents, "finishRecording">,
): Promise<ConflictCopy> {
  if (!(await finishRecording(projectId))) {
    throw new Error("A take is still being saved. Try again in a moment.");
  }
  const session = sessionForProject(projectId);
  // What was changed before this was asked for belongs to the copy, and may still be on its way to the store.
  if (session) await serializeSessionMutation(session, async () => {});
  const workingGeneration = await readWorkingGeneration(projectId);
  const name = localCopyName(projectName);
  const bridge = getLocalProjectBridge();
  if (!bridge) return { project: await copyThroughService(name), missingSounds: [], workingGeneration };
  const ready = await findReadyCopy(projectId, workingGeneration);
  if (ready) return ready;
  const ownerUserId = requireAuthenticatedUserId();
  const copy = await bridge.duplicateLocalProject({ sourceProjectId: projectId, name, ownerUserId });
  const { catalog, missingSounds = [], sourceGeneration } = copy;
  keepLatestConflictCopy({
    projectId,
    workingGeneration: sourceGeneration,
    copyId: catalog.projectId,
    missingSounds: [...missingSounds],
  });
  return {
    project: projectStore.getState().adoptImportedProject(catalog),
    missingSounds,
    workingGeneration: sourceGeneration,
  };
}

/** A copy that still holds what the conflicted project does isn't made again only since the way to it has failed. */
async function findReadyCopy(projectId: string, workingGeneration: number | null): Promise<ConflictCopy | null> {
  const latest = readLatestConflictCopy();
  if (latest?.projectId !== projectId || latest.workingGeneration !== workingGeneration) return null;
  const { copyId, missingSounds } = latest;
  const project = findProject(projectStore.getState(), copyId);
  const isUntouched = project && (await readWorkingGeneration(copyId)) === INITIAL_WORKING_GENERATION;
  return isUntouched ? { project, missingSounds, workingGeneration } : null;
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

/**
 * Goes on in the copy. Only then does the conflicted project follow the hosted service again: who stays in it after all still
 * has their work, and the decision to make.
 */
export async function moveToConflictCopy(
  projectId: string,
  copy: ConflictCopy,
  { onClose, onNavigateToProject }: Pick<ConflictRecoveryEvents, "onClose" | "onNavigateToProject">,
): Promise<void> {
  const { project } = copy;
  const leaveToCloud = () =>
    giveUpCopiedWork(projectId, copy).catch((error) =>
      pageLogger.warn("[ConflictRecovery] The conflicted project keeps the work that was copied", error),
    );
  if (!isOpenProject(projectId)) await leaveToCloud();
  else if ((await onNavigateToProject(project.id, project.name, leaveToCloud)) === "completed") onClose();
}

async function giveUpCopiedWork(projectId: string, { workingGeneration }: ConflictCopy): Promise<void> {
  if ((await readWorkingGeneration(projectId)) !== workingGeneration) {
    const name = findProject(projectStore.getState(), projectId)?.name ?? "The project";
    const message = `"${name}" was changed after it had been copied, and keeps its local changes`;
    postHistoryNotice({ type: "warn", message });
    return;
  }
  const store = getOpQueueStore();
  if ((await store.getConflictContext(projectId))?.reason === LOCAL_COPY_IS_NEWER) {
    // What others make from now on would only fit what the service has by now.
    const request = { requestKey: crypto.randomUUID() };
    const answer = await getProjectSyncCoordinator().resolveConflict(projectId, "restore-cloud", request);
    if (answer.status !== "resolved") return;
  }
  await store.abandonConflictedEntries(projectId);
  await store.clearConflict(projectId);
  syncStore.getState().setProjectConflictContext(null, projectId);
}

async function readWorkingGeneration(projectId: string): Promise<number | null> {
  return (await getLocalProjectBridge()?.getProjectState(projectId))?.workingGeneration ?? null;
}
