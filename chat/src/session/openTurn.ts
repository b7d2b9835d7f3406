import { isRealUserMessage, repairInterruptedChatMessages } from "@corvane/agent-contracts";
import type { ChatMessage } from "./chatMessage.ts";

/** Whether the latest turn has called a tool that hasn't answered yet. */
export function hasOpenCalls(messages: readonly ChatMessage[]): boolean {
  const turn = messages.slice(Math.max(0, messages.findLastIndex(isRealUserMessage)));
  return repairInterruptedChatMessages(turn, "", "never").hadInProgressTools;
}

/** Whether the latest turn has begun and, for all that the messages say, not ended. */
export const isTurnOpen = (messages: readonly ChatMessage[]): boolean =>
  messages.at(-1)?.role === "user" || hasOpenCalls(messages);
