import { type ChatMessage, isChatToolPart } from "../../session/chatMessage.ts";

/** Without the replies that only repeat tool calls of earlier ones: a turn that was sent again left them behind. */
export function dedupeReplayedAssistantMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  const seen = new Set<string>();
  return messages.filter((message) => {
    if (typeof message !== "object" || message === null) return false;
    const calls = message.role === "assistant" ? toolCallKeys(message) : [];
    if (calls.length > 0 && calls.every((key) => seen.has(key))) return false;
    for (const key of calls) seen.add(key);
    return true;
  });
}

function toolCallKeys({ parts }: ChatMessage): string[] {
  const calls: readonly object[] = Array.isArray(parts) ? parts : [];
  return calls.flatMap((part) => (isChatToolPart(part) && part.toolCallId ? [`${part.type}:${part.toolCallId}`] : []));
}
