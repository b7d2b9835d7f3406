/*
 * Finds the user message that led to an assistant message and shows it as a quote that scrolls the
 * chat there when clicked. Without a chat context, a matching message or any text in it, nothing
 * is drawn.
 */
import { type ChatMessage, scrollToChatMessage, useOptionalChatContext } from "../../views/index.ts";

const TURN_PROMPT_MAX_CHARS = 90;

/** What the user had asked for, as a way to that place in the chat. */
export function TurnPromptQuote({ assistantMessageId }: { readonly assistantMessageId: string }) {
  const prompt = findTurnPrompt(useOptionalChatContext()?.messages ?? [], assistantMessageId);
  if (!prompt) return null;
  return (
    <button
      type="button"
      className="turn-quote cut"
      title="Show in chat"
      onClick={() => void scrollToChatMessage(prompt.messageId)}
    >
      “{prompt.text}”
    </button>
  );
}

function findTurnPrompt(
  messages: readonly ChatMessage[],
  assistantMessageId: string,
): { readonly messageId: string; readonly text: string } | null {
  // An unknown id gives -1, which is raised to 0 below: the slice is then empty and no prompt is
  // found. A plain slice to -1 would search almost the whole chat.
  const end = messages.findIndex(({ id }) => id === assistantMessageId);
  const message = messages.slice(0, Math.max(0, end)).findLast(({ role }) => role === "user");
  const texts = message?.parts.flatMap((part) => (part.type === "text" ? part.text : [])) ?? [];
  const text = texts.join(" ").replace(/\s+/g, " ").trim();
  if (!message || !text) return null;
  // The ellipsis counts towards the limit: 91 characters become 89 and the ellipsis, 90 in all.
  const isLong = text.length > TURN_PROMPT_MAX_CHARS;
  return { messageId: message.id, text: isLong ? `${text.slice(0, TURN_PROMPT_MAX_CHARS - 1)}…` : text };
}
