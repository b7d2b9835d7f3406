import { isLostRequest, messageOf, pageLogger } from "@corvane/page/log";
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
import { describeGoneProject } from "../../provider/goneProject.ts";
import { useProjectNavigation } from "../../provider/ProjectSwitchProvider.tsx";

interface Preparation {
  readonly running: Promise<string> | null;
  /** Why it failed, in the project that was open then. */
  readonly failure: { readonly text: string; readonly projectId: string } | null;
}

/** Outlives the view, which goes away and comes back while a project opens. */
const preparation = createStore<Preparation>(() => ({ running: null, failure: null }));

/**
 * The latest project that was made here. While the list has the same time of opening for it as before (a new project has
 * that of its making), it couldn't be opened, and the next try is about that one.
 */
let made: { readonly openedAt: unknown; readonly target: Parameters<NavigateToProject> } | undefined;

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
  const { running } = useStore(preparation);
  const projectId = sessionStore.use.projectId();
  return {
    ensureProject: () => ensureProject({ navigateToProject, createAndOpenNewProject, notify }),
    isBootstrapping: running !== null,
    bootstrapError: preparationFailureIn(projectId),
  };
}

/** Another project has nothing to do with it. */
export function preparationFailureIn(projectId: string): string | null {
  const { failure } = preparation.getState();
  return failure?.projectId === projectId ? failure.text : null;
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
  preparation.setState({ running: started, failure: null });
  try {
    return await started;
  } catch (error) {
    const projectId = openProjectId();
    const text = (await describeGoneProject(projectId, error)) ?? describeFailure(error);
    preparation.setState({ failure: { text, projectId } });
    throw error;
  } finally {
    preparation.setState({ running: null });
  }
}

/** The chats of a project that the hosted service has are made there. */
function describeFailure(error: unknown): string {
  return error instanceof Error && isLostRequest(error)
    ? "A new chat needs a connection to Corvane, and there is none right now. Your message stays here: check your connection, and send it again."
    : messageOf(error, "Failed to prepare workspace");
}

const openProjectId = (): string => sessionStore.getState().projectId || "";
const readyProjectId = (): string => (chatStore.getState().currentChatId ? openProjectId() : "");

async function resolveWorkspaceProject(openers: ProjectOpeners): Promise<string> {
  if (openProjectId()) return ensureCurrentChat();
  const { createAndOpenNewProject } = openers;
  const navigateToProject = openOrTell(openers.notify, async (...target) => {
    made = { openedAt: listedProject(target[0])?.openedAt, target };
    return openers.navigateToProject(...target);
  });
  const listed = made && listedProject(made.target[0]);
  if (made && listed && listed.openedAt === made.openedAt) {
    await navigateToProject(...made.target);
    return ensureCurrentChat();
  }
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

const listedProject = (projectId: string) => projectStore.getState().projects.find(({ id }) => id === projectId);

/** The chats that are just being made, by project. */
const comingChats = new Map<string, Promise<unknown>>();

/** Nothing without an open project. Whoever asks while its chat is being made waits for that one. */
export async function ensureCurrentChat(): Promise<string> {
  const projectId = openProjectId();
  const { currentChatId, createChat } = chatStore.getState();
  if (!projectId || currentChatId) return projectId;
  const coming =
    comingChats.get(projectId) ?? createChat("New Chat", projectId).finally(() => comingChats.delete(projectId));
  comingChats.set(projectId, coming);
  await coming;
  return projectId;
}
