/*
 * Switches the session from one project to another, or to none when the id is empty. The old
 * project is left and closed first, then session, chats, cursor and list change in one batch, and
 * after that come sync state, panels, settings and hooks. Everything that needs an answer from
 * elsewhere runs in the background, so setProject returns before it is done. Those late answers
 * check whether the project is still listed or open before they touch anything.
 */
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { batchAppViewUpdates } from "../../appState/appView.ts";
import { compositionStore } from "../../appState/compositionSlice.ts";
import { selectionStore } from "../../appState/selectionSlice.ts";
import { shellStore } from "../../appState/shellSlice.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { initializationStore } from "../../session/initializationSlice.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { trackProjectOpened } from "../../telemetry/trackProjectOpened.ts";
import { closeProjectProjection } from "../core/adoption/publishProjection.ts";
import { localProjectLifecycle, recordProjectOpened } from "../core/catalog/catalogClient.ts";
import { hasLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { flushAllProjectSync } from "../sync/coordinator/projectSyncCoordinator.ts";
import { syncStore } from "../sync/syncSlice.ts";
import { toProjectItem } from "./newProjects.ts";
import { projectChats } from "./projectChats.ts";
import { type ProjectOpening, runLeaveHooks, runOpenHooks } from "./projectLifecycleHooks.ts";
import {
  findProject,
  isOpenProject,
  isUnpublishedLifecycle,
  withProjectInFront,
  withProjectReplaced,
} from "./projectList.ts";
import type { ProjectAccess } from "./projectState.ts";

export function setProject(access: ProjectAccess, projectId: string, projectName: string): void {
  const { projectId: previousId } = sessionStore.getState();
  // Opening the open project again just takes over the name; no hooks run and nothing is reloaded.
  if (projectId && projectId === previousId) {
    sessionStore.setState({ projectName });
    return;
  }
  if (previousId) {
    // The leave hooks, the start of the flush and the closing come while the session still names
    // the old project.
    runLeaveHooks(previousId);
    inBackground("Failed to flush pending updates before project switch:", flushAllProjectSync);
    closeProjectProjection(previousId, { wasActive: true });
  }
  // In one batch, so that views don't show the new project with the old one's chats or cursor.
  batchAppViewUpdates(() => {
    sessionStore.setState({ projectId, projectName });
    if (previousId) projectChats().resetActiveChats();
    // The keys would go on from the bar of the other song.
    selectionStore.getState().setArrangementCursor(null);
    if (projectId) showAsOpened(access, projectId, projectName);
  });
  if (projectId) {
    syncStore.getState().applySyncStateForProject(projectId);
    const { setRightPanelOpen, setRightPanelTab } = shellStore.getState();
    setRightPanelOpen(true);
    setRightPanelTab("workspace");
  }
  initializationStore.getState().setBootstrapStatus(projectId ? "loading" : "selecting");
  if (projectId) {
    trackProjectOpened(projectId);
    if (hasLocalProjectBridge()) {
      inBackground("Failed to record project opened in catalog", () => recordOpening(access, projectId));
    }
  }
  try {
    // Settings that can't be loaded must not stop the opening, so the error is logged and the
    // hooks below still run.
    compositionStore.getState().loadCompositionSettings(projectId || null);
  } catch (error) {
    pageLogger.warn("[ProjectSlice] Failed to load composition settings for project", error);
  }
  if (!projectId) return;
  // The hooks run at once, after the session has changed. What they return is told later where the
  // layout comes from.
  const openings = runOpenHooks(projectId);
  inBackground("Failed to fetch project settings", () => finishOpening(access, projectId, openings));
}

/**
 * Closes the projection and empties the session, but unlike setProject runs no leave hooks and
 * flushes no sync.
 */
export function clearActiveProject(): void {
  const { projectId } = sessionStore.getState();
  if (projectId) closeProjectProjection(projectId, { wasActive: true });
  sessionStore.setState({ projectId: "", projectName: "" });
  initializationStore.getState().setBootstrapStatus("selecting");
}

function showAsOpened({ set }: ProjectAccess, id: string, name: string): void {
  set((state) => {
    // A project that was just made may not be in the list yet; id and name are enough for a line
    // until more is known.
    const item = findProject(state, id) ?? { id, name };
    return { projects: withProjectInFront(state.projects, { ...item, openedAt: new Date().toISOString() }) };
  });
}

async function recordOpening({ set }: ProjectAccess, projectId: string): Promise<void> {
  const recorded = toProjectItem(await recordProjectOpened(projectId));
  set((state) => {
    const item = findProject(state, projectId);
    // Deleted meanwhile, or no longer the latest one that was opened.
    if (!item) return {};
    // If A is opened and then B, a late answer for A updates its line in place and doesn't push it
    // ahead of B.
    const place = isOpenProject(projectId) ? withProjectInFront : withProjectReplaced;
    return { projects: place(state.projects, { ...item, ...recorded }) };
  });
}

/** Finds out where the project's layout is, for those who show it. */
async function finishOpening(
  { get, set }: ProjectAccess,
  projectId: string,
  openings: readonly ProjectOpening[],
): Promise<void> {
  if (isUnpublishedLifecycle(await localProjectLifecycle(projectId))) {
    // The user may have moved on during the await; a layout for a project that is no longer open
    // must not be shown.
    if (isOpenProject(projectId)) for (const opening of openings) opening.localFirst();
    return;
  }
  const project = await getAgentApiService().getProject(projectId);
  const item = findProject(get(), projectId);
  if (item) {
    // The service's answer is spread over the item, so the time of this opening is put back on
    // top. Without one in the item, the service's value stays.
    const openedAt = item.openedAt && { openedAt: item.openedAt };
    set(({ projects }) => ({ projects: withProjectReplaced(projects, { ...item, ...project, ...openedAt }) }));
  }
  if (isOpenProject(projectId)) for (const opening of openings) opening.loaded(project.layout);
}

/**
 * Promise.try also turns an error thrown synchronously by run into a rejection, so it ends in this
 * log and can't break off setProject halfway.
 */
function inBackground(failureText: string, run: () => Promise<unknown>): void {
  Promise.try(run).catch((error) => pageLogger.warn(`[ProjectSlice] ${failureText}`, error));
}
