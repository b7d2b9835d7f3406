import { pageLogger } from "@corvane/page/log";
import type {
  ChatProjectAnswer,
  CreateAndOpenNewProject,
  NavigateToProject,
  ProjectItem,
} from "@corvane/page/project/catalog";

export interface NewChatSteps {
  readonly currentProjectId: string | null;
  /** As it is at the moment of the call. */
  listProjects(): readonly Pick<ProjectItem, "id" | "name">[];
  readonly alwaysInActiveProject: boolean;
  requestChatProject(): Promise<ChatProjectAnswer>;
  createChat(title: string, projectId: string): Promise<{ readonly id: string }>;
  readonly navigateToProject: NavigateToProject;
  readonly createAndOpenNewProject: CreateAndOpenNewProject;
  readonly onProjectSelected?: () => void;
  onCreated(chatId: string): void;
}

/** Makes a chat in the open project, or in the one that the user chooses. Never fails: there is nobody to tell. */
export async function startNewChat(steps: NewChatSteps): Promise<void> {
  try {
    const findProject = (id: string | null) => steps.listProjects().find((project) => project.id === id);
    const openId = findProject(steps.currentProjectId)?.id;
    const answer = await chooseProject(steps, openId);
    if (answer.action === "cancel") return;
    if (answer.action === "create") {
      const { navigateToProject, onProjectSelected } = steps;
      const { name } = answer;
      await steps.createAndOpenNewProject({
        navigateToProject,
        onProjectSelected,
        promptForName: async () => (name ? { action: "create", name } : { action: "skip" }),
      });
      return;
    }
    const { projectId } = answer;
    const create = () => createIn(steps, projectId);
    if (projectId === openId) return await create();
    // The list may have changed while the user was choosing.
    const project = findProject(projectId);
    if (project) await steps.navigateToProject(project.id, project.name, create);
  } catch (error) {
    pageLogger.error("Failed to start new chat:", error);
  }
}

const chooseProject = async (steps: NewChatSteps, openId: string | undefined): Promise<ChatProjectAnswer> =>
  openId && steps.alwaysInActiveProject ? { action: "select", projectId: openId } : steps.requestChatProject();

async function createIn({ createChat, onCreated }: NewChatSteps, projectId: string): Promise<void> {
  try {
    onCreated((await createChat("New Chat", projectId)).id);
  } catch (error) {
    pageLogger.error("Failed to create chat:", error);
  }
}
