import { type ChatMessage, isToolPartType } from "../../../session/chatMessage.ts";
import { type ResultData, recordOf } from "../../cards/resultData.ts";

// What is seen of the agent's work, told apart by short digests: a reply may be long, and is looked at with every word.

/** The reply that the user waits for or has just got. */
export function latestAssistantMessageOfTurn(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const reply = messages.findLast(({ role }) => role === "user" || role === "assistant");
  return reply?.role === "assistant" ? reply : undefined;
}

/** Whether a card of the message shows its own progress. */
export const hasInProgressActivity = ({ parts }: ChatMessage): boolean =>
  parts.map(fieldsOf).some(({ type, state }) => {
    if (type === "reasoning") return state !== "done";
    return isToolPartType(type) && state !== "output-available" && state !== "output-error";
  });

export const hasVisibleAssistantContent = ({ parts }: ChatMessage): boolean =>
  parts
    .map(fieldsOf)
    .some(({ type, text }) =>
      type === "text" ? textOf(text).trim() !== "" : type === "reasoning" || isToolPartType(type),
    );

/** Changes whenever the user sees more of the current reply; undefined while there is nothing to see. */
export function chatProgressSignature(messages: readonly ChatMessage[]): string | undefined {
  const reply = latestAssistantMessageOfTurn(messages);
  const pieces = reply?.parts.map(fieldsOf).flatMap((part, index): string[] => {
    const { type, text, state, toolCallId, input, output, errorText } = part;
    if (type === "text") return textOf(text).trim() ? [`text:${index}:${progressTextDigest(textOf(text))}`] : [];
    if (type === "reasoning") return [`reasoning:${index}:${textOf(state)}:${progressTextDigest(textOf(text))}`];
    if (!isToolPartType(type)) return [];
    const digests = [progressValueDigest(input), progressValueDigest(output), progressTextDigest(textOf(errorText))];
    return [["tool", index, type, textOf(toolCallId), textOf(state), ...digests].join(":")];
  });
  return reply && pieces && pieces.length > 0 ? `${reply.id}:${pieces.join("|")}` : undefined;
}

const fieldsOf = (part: unknown): ResultData => recordOf(part) ?? {};
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export function progressTextDigest(text: string): string {
  const trimmed = text.trim();
  return trimmed ? `${trimmed.length}:${trimmed.slice(0, 16)}:${trimmed.slice(-16)}` : "0";
}

export function progressValueDigest(value: unknown): string {
  if (typeof value === "string") return progressTextDigest(value);
  if (typeof value === "number" || typeof value === "boolean") return String(value);
  if (Array.isArray(value)) return `a${value.length}`;
  if (typeof value !== "object" || value === null) return "";
  try {
    const json = JSON.stringify(value);
    return json ? `${json.length}:${json.slice(0, 32)}` : "{}";
  } catch {
    return "{?}";
  }
}
