import { createHash } from "node:crypto";
import type { LanguageModelMiddleware } from "ai";

type Options = Parameters<NonNullable<LanguageModelMiddleware["transformParams"]>>[0]["params"];

/**
 * Many models on one's own computer take a conversation only when user and assistant speak by turns. Otherwise, they would
 * refuse all that is said in a chat once a question in it got no answer, or was followed by another one.
 */
export function takingTurns(prompt: Options["prompt"]): Options["prompt"] {
  const turns: Options["prompt"] = [];
  for (const message of prompt) {
    const last = turns.at(-1);
    if (message.role === "assistant" && last?.role === "assistant") {
      turns[turns.length - 1] = { ...last, content: [...last.content, PARAGRAPH, ...message.content] };
      continue;
    }
    if (message.role === "user" && (last?.role === "user" || last?.role === "tool")) turns.push(INTERRUPTED);
    turns.push(message);
  }
  return turns;
}

/** Some servers put the pieces of a message together as they are. */
const PARAGRAPH = { type: "text", text: "\n\n" } as const;

const INTERRUPTED: Options["prompt"][number] = {
  role: "assistant",
  content: [{ type: "text", text: "There is a new message for me." }],
};

/** Some models take no call back whose id hasn't exactly nine letters and digits, and a chat may have begun with others. */
export const withShortCallIds = (prompt: Options["prompt"]): Options["prompt"] =>
  prompt.map((message) =>
    message.role === "assistant" || message.role === "tool"
      ? ({ ...message, content: message.content.map(withShortId) } as typeof message)
      : message,
  );

const withShortId = <Part extends object>(part: Part): Part =>
  "toolCallId" in part
    ? { ...part, toolCallId: createHash("sha256").update(String(part.toolCallId)).digest("hex").slice(0, 9) }
    : part;
