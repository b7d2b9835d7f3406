import { isRecord } from "@corvane/sound-catalog";

export const LAST_USER_MESSAGE_SNIPPET_LIMIT = 120;

/** Messages that carry one of these were not written by the user, though they stand in the user's place. */
const MADE_BY_THE_STUDIO = ["isCompactionSummary", "isSteerGuidance", "isEphemeralError"];

interface LastUserMessage {
  readonly id: string;
  readonly snippet: string;
}

/** The last thing that the user really wrote in a chat. */
export function readLastUserMessage(messages: readonly unknown[]): LastUserMessage | null {
  for (const message of messages.toReversed()) {
    if (!isRecord(message) || message.role !== "user") continue;
    const { id, metadata, parts } = message;
    if (typeof id !== "string" || id === "") continue;
    if (isRecord(metadata) && MADE_BY_THE_STUDIO.some((flag) => metadata[flag] === true)) continue;
    return { id, snippet: textSnippet(parts) };
  }
  return null;
}

/** The beginning of a message's text, on one line. */
export function textSnippet(parts: unknown): string {
  if (!Array.isArray(parts)) return "";
  const texts = parts.flatMap((part) =>
    isRecord(part) && part.type === "text" && typeof part.text === "string" ? [part.text] : [],
  );
  const line = texts.join(" ").replace(/\s+/g, " ").trim();
  // The limit may fall into the middle of an emoji, whose half can't be shown.
  return line.slice(0, LAST_USER_MESSAGE_SNIPPET_LIMIT).replace(/[\uD800-\uDBFF]$/, "");
}
