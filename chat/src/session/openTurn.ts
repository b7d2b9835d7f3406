import { isRealUserMessage, repairInterruptedChatMessages } from "@corvane/agent-contracts";
import { type ChatMessage, lastStepParts } from "./chatMessage.ts";
import { canContinueWithToolResults } from "./turn/toolContinuation.ts";

/** Whether the latest turn has called a tool that hasn't answered yet. */
export function hasOpenCalls(messages: readonly ChatMessage[]): boolean {
  const turn = messages.slice(Math.max(0, messages.findLastIndex(isRealUserMessage)));
  return repairInterruptedChatMessages(turn, "", "never").hadInProgressTools;
}

/** Whether the latest turn has begun and, for all that the messages say, not ended. */
export function isTurnOpen(messages: readonly ChatMessage[]): boolean {
  const last = messages.at(-1);
  if (!last) return false;
  // The service stores the reply before the model has said anything.
  const isUnanswered = last.role === "user" || lastStepParts(last).length === 0;
  return isUnanswered || hasOpenCalls(messages) || canContinueWithToolResults(messages);
}
