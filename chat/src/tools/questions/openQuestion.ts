import { type AskQuestionInput, askQuestionInputSchema } from "@corvane/agent-contracts";
import { type ChatMessage, isChatToolPart, lastStepParts } from "../../session/chatMessage.ts";

export interface OpenQuestion {
  readonly toolCallId: string;
  readonly input: AskQuestionInput;
  /** What the user had said last: it needn't have begun the turn. */
  readonly userMessageId: string | undefined;
}

/** What a stored conversation ends with, if that is a question which nobody has answered. */
export function openQuestionOf(messages: readonly ChatMessage[]): OpenQuestion | null {
  const last = messages.at(-1);
  if (last?.role !== "assistant") return null;
  const call = lastStepParts(last).find(isChatToolPart);
  if (call?.type !== "tool-ask_question" || call.state !== "input-available") return null;
  const input = askQuestionInputSchema.safeParse(call.input).data;
  if (!input) return null;
  return { toolCallId: call.toolCallId, input, userMessageId: messages.findLast(({ role }) => role === "user")?.id };
}
