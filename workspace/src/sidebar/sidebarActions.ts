/*
 * Builds the functions behind the sidebar's rows and menus. Most of them hand their work to one
 * wrapper, which turns a failure into a notice. What needs its project on screen goes through
 * inProject, which navigates first if another one is open; pinning, renaming and deleting chats
 * leave the open project alone and reload the list of the project concerned. No state is kept
 * here: the stores are read at the moment of each call, because they may change while a question
 * or a request is pending.
 */
import { type ChatSessionRegistry, chatStore } from "@corvane/chat/state";
import { finalizeActiveGenerationMessages, typeAhead } from "@corvane/chat/views";
import { selectionStore, shellStore, singleTrackSelection } from "@corvane/page/appState";
import { attemptOrTell, messageOf, pageLogger } from "@corvane/page/log";
import { openOrTell, type ProjectChat, type ProjectItem, projectStore } from "@corvane/page/project/catalog";
import { type PlatformAdapter, sessionStore } from "@corvane/page/session";
import { requestConfirm, requestRename } from "@corvane/page/ui";
import { createAndOpenNewProject, navigateToProject } from "../commands/index.ts";
import { duplicateProject, showWorkspace } from "./duplicateProject.ts";
import { renameProject } from "./renameProject.ts";

/**
 * Taken from the returned object, so an action added there is known to the rows at once.
 */
export type SidebarActions = ReturnType<typeof createSidebarActions>;

interface SidebarActionDeps {
  readonly registry: ChatSessionRegistry;
  readonly notify: PlatformAdapter["notify"];
}

/**
 * Also offered as the initial name when a chat without a title is renamed.
 */
const NEW_CHAT_TITLE = "New Chat";

/** What the rows, buttons and menus of the sidebar do. None of it fails: the user is told what went wrong. */
export function createSidebarActions({ registry, notify }: SidebarActionDeps) {
  // The notice can run the work again, so work has to bear a second run, and questions to the user
  // are asked outside it.
  const attempt = (failure: string, work: () => Promise<unknown>) => attemptOrTell(notify, failure, work);

  return {
    async handleNewProject(): Promise<void> {
      try {
        await createAndOpenNewProject({ navigateToProject: openOrTell(notify, navigateToProject) });
      } catch (error) {
        pageLogger.error("Failed to create project:", error);
        notify("error", messageOf(error, "The project could not be created."));
      }
    },

    createAgentInProject: (projectId: string) =>
      attempt("The chat couldn’t be created.", () =>
        inProject(projectId, async () => {
          // If this rejects, the chat isn't shown and the user gets the notice instead.
          await typeAhead(chatStore.getState().createChat(NEW_CHAT_TITLE, projectId));
          shellStore.getState().showChat();
        }),
      ),

    openProject: (projectId: string) =>
      attempt("The project couldn’t be opened.", () => inProject(projectId, showWorkspace)),

    openDraft: (projectId: string) =>
      attempt("The project couldn’t be opened.", () =>
        inProject(projectId, () => {
          // No current chat means an empty draft; the composer is focused after the chat is shown.
          chatStore.getState().switchChat(null);
          shellStore.getState().showChat();
          shellStore.getState().requestEmptyComposerFocus();
        }),
      ),

    openAgent: (projectId: string, chatId: string) =>
      attempt("The project couldn’t be opened.", () =>
        inProject(projectId, () => {
          chatStore.getState().switchChat(chatId);
          shellStore.getState().showChat();
        }),
      ),

    togglePin: (projectId: string, { id, metadata }: ProjectChat) =>
      attempt("The chat couldn’t be pinned.", async () => {
        // Worked out from the chat that was passed in, not from the store, so trying again sets
        // the same value instead of turning it back. Missing metadata counts as not pinned.
        const pinned = metadata?.pinned !== true;
        // The other metadata is sent along, so that writing the pin doesn't drop it.
        await chatStore.getState().updateChat(id, { metadata: { ...metadata, pinned } }, projectId);
        await reloadChats(projectId);
      }),

    async renameChat(projectId: string, { id, title }: ProjectChat): Promise<void> {
      const answer = await requestRename({
        title: "Rename chat",
        label: "Chat name",
        initialValue: title || NEW_CHAT_TITLE,
        allowEmpty: true,
      });
      // Null means that the question was dismissed. An empty answer is a choice: it is saved as
      // null and takes the title away.
      if (answer === null) return;
      await attempt("The chat couldn’t be renamed.", async () => {
        await chatStore.getState().updateChat(id, { title: answer || null }, projectId);
        await reloadChats(projectId);
      });
    },

    deleteChat: (projectId: string, { id }: ProjectChat) =>
      attempt("The chat couldn’t be deleted.", async () => {
        // The registry is given the removal as a callback, so it can end the chat's session before
        // the stored chat goes.
        await registry.deleteChat(id, () => chatStore.getState().deleteChat(id, projectId));
        await reloadChats(projectId);
      }),

    renameProject: (projectId: string, typedName: string) =>
      attempt("The project couldn’t be renamed.", () => renameProject(projectId, typedName)),

    duplicateProject: (projectId: string) =>
      attempt("The project couldn’t be duplicated.", async () => {
        const project = findProject(projectId);
        if (project) await duplicateProject(project, notify);
      }),

    async deleteProject(projectId: string): Promise<void> {
      const project = findProject(projectId);
      if (!project) return;
      const isWanted = await requestConfirm({
        title: "Delete this project?",
        subject: project.name,
        explanation: ", with all its tracks and chats. This action cannot be undone.",
        keepLabel: "Keep project",
        loseLabel: "Delete project",
      });
      if (!isWanted) return;
      await attempt(`“${project.name}” couldn’t be deleted.`, async () => {
        // The project may have gone while the question stood, or before another try.
        if (!findProject(projectId)) return;
        // Has to be read before the deletion, which can clear the open project's id.
        const wasOpen = sessionStore.getState().projectId === projectId;
        try {
          // The order matters: running messages are finalized and the project is left while it
          // still exists, and only then is it deleted.
          await finalizeActiveGenerationMessages(registry, projectId, chatStore.getState().saveChatMessages);
          await registry.prepareProjectLeave(projectId);
          await projectStore.getState().deleteProject(projectId);
        } catch (error) {
          // The project stays, and so does what waits to be sent in it.
          registry.resumeFollowUpDrain(projectId);
          // Passed on so that the outer attempt tells the user; without it the failure would look
          // like a success.
          throw error;
        }
        // The user may have opened another one meanwhile.
        if (wasOpen && !sessionStore.getState().projectId) {
          // Has its own attempt, since the project is already deleted: a failure here is not
          // reported as a failed deletion, and trying again only opens the next project.
          await attempt("The next project couldn’t be opened.", openFirstProject);
        }
      });
    },
  };
}

/**
 * Looks in the current list, so undefined tells a caller that the project has gone meanwhile.
 */
const findProject = (projectId: string): ProjectItem | undefined =>
  projectStore.getState().projects.find(({ id }) => id === projectId);

const reloadChats = (projectId: string) => chatStore.getState().loadChatsForProject(projectId, { force: true });

/** Opens the project first, unless it is open. The user may prefer to stay where the agent still works. */
async function inProject(projectId: string, step: () => void | Promise<void>): Promise<void> {
  // Nothing to navigate to, so the step runs at once. A project that is no longer listed is passed
  // over, and its step doesn't run.
  if (sessionStore.getState().projectId === projectId) return step();
  const project = findProject(projectId);
  if (project) await navigateToProject(projectId, project.name, step);
}

async function openFirstProject(): Promise<void> {
  const [next] = projectStore.getState().projects;
  if (next) {
    await navigateToProject(next.id, next.name);
    return;
  }
  // With no project left, the chat and the track selection of the deleted one are cleared, as no
  // navigation will replace them.
  chatStore.getState().switchChat(null);
  const { switchTrack, setTrackListSelection } = selectionStore.getState();
  switchTrack(null);
  setTrackListSelection(singleTrackSelection(null));
}
