/*
 * Defines the project store: its initial state and the actions that views call. The actions hand
 * their work to the functions of the neighbouring modules, which read and write the state through
 * the `set` and `get` they are given. The store also follows the signed-in user, and drops the
 * open project and the list when that changes.
 */
import { onAuthenticatedUserChanged } from "../../session/authenticatedUser.ts";
import { catalogStore } from "../../session/catalogSlice.ts";
import { initializationStore } from "../../session/initializationSlice.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { defineStoreSlice } from "../../store/storeSlice.ts";
import { updateProject } from "../core/commands/updateProject.ts";
import { deleteProject, retryPendingCloudDeletes } from "./deleteProject.ts";
import { bootstrapProjectWithChat, createProject, duplicateProject, toProjectItem } from "./newProjects.ts";
import { clearActiveProject, setProject } from "./openProject.ts";
import { addProjectItem, followServiceProjects, loadProjects } from "./projectList.ts";
import type { ProjectState } from "./projectState.ts";
import { publicationActions } from "./publicationActions.ts";

export const { slice: projectSlice, store: projectStore } = defineStoreSlice<ProjectState>(
  "project",
  (set, get) => {
    // One pair for all actions, so the other modules can change this store without importing it.
    const access = { set, get };
    return {
      projects: [],
      projectsLoadedForUserId: null,
      goneProjectIds: new Set(),
      listedAtService: null,
      projectPublicationInFlight: new Map(),
      pendingPublicationBlockedFix: null,

      loadProjects() {
        // With a project already open, a reload of the list mustn't send the page back to choosing
        // one.
        if (!sessionStore.getState().projectId) initializationStore.getState().setBootstrapStatus("selecting");
        return loadProjects(access);
      },
      followServiceProjects: () => followServiceProjects(access),
      createProject: (name) => createProject(access, name),
      duplicateProject: (sourceProjectId, name) => duplicateProject(access, sourceProjectId, name),
      adoptImportedProject: (entry) => addProjectItem(access, toProjectItem(entry)),
      bootstrapProjectWithChat: (name) => bootstrapProjectWithChat(access, name),
      updateProject,
      deleteProject: (projectId) => deleteProject(access, projectId),
      retryPendingCloudDeletes: () => retryPendingCloudDeletes(access),
      setProject: (projectId, projectName) => setProject(access, projectId, projectName),
      clearActiveProject,
      ...publicationActions(access),
    };
  },
  { connect: () => onAuthenticatedUserChanged(forgetProjectsOfOtherUser) },
);

/** What one user had open is no business of the next. */
function forgetProjectsOfOtherUser(): void {
  // Taken before the project is closed; the check for an empty list below uses this array.
  const { projects, setProject: open } = projectStore.getState();
  if (sessionStore.getState().projectId) open("", "");
  if (projects.length === 0) return;
  projectStore.setState({ projects: [], projectsLoadedForUserId: null });
  // The catalog store has a list of its own, which would go on showing the former user's projects.
  catalogStore.getState().setCatalogProjects([]);
}
