import { createContext, useContext } from "react";
import { defineStorePort } from "../../store/storePort.ts";

/** Opens a project, after asking the user where something would be lost. Then runs the step. */
export type NavigateToProject = (
  projectId: string,
  projectName: string,
  afterOpen?: () => void | Promise<void>,
) => Promise<"completed" | "cancelled">;

export type NewProjectNameAnswer =
  | { readonly action: "cancel" }
  /** The project gets the usual name. */
  | { readonly action: "skip" }
  | { readonly action: "create"; readonly name: string }
  /** The user wants to open a project's file instead. */
  | { readonly action: "import" };

export interface NewProjectNameRequest {
  readonly canImport?: boolean;
}

export const newProjectNameHost = defineStorePort<{
  request(request: NewProjectNameRequest): Promise<NewProjectNameAnswer>;
}>("newProjectNameHost", "workspace/NewProjectNameModal");

export type ChatProjectAnswer =
  | { readonly action: "select"; readonly projectId: string }
  | { readonly action: "create"; readonly name?: string }
  | { readonly action: "cancel" };

/** Asks in which project a new chat is to be. */
export const chatProjectHost = defineStorePort<{
  request(request: Readonly<Record<string, never>>): Promise<ChatProjectAnswer>;
}>("chatProjectHost", "workspace/NewAgentProjectPicker");

export interface ProjectCreationOptions {
  readonly navigateToProject: NavigateToProject;
  readonly onProjectSelected?: () => void;
  /** Answers in place of the dialog. */
  readonly promptForName?: (request: NewProjectNameRequest) => Promise<NewProjectNameAnswer>;
}

export type CreateAndOpenNewProject = (options: ProjectCreationOptions) => Promise<void>;

export const ProjectCreationContext = createContext<CreateAndOpenNewProject | null>(null);

export function useCreateAndOpenNewProject(): CreateAndOpenNewProject {
  const createAndOpenNewProject = useContext(ProjectCreationContext);
  if (!createAndOpenNewProject) {
    throw new Error("useCreateAndOpenNewProject must be used within a ProjectCreationProvider");
  }
  return createAndOpenNewProject;
}
