/*
 * Creates a project without passing a name, then opens it under the id and name that the store
 * answers.
 */
import { projectStore } from "@corvane/page/project/catalog";
import { navigateToProject } from "./projectNavigation.ts";

export async function createAndOpenProject(): Promise<void> {
  const { id, name } = await projectStore.getState().createProject();
  await navigateToProject(id, name);
}
