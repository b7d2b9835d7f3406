/*
 * Loads a stored chat's messages, lets the settlement router put a tool's output into them, and
 * saves the result. The router works on a local copy through callbacks, so the stored chat changes
 * only with the save at the end.
 */
import { describeApiError } from "@corvane/page/api";
import type { ChatMessage } from "../session/chatMessage.ts";
import { isChatToolPart } from "../session/chatMessage.ts";
import { settledToolPart } from "../session/turn/toolContinuation.ts";
import { type SettledCall, ToolCallSettlementRouter } from "../tools/dispatch/toolCallSettlementRouter.ts";
import { chatStore } from "./chatSlice.ts";

/** Writes a tool's result into a chat that isn't open, wherever that is kept. False when there is no such call any more. */
export async function settleStoredToolOutput(chatId: string, call: SettledCall, output: unknown): Promise<boolean> {
  const { loadChatMessages, saveChatMessages } = chatStore.getState();
  let messages = await loadChatMessages(chatId).catch((error): ChatMessage[] => {
    // The chat was deleted.
    if (describeApiError(error).status === 404) return [];
    // Other failures are passed on, so that a failed load isn't mistaken for a call that no longer
    // exists.
    throw error;
  });
  // The callbacks replace the local variable, and getMessages reads it anew, so the router sees
  // its own changes.
  const router = new ToolCallSettlementRouter({
    getMessages: () => messages,
    addToolOutput({ toolCallId, output: result }) {
      messages = withToolOutput(messages, toolCallId, result);
    },
    replaceMessage(index, message) {
      messages = messages.with(index, message);
    },
  });
  // Nothing is saved unless the call is found and the router reports it as settled. A deleted chat
  // has no messages and ends here.
  if (!router.hasToolCallTarget(call.toolCallId) || !(await router.settleToolOutputOnce(call, output))) return false;
  await saveChatMessages(chatId, messages);
  return true;
}

function withToolOutput(messages: readonly ChatMessage[], toolCallId: string, output: unknown): ChatMessage[] {
  const isAsked = (part: unknown) => isChatToolPart(part) && part.toolCallId === toolCallId;
  // Searches from the end, so the latest assistant message with this call gets the output. No
  // match gives -1, hence no message, and an unchanged copy is returned.
  const index = messages.findLastIndex(({ role, parts }) => role === "assistant" && parts.some(isAsked));
  const message = messages[index];
  if (!message) return [...messages];
  const parts = message.parts.map((part) =>
    isChatToolPart(part) && isAsked(part) ? (settledToolPart(part, output) as typeof part) : part,
  );
  return messages.with(index, { ...message, parts });
}
