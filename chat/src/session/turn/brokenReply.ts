import { type ChatMessage, type ChatMessagePart, isChatToolPart } from "../chatMessage.ts";

// What a broken connection has cut: it is closed before the reply goes on, and gives way to what replaces it.

type ReasoningPart = Extract<ChatMessagePart, { type: "reasoning" }> & { readonly interruptedByDisconnect?: boolean };

const isReasoning = (part: ChatMessagePart): part is ReasoningPart => part.type === "reasoning";
const isUnfinished = ({ state, interruptedByDisconnect }: ReasoningPart): boolean =>
  interruptedByDisconnect === true || (state !== undefined && state !== "done");

/** The same list when there was nothing to close. */
export const closeInterruptedReasoning = (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
  mapReplies(messages, (parts) =>
    parts.flatMap((part) => {
      if (!isReasoning(part)) return [part];
      const needsClosing = part.state !== "done" && isUnfinished(part);
      const closed = needsClosing ? { ...part, state: "done" as const, interruptedByDisconnect: true } : part;
      return closed.interruptedByDisconnect && !closed.text.trim() ? [] : [closed];
    }),
  );

/** Without the thinking that was begun anew after it. */
export const withoutSupersededReasoning = (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
  mapReplies(messages, (parts) =>
    parts.filter((part, index) => {
      if (!isReasoning(part) || !isUnfinished(part)) return true;
      return parts.slice(index + 1).find(({ type }) => type !== "step-start")?.type !== "reasoning";
    }),
  );

/** A call whose input broke off can neither be run nor answered. */
export const withoutUnfinishedToolInputs = (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
  mapReplies(messages, (parts) => parts.filter((part) => !isChatToolPart(part) || part.state !== "input-streaming"));

/** A figure such as 1.5 may be cut in its middle. */
const SENTENCE_END = /(?<!\d)[.!?…]["”»’)*_]*(?=\s|$)|[。！？]|\n/gu;

/** The model can't go on in the middle of a sentence: it would begin that anew, behind the half that is there. */
export function withoutHalfSentence(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const last = messages.at(-1);
  return mapReplies(messages, (parts) =>
    parts.flatMap((part) => {
      if (part.type !== "text" || part.state !== "streaming" || !last?.parts.includes(part)) return [part];
      const end = [...part.text.matchAll(SENTENCE_END)].at(-1);
      const text = end ? part.text.slice(0, end.index + end[0].length).trimEnd() : "";
      return text ? [{ ...part, text, state: "done" as const }] : [];
    }),
  );
}

function mapReplies(
  messages: readonly ChatMessage[],
  change: (parts: readonly ChatMessagePart[]) => ChatMessagePart[],
): readonly ChatMessage[] {
  let isChanged = false;
  const changed = messages.map((message) => {
    if (message.role !== "assistant") return message;
    const parts = change(message.parts);
    if (parts.length === message.parts.length && parts.every((part, index) => part === message.parts[index])) {
      return message;
    }
    isChanged = true;
    return { ...message, parts };
  });
  return isChanged ? changed : messages;
}
