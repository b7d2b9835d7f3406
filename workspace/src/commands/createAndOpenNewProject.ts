import { keepEarlyTyping } from "@corvane/chat/views";
import { shellStore } from "@corvane/page/appState";
import { holdWindow } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { type CreateAndOpenNewProject, projectStore } from "@corvane/page/project/catalog";
import { addFirstTrack, createFirstTrack } from "@corvane/page/project/edit";
import { projectNameFromResult, requestNewProjectName } from "../dialogs/newProject/requestNewProjectName.ts";
import { hasProjectBundleBridge, importProjectBundle } from "./importProjectBundle.ts";
import { createFirstChat, showNewProject } from "./newProjectContents.ts";

/** Asks for a name, and opens a new project with a track and a chat to begin with; or a project's file instead. */
export const createAndOpenNewProject: CreateAndOpenNewProject = async ({
  navigateToProject,
  onProjectSelected,
  promptForName = requestNewProjectName,
}) => {
  const answer = await promptForName({ canImport: hasProjectBundleBridge() });
  if (answer.action === "cancel") return;
  if (answer.action === "import") {
    await importProjectBundle({ navigateToProject, onProjectSelected });
    return;
  }
  const name = projectNameFromResult(answer);
  // The keys would go on to mean the project before it, which is about to go from sight.
  const typing = keepEarlyTyping();
  const opening = createAndOpen(name, typing, { navigateToProject, onProjectSelected }).finally(typing.end);
  // Without its first track, a project looks broken at the next start.
  await opening.finally(holdWindow("edit"));
};

async function createAndOpen(
  wantedName: string | undefined,
  typing: ReturnType<typeof keepEarlyTyping>,
  { navigateToProject, onProjectSelected }: Parameters<CreateAndOpenNewProject>[0],
): Promise<void> {
  const { activeDesktopPage, requestComposerFocus, consumeComposerFocus } = shellStore.getState();
  const press = untilNextPress(typing);
  const { id, name } = await projectStore.getState().createProject(wantedName);
  // An opening that fails can be tried again.
  let contents: ReturnType<typeof createContents> | undefined;
  const outcome = await navigateToProject(id, name, async () => {
    if (!typing.hasBegun()) typing.end();
    contents ??= createContents(id, createFirstTrack);
    const chatId = await contents;
    typing.end();
    if (chatId && !press.aborted) {
      requestComposerFocus(chatId);
      press.addEventListener("abort", () => consumeComposerFocus(chatId));
    }
    await showNewProject(id, activeDesktopPage, onProjectSelected);
  });
  // The user stays where he was, after all. He finds the new project in the list.
  if (outcome === "cancelled") contents ??= createContents(id, () => addFirstTrack(id));
  await contents;
}

/**
 * Ends as the user presses the pointer, or a key in the new project. What they do first there counts, and the chat must not
 * take the keys behind it.
 */
function untilNextPress({ isOver }: Pick<ReturnType<typeof keepEarlyTyping>, "isOver">): AbortSignal {
  const pressing = new AbortController();
  const { signal } = pressing;
  // Enter may still be held that has confirmed the name.
  window.addEventListener("keydown", ({ repeat }) => repeat || !isOver() || pressing.abort(), {
    capture: true,
    signal,
  });
  window.addEventListener("pointerdown", () => pressing.abort(), { capture: true, signal });
  return signal;
}

/** Answers the id of its chat. */
async function createContents(projectId: string, createTrack: () => Promise<unknown>): Promise<string | null> {
  await createTrack().catch((error) => pageLogger.warn("Failed to create initial track for new project", error));
  return createFirstChat(projectId, "Failed to create initial chat for new project");
}
