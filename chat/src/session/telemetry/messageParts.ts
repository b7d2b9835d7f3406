/*
 * Sorts a message part by its type string into one of five kinds, and tells whether a tool part is
 * still in one of its two input states.
 */
import { type ChatMessagePart, isToolPartType } from "../chatMessage.ts";

type MessagePartKind = "text" | "reasoning" | "tool_input" | "step" | "other";

export function messagePartKind({ type }: Pick<ChatMessagePart, "type">): MessagePartKind {
  if (type === "text" || type === "reasoning") return type;
  if (type === "step-start") return "step";
  return isToolPartType(type) ? "tool_input" : "other";
}

export const isPendingToolInputPart = (part: { readonly type: string; readonly state?: unknown }): boolean =>
  isToolPartType(part.type) && (part.state === "input-streaming" || part.state === "input-available");
