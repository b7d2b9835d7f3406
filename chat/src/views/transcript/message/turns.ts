import { isCompactionSummaryMessage } from "@corvane/agent-contracts";
import type { ChatMessage } from "../../../session/chatMessage.ts";

export interface ChatTurn {
  /** Its first message's. */
  readonly id: string;
  /** Where its first message stands in the chat. */
  readonly startIndex: number;
  readonly messages: readonly ChatMessage[];
}

export const startsTurn = (message: ChatMessage): boolean =>
  message.role === "user" && !isCompactionSummaryMessage(message);

/** What the user asked, with all that came of it. */
export function groupMessagesIntoTurns(messages: readonly ChatMessage[]): ChatTurn[] {
  const turns: { id: string; startIndex: number; messages: ChatMessage[] }[] = [];
  messages.forEach((message, startIndex) => {
    if (startIndex === 0 || startsTurn(message)) turns.push({ id: message.id, startIndex, messages: [message] });
    else turns.at(-1)!.messages.push(message);
  });
  return turns;
}

/** Some turns that lie one after the other: a long chat is looked after in pieces. */
export type TurnChunk = readonly ChatTurn[];

const TURNS_IN_CHUNK = 16;

/** Turns and chunks in which nothing has changed stay the same records, so that they aren't drawn again. */
export function chunkTurns(turns: readonly ChatTurn[], known: readonly TurnChunk[]): readonly TurnChunk[] {
  return Array.from({ length: Math.ceil(turns.length / TURNS_IN_CHUNK) }, (_, position) => {
    const start = position * TURNS_IN_CHUNK;
    const old = known[position] ?? [];
    const chunk = turns.slice(start, start + TURNS_IN_CHUNK).map((turn, index) => {
      const before = old[index];
      return before && isSameTurn(before, turn) ? before : turn;
    });
    return isSameList(old, chunk) ? old : chunk;
  });
}

const isSameTurn = (left: ChatTurn, right: ChatTurn): boolean =>
  left.startIndex === right.startIndex && isSameList(left.messages, right.messages);

const isSameList = (left: readonly unknown[], right: readonly unknown[]): boolean =>
  left.length === right.length && left.every((entry, index) => entry === right[index]);
