/*
 * Deletes a project optimistically: it leaves the list and the session first, then the local
 * catalog, the cloud or both are asked to delete it. When that fails, the mark is lifted, the list
 * and the session are put back, and the error goes on to the caller. When it succeeds, what is
 * left of the project in the stores is cleared, and the page goes back to selecting if no project
 * is open. A second entry point retries cloud deletes that are still pending.
 */
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { selectionStore } from "../../appState/selectionSlice.ts";
import { singleTrackSelection } from "../../appState/trackSelection.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { catalogStore } from "../../session/catalogSlice.ts";
import { initializationStore } from "../../session/initializationSlice.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { closeProjectProjection } from "../core/adoption/publishProjection.ts";
import { archiveLocalProject, localProjectLifecycle } from "../core/catalog/catalogClient.ts";
import { clearProjectDeletionMark, markProjectDeleting } from "../core/deletionMarks.ts";
import { hasLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { type CloudDeleteSummary, deleteCloudCopy, retryCloudDeletes } from "./cloudDeletes.ts";
import { projectChats } from "./projectChats.ts";
import { findProject, isUnpublishedLifecycle, reloadProjectList, withProjectInFront } from "./projectList.ts";
import type { ProjectAccess, ProjectItem } from "./projectState.ts";
import { requirePublicationCoordinator, setPublicationInFlight } from "./publicationsInFlight.ts";

/** The project goes from the list at once, and comes back when it couldn't be deleted. */
export async function deleteProject(access: ProjectAccess, projectId: string): Promise<void> {
  // Taken before the project is filtered out below, since a failed delete may need it to fill the
  // list again.
  const item = findProject(access.get(), projectId);
  const { projectId: openId, projectName } = sessionStore.getState();
  const wasOpen = openId === projectId;
  markProjectDeleting(projectId);
  access.set(({ projects }) => ({ projects: projects.filter(({ id }) => id !== projectId) }));
  // An empty projectId means that no project is open. restoreProject relies on it to see whether
  // the place is still free.
  sessionStore.setState({ projectLoading: true, ...(wasOpen && { projectId: "", projectName: "" }) });
  try {
    await deleteWhereItIs(access, projectId);
  } catch (error) {
    pageLogger.error("[ProjectSlice] deleteProject failed:", error);
    clearProjectDeletionMark(projectId);
    await restoreProject(access, item ?? { id: projectId, name: projectName }, wasOpen);
    throw error;
  }
  // It is deleted, also when the others can't be read just now.
  await reloadProjectList(access).catch((error) =>
    pageLogger.warn("[ProjectSlice] The project list could not be read again", error),
  );
  sessionStore.setState({ projectLoading: false });
  catalogStore.getState().removeCatalogProject(projectId);
  closeProjectProjection(projectId, { wasActive: wasOpen });
  // Another project may have been open all along, or have been opened during the awaits above. Its
  // chat and selection must stay, so the reset below is for an empty session.
  if (sessionStore.getState().projectId) return;
  projectChats().switchChat(null);
  const { switchTrack, setTrackListSelection } = selectionStore.getState();
  switchTrack(null);
  setTrackListSelection(singleTrackSelection(null));
  initializationStore.getState().setBootstrapStatus("selecting");
}

/**
 * The lifecycle decides the order. A failure that is thrown here makes deleteProject bring the
 * project back.
 */
async function deleteWhereItIs(access: ProjectAccess, projectId: string): Promise<void> {
  const lifecycle = await localProjectLifecycle(projectId);
  if (isUnpublishedLifecycle(lifecycle)) {
    // A "local_only" project has no publication to cancel. For the other unpublished ones it is
    // cancelled before archiving, so a failed cancel leaves the local project as it was.
    if (lifecycle !== "local_only") {
      await requirePublicationCoordinator().cancelActivePublication({ projectId });
      setPublicationInFlight(access, projectId, false);
    }
    await archiveLocalProject(projectId);
  } else if (lifecycle === "cloud_backed") {
    // The cloud copy is not touched unless the local archive succeeded.
    await archiveLocalProject(projectId);
    await deleteCloudCopy(projectId);
  } else {
    // Here the hosted service goes first. Once it has deleted the project, a failed local archive
    // is just logged: to throw would put a deleted project back in the list.
    await getAgentApiService().deleteProject(projectId);
    if (!hasLocalProjectBridge()) return;
    await archiveLocalProject(projectId).catch((error) =>
      pageLogger.warn("[ProjectSlice] Failed to archive catalog entry after cloud delete", error),
    );
  }
}

/**
 * Does not throw when the list can't be read: the remembered item then goes to the front, and the
 * caller can still throw the original error.
 */
async function restoreProject(access: ProjectAccess, item: ProjectItem, wasOpen: boolean): Promise<void> {
  try {
    await reloadProjectList(access);
  } catch (error) {
    pageLogger.warn("[ProjectSlice] The project list could not be read again", error);
    access.set(({ projects }) => ({ projects: withProjectInFront(projects, item) }));
  }
  // The list that was just read may have a newer name than the remembered item.
  const { id, name } = findProject(access.get(), item.id) ?? item;
  // While the delete was running, the user may have opened another project, which must not be
  // replaced by this one.
  const isFree = sessionStore.getState().projectId === "";
  sessionStore.setState({ projectLoading: false, ...(wasOpen && isFree && { projectId: id, projectName: name }) });
}

/** For the user who doesn't want to wait for the next load of the list. */
export async function retryPendingCloudDeletes(access: ProjectAccess): Promise<CloudDeleteSummary> {
  try {
    // hasReopened is kept from the caller; it tells that the list has to be read again.
    const { hasReopened, ...summary } = await retryCloudDeletes();
    if (hasReopened) await reloadProjectList(access);
    return summary;
  } catch (error) {
    pageLogger.error("[ProjectSlice] Explicit pending cloud delete retry failed", error);
    throw error;
  }
}
