import { getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { sessionStore } from "@corvane/page/session";
import { useEffect, useState } from "react";
import { type ChatMessage, latestUserMessageId } from "../../../session/chatMessage.ts";
import { isTurnOpen } from "../../../session/openTurn.ts";
import { chatActivityStore } from "../../../state/chatActivitySlice.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import { openQuestionOf } from "../../../tools/questions/openQuestion.ts";
import { useChatContext } from "../../provider/chatContext.ts";
import { persistenceModeOf } from "../../provider/chatLookup.ts";

/** Longer than an agent at work writes nothing. */
const SILENCE_MS = 10 * 60_000;

/** Says of the open chat that another device's turn isn't over there. */
export function useWorkElsewhere(): string | null {
  const { messages, isAssistantBusy } = useChatContext();
  const chatId = chatStore.use.currentChatId();
  const own = chatActivityStore((state) => chatId && state.activityByChatId.get(chatId)?.latestRun?.userMessageId);
  const isShared = persistenceModeOf(sessionStore.use.projectId() || null, chatId) === "server";
  const describe = (isSilent: boolean) =>
    isShared && !isAssistantBusy ? describeWorkElsewhere(messages, own ?? null, isSilent) : null;
  return describe(useIsSilent(describe(false) && chatId, messages));
}

/** Whether nobody has written in the chat for long. What came to nothing on another device looks as if it went on for good. */
function useIsSilent(chatId: string | null | undefined, messages: readonly ChatMessage[]): boolean {
  const [silentChatId, setSilentChatId] = useState<string | null>(null);
  // New messages are a sign of life, too.
  useEffect(() => {
    if (!chatId) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isCurrent = true;
    getAgentApiService()
      .getChat(chatId)
      .then(
        ({ updatedAt }) => {
          if (!isCurrent) return;
          const leftMs = Date.parse(updatedAt) + SILENCE_MS - Date.now();
          setSilentChatId(leftMs > 0 ? null : chatId);
          if (leftMs > 0) timer = setTimeout(setSilentChatId, leftMs, chatId);
        },
        (error) => pageLogger.debug("[ChatMessageList] When the chat was last written in isn't known:", error),
      );
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [chatId, messages]);
  return !!chatId && silentChatId === chatId;
}

/** Whether the other device is still on cannot be known. `ownMessageId` began this device's latest turn. */
export function describeWorkElsewhere(
  messages: readonly ChatMessage[],
  ownMessageId: string | null,
  isSilent: boolean,
): string | null {
  const { metadata, parts = [] } = messages.at(-1) ?? {};
  if (!metadata?.isHistorical || !isTurnOpen(messages) || latestUserMessageId(messages) === ownMessageId) return null;
  // After its tools a model may have nothing more to say.
  if (parts.length > 1 && parts.at(-1)?.type === "step-start") return null;
  const asked = openQuestionOf(messages)?.input.questions.map(({ question }) => `“${question}”`);
  if (asked) return `The agent has asked ${asked.join(" and ")} on another device, and waits for the answer there.`;
  // By then it doesn't matter where. It may have been here: a message that never left this device hides its earlier turns.
  return isSilent
    ? "Nothing more has come of this. Write a message to go on here."
    : "The agent may still be at work on this on another device.";
}
