/*
 * Ties the steps of a new chat to the page's stores, hosts and settings. The hooks run on render,
 * while the project, the project list and the host that asks the user are read when the returned
 * function is called, so a click sees them as they are then.
 */
import { shellStore } from "@corvane/page/appState";
import { chatProjectHost, projectStore, useCreateAndOpenNewProject } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { usePlatformAdapter } from "@corvane/page/ui";
import { chatStore } from "../../../state/chatSlice.ts";
import { typeAhead } from "../../composer/typeAhead.ts";
import { useProjectNavigation } from "../../provider/ProjectSwitchProvider.tsx";
import { startNewChat } from "./startNewChat.ts";

/** The action of everything that reads "New chat". */
export function useStartNewChat(onProjectSelected?: () => void): () => Promise<void> {
  const { navigateToProject } = useProjectNavigation();
  const createAndOpenNewProject = useCreateAndOpenNewProject();
  const { notify } = usePlatformAdapter();
  // Without settings the comparison below yields false, and the user is asked for a project.
  const settings = useOptionalUserSettings()?.settings;
  return () =>
    startNewChat({
      notify,
      navigateToProject,
      createAndOpenNewProject,
      onProjectSelected,
      currentProjectId: sessionStore.getState().projectId || null,
      listProjects: () => projectStore.getState().projects,
      alwaysInActiveProject: settings?.always_create_agent_in_active_project === true,
      requestChatProject: async () => chatProjectHost.read().request({}),
      createChat: (...chat) => typeAhead(chatStore.getState().createChat(...chat)),
      // The chat is brought into view before the caller hears of it.
      onCreated() {
        shellStore.getState().showChat();
        onProjectSelected?.();
      },
    });
}
