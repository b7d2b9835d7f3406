import { firstUserMessageText, normalizeChatTitle, repairInterruptedChatMessages } from "@corvane/agent-contracts";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { sessionStore } from "@corvane/page/session";
import type { ChatMessage } from "../../session/chatMessage.ts";
import type { AgentChatSession } from "../../session/turn/agentChatSession.ts";
import { readModelRequest } from "../../state/chatModelRequest.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { createChatTaskListWriter } from "../../state/chatTaskListWriter.ts";
import type { ContinuationOptions } from "../../tools/questions/agentQuestionCoordinator.ts";
import { buildAgentClientContext } from "./agentClientContext.ts";
import { knownChat, persistenceModeOf, readChatTaskList } from "./chatLookup.ts";
import type { ChatDesk } from "./messageSender.ts";
import type { StoredTranscripts } from "./storedTranscripts.ts";

/** The task lists are kept with their chats. */
export const chatTaskLists = createChatTaskListWriter({
  writeTaskList: ({ chatId, projectId, snapshot }) =>
    chatStore.getState().updateChat(chatId, { metadata: { agentTaskList: snapshot } }, projectId),
  readTaskList: ({ chatId, projectId }) => readChatTaskList(chatStore.getState(), chatId, projectId),
});

/** Closes what the turn has left open, says that it was cancelled, and keeps that. */
export function cancelGeneration(session: AgentChatSession, transcripts: StoredTranscripts): void {
  session.stop();
  const { messages } = session.getSnapshot();
  session.setMessages(repairInterruptedChatMessages(messages, session.chatId, "always").messages as ChatMessage[]);
  transcripts.save(session);
}

/** How a turn goes on after the user's answers, also in a chat that they have left meanwhile. */
export async function questionContinuation(
  { settings }: Pick<ChatDesk, "settings">,
  { chatId, projectId }: { readonly chatId: string; readonly projectId: string },
): Promise<ContinuationOptions | null> {
  const isOpen = () => sessionStore.getState().projectId === projectId;
  if (!isOpen()) return null;
  const clientContext = await buildAgentClientContext({
    view: getAppView(),
    chats: chatStore.getState(),
    settings: settings(),
    projectId,
    chatId,
  });
  if (!isOpen()) return null;
  return {
    chatId,
    projectId,
    clientContext,
    modelRequest: readModelRequest(settings()),
    persistenceMode: persistenceModeOf(projectId, chatId),
  };
}

/** A chat of this device gets its title from its first message; the hosted service finds one for the others. */
export async function updateLocalChatTitle(chatId: string, messages: readonly ChatMessage[]): Promise<void> {
  const { projectId } = sessionStore.getState();
  if (persistenceModeOf(projectId, chatId) !== "client") return;
  const chat = projectId ? knownChat(chatId, projectId) : undefined;
  const known = chat?.title?.trim().toLowerCase() ?? "";
  if (!chat || (known !== "" && known !== "new chat")) return;
  const title = normalizeChatTitle(firstUserMessageText(messages));
  if (!title) return;
  try {
    await chatStore.getState().updateChat(chatId, { title }, projectId);
  } catch (error) {
    pageLogger.error("[ChatProvider] Failed to update local chat title:", error);
  }
}
