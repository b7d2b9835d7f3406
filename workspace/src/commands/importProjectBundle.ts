import type { CommandContext } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { projectStore } from "@corvane/page/project/catalog";
import { getAuthenticatedUserId } from "@corvane/page/session";
import { navigateToProject } from "./projectNavigation.ts";

/** Lets the user choose a project's file, and opens what was in it. */
export async function importProjectBundle({ notify }: Pick<CommandContext, "notify">): Promise<void> {
  const ownerUserId = getAuthenticatedUserId() ?? undefined;
  const outcome = await desktopBridge()?.projectBundle.importWithChooser({ ownerUserId });
  if (outcome?.status === "failure") notify("error", outcome.message);
  if (outcome?.status !== "success") return;
  const { id, name } = projectStore.getState().adoptImportedProject(outcome.catalog);
  await navigateToProject(id, name);
}
