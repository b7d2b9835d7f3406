import { shellStore } from "@corvane/page/appState";
import { projectStore } from "@corvane/page/project/catalog";

/** Everything that shows the project then has the name that the store gave it: trimmed, and unlike all others. */
export async function renameProject(projectId: string, typedName: string): Promise<void> {
  const { projects, updateProject } = projectStore.getState();
  const project = projects.find(({ id }) => id === projectId);
  if (!project || !typedName.trim() || typedName === project.name) return;
  await updateProject(projectId, { name: typedName });
  shellStore.getState().setActiveDesktopPage("workspace");
}
