import {
  CANCELLED_TOOL_ERROR_TEXT,
  isDeclinedMediaRequest,
  isTurnEndingTool,
  SETTLED_TOOL_PART_STATES,
  toolNameOfPart,
} from "@corvane/agent-contracts";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import { TOOL_CANCELED_ERROR } from "../../tools/results/toolResultEnvelope.ts";
import { type ChatMessage, type ChatToolPart, isChatToolPart, lastStepParts } from "../chatMessage.ts";

/** The calls of the reply's last step that the page runs, and whose results say something to the model. */
export function trailingInformativeCalls(messages: readonly ChatMessage[]): ChatToolPart[] {
  const last = messages.at(-1);
  if (last?.role !== "assistant") return [];
  const step: readonly unknown[] = lastStepParts(last);
  return step.filter(
    (part): part is ChatToolPart =>
      isChatToolPart(part) && !part.providerExecuted && !isTurnEndingTool(toolNameOfPart(part.type, { ...part })),
  );
}

/** Whether the last step's results are to be sent to the model. After a cancellation the user has the next word. */
export function canContinueWithToolResults(messages: readonly ChatMessage[]): boolean {
  const calls = trailingInformativeCalls(messages);
  return (
    calls.length > 0 &&
    !calls.some(wasCanceled) &&
    calls.every(({ state = "" }) => SETTLED_TOOL_PART_STATES.includes(state))
  );
}

/**
 * A new step is shown from its first word on. Where the model had none, the results before it would still count as unread, and
 * be sent again and again.
 */
export const withWordlessStep = (messages: readonly ChatMessage[], reply: ChatMessage): readonly ChatMessage[] =>
  lastStepParts(reply).length > 0
    ? messages
    : messages.map((message) => (message.id === reply.id ? { ...message, parts: [...message.parts, STEP] } : message));

const STEP = { type: "step-start" } as const;

/** The call with its answer. What was said of a failure before goes. */
export function settledToolPart(part: ChatToolPart, output: unknown): ChatToolPart {
  const { type, toolCallId, input, title, providerExecuted, callProviderMetadata, toolName } = part;
  return {
    type,
    toolCallId,
    input,
    state: "output-available",
    output,
    ...pickDefined({ title, providerExecuted, callProviderMetadata }),
    ...(type === "dynamic-tool" && pickDefined({ toolName })),
  };
}

/**
 * A failure that merely speaks of it, such as of a track called "Cancel", is the model's to mend. That the user doesn't want
 * to export or record something is an answer to what it has asked.
 */
function wasCanceled({ errorText, output }: ChatToolPart): boolean {
  if (isDeclinedMediaRequest(output)) return false;
  const { status, error }: { status?: unknown; error?: unknown } = isRecord(output) ? output : {};
  return status === "canceled" || error === TOOL_CANCELED_ERROR.message || errorText === CANCELLED_TOOL_ERROR_TEXT;
}
