import { messageOf, pageLogger } from "@corvane/page/log";
import {
  type CreateAndOpenNewProject,
  type NavigateToProject,
  openOrTell,
  projectStore,
  useCreateAndOpenNewProject,
} from "@corvane/page/project/catalog";
import { hasLocalProjectBridge } from "@corvane/page/project/core";
import { type PlatformAdapter, sessionStore } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { chatStore } from "../../../state/chatSlice.ts";
import { useProjectNavigation } from "../../provider/ProjectSwitchProvider.tsx";

/** Outlives the view, which goes away and comes back while a project opens. */
const preparation = createStore<{ readonly running: Promise<string> | null; readonly error: string | null }>(() => ({
  running: null,
  error: null,
}));

interface ProjectOpeners {
  readonly navigateToProject: NavigateToProject;
  readonly createAndOpenNewProject: CreateAndOpenNewProject;
  readonly notify: PlatformAdapter["notify"];
}

interface EnsureProject {
  /** Answers the open project, which then has a current chat; nothing when the user would rather not. */
  ensureProject(): Promise<string>;
  readonly isBootstrapping: boolean;
  readonly bootstrapError: string | null;
}

export function useEnsureProject(): EnsureProject {
  const { navigateToProject } = useProjectNavigation();
  const createAndOpenNewProject = useCreateAndOpenNewProject();
  const { notify } = usePlatformAdapter();
  const { running, error } = useStore(preparation);
  return {
    ensureProject: () => ensureProject({ navigateToProject, createAndOpenNewProject, notify }),
    isBootstrapping: running !== null,
    bootstrapError: error,
  };
}

/** Whoever asks while a project is being prepared waits for that one. */
export async function ensureProject(openers: ProjectOpeners): Promise<string> {
  const { running } = preparation.getState();
  const ready = readyProjectId();
  if (ready) return ready;
  if (running) {
    await running.catch(() => {});
    return readyProjectId();
  }
  const started = resolveWorkspaceProject(openers);
  preparation.setState({ running: started, error: null });
  try {
    return await started;
  } catch (error) {
    preparation.setState({ error: messageOf(error, "Failed to prepare workspace") });
    throw error;
  } finally {
    preparation.setState({ running: null });
  }
}

const openProjectId = (): string => sessionStore.getState().projectId || "";
const readyProjectId = (): string => (chatStore.getState().currentChatId ? openProjectId() : "");

async function resolveWorkspaceProject(openers: ProjectOpeners): Promise<string> {
  if (openProjectId()) return ensureCurrentChat();
  const { createAndOpenNewProject } = openers;
  const navigateToProject = openOrTell(openers.notify, openers.navigateToProject);
  if (hasLocalProjectBridge()) {
    await createAndOpenNewProject({ navigateToProject });
    return ensureCurrentChat();
  }
  const { project, chat } = await projectStore.getState().bootstrapProjectWithChat();
  await navigateToProject(project.id, project.name, () => {
    try {
      chatStore.getState().switchChat(chat.id);
    } catch (error) {
      pageLogger.debug("The new project's chat could not be opened:", error);
    }
  });
  return openProjectId() === project.id ? project.id : "";
}

/** Nothing without an open project. */
async function ensureCurrentChat(): Promise<string> {
  const projectId = openProjectId();
  const { currentChatId, createChat } = chatStore.getState();
  if (projectId && !currentChatId) await createChat("New Chat", projectId);
  return projectId;
}
