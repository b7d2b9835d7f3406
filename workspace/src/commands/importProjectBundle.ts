import { shellStore } from "@corvane/page/appState";
import { desktopBridge, holdWindow } from "@corvane/page/desktop";
import { type ProjectCreationOptions, projectStore } from "@corvane/page/project/catalog";
import { requireAuthenticatedUserId } from "@corvane/page/session";
import { createFirstChat, showNewProject } from "./newProjectContents.ts";
import { openOrOffer } from "./openOrOffer.ts";

const importer = () => desktopBridge()?.projectBundle;

export const hasProjectBundleBridge = (): boolean => importer() !== undefined;

/** Whoever comes from another program tries its MIDI file here first. */
const WAY_FOR_OTHER_FILES = "To bring in a MIDI file or sounds, open a project and drop them on its tracks.";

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
  if (outcome.status === "failure") {
    throw new Error(outcome.code === "invalid_bundle" ? `${outcome.message} ${WAY_FOR_OTHER_FILES}` : outcome.message);
  }
  // In the list first: should the user stay where they are, it is found there.
  const { id, name } = projectStore.getState().adoptImportedProject(outcome.catalog);
  await openOrOffer({ id, name }, () =>
    navigateToProject(id, name, async () => {
      await createFirstChat(id, "Failed to create initial chat for imported project");
      await showNewProject(id, activeDesktopPage, onProjectSelected);
    }),
  );
}
