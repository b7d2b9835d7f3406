import type { ChatMessage } from "../../../session/chatMessage.ts";
import { chunkTurns, groupMessagesIntoTurns, type TurnChunk } from "../message/turns.ts";
import { buildModelChangeMarkers, type ModelChangeMarker } from "./modelChangeMarkers.ts";

export type ModelChangeMarkers = ReadonlyMap<string, ModelChangeMarker>;

/** How the messages lie in the list. What hasn't changed stays the same record, so that it isn't drawn again. */
export interface TranscriptLayout {
  readonly messages: readonly ChatMessage[];
  readonly chunks: readonly TurnChunk[];
  /** By the id of the message before which they stand. */
  readonly markers: ModelChangeMarkers;
  /** From this message on, all are drawn at once: they fill the view. */
  readonly drawnFrom: number;
}

export const EMPTY_LAYOUT: TranscriptLayout = { messages: [], chunks: [], markers: new Map(), drawnFrom: 0 };

export function layOutTranscript(messages: readonly ChatMessage[], known: TranscriptLayout): TranscriptLayout {
  const last = messages.at(-1);
  // While a reply streams in, this is asked with every word.
  if (last && hasOnlyGrown(messages, known.messages)) {
    return { ...known, messages, chunks: withLastMessage(known.chunks, last) };
  }
  const markers = buildModelChangeMarkers(messages);
  const hasSameMarkers =
    markers.length === known.markers.size &&
    markers.every(({ messageId, text }) => known.markers.get(messageId)?.text === text);
  return {
    messages,
    chunks: chunkTurns(groupMessagesIntoTurns(messages), known.chunks),
    markers: hasSameMarkers ? known.markers : new Map(markers.map((marker) => [marker.messageId, marker])),
    drawnFrom: firstInView(messages),
  };
}

/** About as much room as the message will take, in pixels, and rather less. */
export const estimatedHeight = ({ parts }: ChatMessage): number =>
  20 * parts.reduce((sum, part) => sum + (part.type === "text" ? 1 + Math.ceil(part.text.length / 60) : 0), 0);

/** Whether nothing but the text of the last reply is new. */
function hasOnlyGrown(messages: readonly ChatMessage[], known: readonly ChatMessage[]): boolean {
  const [last, before] = [messages.at(-1), known.at(-1)];
  if (messages.length !== known.length || last?.role !== "assistant" || last.id !== before?.id) return false;
  return (
    last.metadata?.agentModel === before.metadata?.agentModel &&
    last.metadata?.agentEffort === before.metadata?.agentEffort &&
    messages.every((message, index) => message === known[index] || message === last)
  );
}

function withLastMessage(chunks: readonly TurnChunk[], message: ChatMessage): readonly TurnChunk[] {
  const chunk = chunks.at(-1)!;
  const turn = chunk.at(-1)!;
  return chunks.with(-1, chunk.with(-1, { ...turn, messages: turn.messages.with(-1, message) }));
}

function firstInView(messages: readonly ChatMessage[]): number {
  let free = 1.25 * (globalThis.innerHeight ?? 0);
  let index = messages.length;
  while (index > 0 && free > 0) {
    index -= 1;
    free -= estimatedHeight(messages[index]!);
  }
  return index;
}
