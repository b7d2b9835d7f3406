import { type ProjectItem, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import type { ReactNode } from "react";
import { useChatContext } from "../provider/chatContext.ts";
import "./panel.css";

interface ChatBreadcrumbProps {
  readonly projectName?: string | null;
  readonly chatTitle?: string | null;
  /** The chat has a title, but nobody knows it yet. */
  readonly isTitleAwaited?: boolean;
  /** Stands first: whether the project is in the cloud. */
  readonly syncSlot?: ReactNode;
}

/** Says in the panel's header where one is. */
export function ChatBreadcrumb({ projectName, chatTitle, isTitleAwaited, syncSlot }: ChatBreadcrumbProps) {
  const project = projectName?.trim() || "None";
  const chat = chatTitle?.trim() || (isTitleAwaited ? "" : "New Chat");
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in.
    <div role="group" className="chat-breadcrumb" aria-label={`Current project ${project}, Current chat ${chat}`}>
      {syncSlot}
      <span className="cut label" title={project} data-testid="studio-current-project">
        {project}
      </span>
      <span className="label" aria-hidden="true">
        /
      </span>
      <span className="cut" title={chat} data-testid="studio-current-chat">
        {chat}
      </span>
    </div>
  );
}

export function CurrentChatBreadcrumb({ syncSlot }: Pick<ChatBreadcrumbProps, "syncSlot">) {
  const { availableChats, currentChatId } = useChatContext();
  const projectName = resolveCurrentProjectName(
    projectStore.use.projects(),
    sessionStore.use.projectId(),
    sessionStore.use.projectName(),
  );
  const chat = availableChats.find(({ id }) => id === currentChatId);
  return (
    <ChatBreadcrumb
      projectName={projectName}
      chatTitle={chat?.title}
      isTitleAwaited={Boolean(currentChatId) && !chat}
      syncSlot={syncSlot}
    />
  );
}

/** The list knows of a new name first. */
export const resolveCurrentProjectName = (
  projects: readonly Pick<ProjectItem, "id" | "name">[],
  projectId: string | null,
  projectName: string | null,
): string | undefined => projects.find(({ id }) => id === projectId)?.name.trim() || projectName?.trim() || undefined;
