/*
 * Finds the project that a new chat belongs to and makes the chat there, reaching everything
 * outside through the steps it is handed. The choice comes first. It ends the run, makes a new
 * project, creates the chat at once in the open project, or opens another project and creates the
 * chat once that is open. What fails in an attempted step goes to notify, with a way to try it
 * again.
 */
import { attemptOrTell } from "@corvane/page/log";
import {
  type ChatProjectAnswer,
  type CreateAndOpenNewProject,
  type NavigateToProject,
  openOrTell,
  type ProjectItem,
} from "@corvane/page/project/catalog";
import type { PlatformAdapter } from "@corvane/page/session";

export interface NewChatSteps {
  readonly currentProjectId: string | null;
  /** As it is at the moment of the call. */
  listProjects(): readonly Pick<ProjectItem, "id" | "name">[];
  /**
   * Counts only while the list holds the current project. With none open, the user is asked all
   * the same.
   */
  readonly alwaysInActiveProject: boolean;
  requestChatProject(): Promise<ChatProjectAnswer>;
  createChat(title: string, projectId: string): Promise<{ readonly id: string }>;
  readonly navigateToProject: NavigateToProject;
  readonly createAndOpenNewProject: CreateAndOpenNewProject;
  readonly onProjectSelected?: () => void;
  onCreated(chatId: string): void;
  readonly notify: PlatformAdapter["notify"];
}

/** Makes a chat in the open project, or in the one that the user chooses. Tells the user what went wrong. */
export async function startNewChat(steps: NewChatSteps): Promise<void> {
  const findProject = (id: string | null) => steps.listProjects().find((project) => project.id === id);
  const attempt = (failure: string, work: () => Promise<unknown>) => attemptOrTell(steps.notify, failure, work);
  // An id that the list doesn't hold counts as no open project.
  const openId = findProject(steps.currentProjectId)?.id;
  const answer = await chooseProject(steps, openId);
  if (answer.action === "cancel") return;
  if (answer.action === "create") {
    const { onProjectSelected } = steps;
    const { name } = answer;
    const navigateToProject = openOrTell(steps.notify, steps.navigateToProject);
    // The name is known by now, so nobody is asked again: "Song" gives create with that name, a
    // missing or empty one gives skip.
    const promptForName = async () => (name ? ({ action: "create", name } as const) : ({ action: "skip" } as const));
    await attempt("The project couldn’t be created.", () =>
      steps.createAndOpenNewProject({ navigateToProject, onProjectSelected, promptForName }),
    );
    return;
  }
  const { projectId } = answer;
  const create = () =>
    attempt("The chat couldn’t be created.", async () =>
      steps.onCreated((await steps.createChat("New Chat", projectId)).id),
    );
  if (projectId === openId) return create();
  // The list may have changed while the user was choosing.
  const project = findProject(projectId);
  if (!project) return;
  // The chat's creation reports its own failure, so it isn't told as a project that couldn't be
  // opened.
  await attempt("The project couldn’t be opened.", () => steps.navigateToProject(project.id, project.name, create));
}

const chooseProject = async (steps: NewChatSteps, openId: string | undefined): Promise<ChatProjectAnswer> =>
  openId && steps.alwaysInActiveProject ? { action: "select", projectId: openId } : steps.requestChatProject();
