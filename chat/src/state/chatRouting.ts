import { describeApiError, getAgentApiService } from "@corvane/page/api";
import { isUnpublishedLifecycle, type ProjectChat } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge, localProjectLifecycle } from "@corvane/page/project/core";
import { applyPendingChatCommands } from "./chatCommands.ts";
import { mergeChatLists } from "./chatLists.ts";
import { getLocalChat, listLocalChats } from "./localChatClient.ts";

// A chat is kept on this device or by the hosted service. Which of them is found out anew for every action: projects get
// published.

export const isUnpublishedProject = async (projectId: string): Promise<boolean> =>
  hasLocalProjectBridge() && isUnpublishedLifecycle(await localProjectLifecycle(projectId));

export async function isLocalChat(projectId: string, chatId: string, known: ProjectChat | undefined): Promise<boolean> {
  if (!hasLocalProjectBridge()) return false;
  if (await isUnpublishedProject(projectId)) return true;
  return known?.metadata?.storage === "local" || (await getLocalChat(projectId, chatId)) !== null;
}

/** All chats of a project, as the user has changed them. */
export async function listProjectChats(projectId: string): Promise<readonly ProjectChat[]> {
  if (await isUnpublishedProject(projectId)) return listLocalChats(projectId);
  const chats = await applyPendingChatCommands(projectId, await listServiceChats(projectId));
  // Last of all: while the others were asked for, a chat that the service has no more may have been kept on this device.
  return mergeChatLists(await listLocalChats(projectId), chats);
}

/** None, when the service refuses the project: it was deleted there, or is no longer shared with this user. */
async function listServiceChats(projectId: string): Promise<readonly ProjectChat[]> {
  try {
    return (await getAgentApiService().listChats(projectId)).chats;
  } catch (error) {
    const { status } = describeApiError(error);
    if (status === 403 || status === 404) return [];
    throw error;
  }
}
