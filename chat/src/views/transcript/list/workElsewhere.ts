import { sessionStore } from "@corvane/page/session";
import { type ChatMessage, latestUserMessageId } from "../../../session/chatMessage.ts";
import { isTurnOpen } from "../../../session/openTurn.ts";
import { chatActivityStore } from "../../../state/chatActivitySlice.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import { openQuestionOf } from "../../../tools/questions/openQuestion.ts";
import { useChatContext } from "../../provider/chatContext.ts";
import { persistenceModeOf } from "../../provider/chatLookup.ts";

/** Says of the open chat that another device's turn isn't over there. */
export function useWorkElsewhere(): string | null {
  const { messages, isAssistantBusy } = useChatContext();
  const chatId = chatStore.use.currentChatId();
  const own = chatActivityStore((state) => chatId && state.activityByChatId.get(chatId)?.latestRun?.userMessageId);
  const isShared = persistenceModeOf(sessionStore.use.projectId() || null, chatId) === "server";
  return isShared && !isAssistantBusy ? describeWorkElsewhere(messages, own ?? null) : null;
}

/** Whether the other device is still on cannot be known. `ownMessageId` began this device's latest turn. */
export function describeWorkElsewhere(messages: readonly ChatMessage[], ownMessageId: string | null): string | null {
  const isStored = messages.at(-1)?.metadata?.isHistorical;
  if (!isStored || !isTurnOpen(messages) || latestUserMessageId(messages) === ownMessageId) return null;
  const asked = openQuestionOf(messages)?.input.questions.map(({ question }) => `“${question}”`);
  return asked
    ? `The agent has asked ${asked.join(" and ")} on another device, and waits for the answer there.`
    : "The agent may still be at work on this on another device.";
}
