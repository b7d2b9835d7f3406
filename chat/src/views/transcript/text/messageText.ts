import type { ChatMessage } from "../../../session/chatMessage.ts";

export const COMPACTION_SUMMARY_TEXT = "Chat context summarized.";

export const joinedMessageText = ({ parts }: Pick<ChatMessage, "parts">): string =>
  (parts ?? []).map((part) => (part.type === "text" && typeof part.text === "string" ? part.text : "")).join("");

/** Hides that an error asks for a retry: the chat offers its own. */
export const withoutRetryAdvice = (text: string): string => text.replace(/\s*please retry\.\s*$/i, "");
