/*
 * Looks a chat up in two collections, the flat list of available chats and the lists by project,
 * and derives from the result who keeps its messages and which task list it carries. The lookup
 * itself takes both collections as arguments, while persistenceModeOf and knownChat read the
 * stores afresh at the time of the call and hold nothing in between.
 */
import { type AgentTaskListSnapshot, parseAgentTaskListSnapshot } from "@corvane/agent-contracts";
import {
  isUnpublishedLifecycle,
  type ProjectChat,
  type ProjectChats,
  type ProjectItem,
  projectStore,
} from "@corvane/page/project/catalog";
import type { ChatPersistenceMode } from "../../session/turn/agentChatSessionConfig.ts";
import { chatStore } from "../../state/chatSlice.ts";

type KnownChats = Pick<ProjectChats, "availableChats" | "chatsByProjectId">;

/**
 * The flat list wins when both collections hold the id. The project's own list is searched only
 * without a match there, and a project with no entry gives undefined.
 */
const findKnownChat = (
  chats: readonly ProjectChat[],
  chatsByProjectId: ProjectChats["chatsByProjectId"],
  chatId: string,
  projectId: string,
): ProjectChat | undefined =>
  chats.find(({ id }) => id === chatId) ?? chatsByProjectId.get(projectId)?.find(({ id }) => id === chatId);

/** A local chat is kept on this device, wherever its project is. */
export const isLocalChat = (chat: ProjectChat | undefined): boolean => chat?.metadata?.storage === "local";

/** Whether the desktop stores the chat's messages, not the hosted service. */
export function isClientPersistedChat(
  projectId: string | null,
  chatId: string | null,
  chats: readonly ProjectChat[],
  projects: readonly Pick<ProjectItem, "id" | "lifecycle">[],
  chatsByProjectId: ProjectChats["chatsByProjectId"],
): boolean {
  // A missing id means false, which persistenceModeOf turns into "server".
  if (!projectId || !chatId) return false;
  // Either reason is enough, so in an unpublished project even a chat that neither collection
  // knows counts as kept by the client.
  return (
    isLocalChat(findKnownChat(chats, chatsByProjectId, chatId, projectId)) ||
    isUnpublishedLifecycle(projects.find(({ id }) => id === projectId)?.lifecycle)
  );
}

export function persistenceModeOf(projectId: string | null, chatId: string | null): ChatPersistenceMode {
  const { availableChats, chatsByProjectId } = chatStore.getState();
  const { projects } = projectStore.getState();
  return isClientPersistedChat(projectId, chatId, availableChats, projects, chatsByProjectId) ? "client" : "server";
}

export const knownChat = (chatId: string, projectId: string): ProjectChat | undefined => {
  const { availableChats, chatsByProjectId } = chatStore.getState();
  return findKnownChat(availableChats, chatsByProjectId, chatId, projectId);
};

/** Undefined also when what is stored is no task list. */
export function readChatTaskList(
  { availableChats, chatsByProjectId }: KnownChats,
  chatId: string,
  projectId: string,
): AgentTaskListSnapshot | undefined {
  const chat = findKnownChat(availableChats, chatsByProjectId, chatId, projectId);
  return parseAgentTaskListSnapshot(chat?.metadata?.agentTaskList);
}
