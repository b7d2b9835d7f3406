import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { desktopBridge, holdWindow } from "@corvane/page/desktop";
import { type ProjectCreationOptions, projectStore } from "@corvane/page/project/catalog";
import { postHistoryNotice } from "@corvane/page/project/core";
import { requireAuthenticatedUserId } from "@corvane/page/session";
import { createFirstChat, showNewProject } from "./newProjectContents.ts";

const importer = () => desktopBridge()?.projectBundle;

export const hasProjectBundleBridge = (): boolean => importer() !== undefined;

type ProjectImportOptions = Omit<ProjectCreationOptions, "promptForName">;

/** Lets the user choose a project's file, and opens what was in it. */
export async function importProjectBundle({
  navigateToProject,
  onProjectSelected,
}: ProjectImportOptions): Promise<void> {
  const bundles = importer();
  if (!bundles) throw new Error("Importing a project bundle requires Corvane Studio.");
  const { activeDesktopPage } = shellStore.getState();
  const release = holdWindow("file");
  const outcome = await bundles.importWithChooser({ ownerUserId: requireAuthenticatedUserId() }).finally(release);
  if (outcome.status === "cancelled") return;
  if (outcome.status === "failure") throw new Error(outcome.message);
  // In the list first: should the user stay where they are, it is found there.
  const { id, name } = projectStore.getState().adoptImportedProject(outcome.catalog);
  const open = () =>
    navigateToProject(id, name, async () => {
      await createFirstChat(id, "Failed to create initial chat for imported project");
      await showNewProject(id, activeDesktopPage, onProjectSelected);
    });
  // A large one is read for minutes. Its opening would cut off a take that was begun meanwhile.
  if (isTakeRunning(recordingStore.getState().recordingStatus)) {
    postHistoryNotice({
      type: "info",
      message: `“${name}” is ready.`,
      action: { label: "Open", run: () => void open() },
    });
  } else await open();
}
