/*
 * Estimates how much of the context window a chat takes, from its messages and the text still
 * being typed. The hook sums the messages through a cache of estimates and hands the total to
 * `estimateChatContextUsage`, which derives the figure to show and the flags.
 */
import {
  availableHistoryTokens,
  CONTEXT_RESERVED_TOKENS,
  CONTEXT_WINDOW_TOKENS,
  estimateMessageTokens,
  estimateTokens,
  isCompactionDue,
  percentOfWindow,
  RESPONSE_BUDGET_TOKENS,
  SYSTEM_PROMPT_TOKEN_ESTIMATE,
  sentHistoryTokens,
} from "@corvane/agent-contracts";
import { useMemo } from "react";
import type { ChatMessage } from "./chatMessage.ts";

const CONTEXT_WARNING_PERCENT = 60;

/** How full the model's context is, as the composer shows it. */
interface ChatContextUsage {
  readonly contextWindow: number;
  readonly estimatedTokens: number;
  /** Of what the conversation itself may fill. */
  readonly percent: number;
  readonly isFull: boolean;
  readonly isWarning: boolean;
  readonly canAutoCompact: boolean;
}

export function estimateChatContextUsage(
  historyTokens: number,
  messageCount: number,
  pendingInput = "",
): ChatContextUsage {
  // The draft counts as if it were already sent, so the figures move while the user types.
  const conversation = historyTokens + estimateTokens(pendingInput);
  const estimatedTokens =
    conversation + CONTEXT_RESERVED_TOKENS + SYSTEM_PROMPT_TOKEN_ESTIMATE + RESPONSE_BUDGET_TOKENS;
  const available = availableHistoryTokens(CONTEXT_WINDOW_TOKENS, SYSTEM_PROMPT_TOKEN_ESTIMATE);
  const percent = percentOfWindow(conversation, available);
  // There are two measures: `percent` sets the conversation against the room left for it, while
  // this one sets everything, reserves included, against the whole window. The warning and
  // `isFull` go by this one.
  const fillLevel = percentOfWindow(estimatedTokens, CONTEXT_WINDOW_TOKENS);
  const isFull = fillLevel === 100;
  return {
    contextWindow: CONTEXT_WINDOW_TOKENS,
    estimatedTokens,
    percent,
    isFull,
    isWarning: fillLevel >= CONTEXT_WARNING_PERCENT,
    canAutoCompact: isCompactionDue(messageCount, percent, isFull),
  };
}

/** Messages are never changed in place, so each is estimated once. */
const estimates = new WeakMap<object, number>();

export const estimateMessagesTokens = (messages: unknown): number => sentHistoryTokens(messages, tokensOf);

function tokensOf(message: unknown): number {
  // Only an object can be a key of the WeakMap; anything else counts as nothing.
  if (typeof message !== "object" || message === null) return 0;
  const known = estimates.get(message);
  // Compared with undefined, so that an estimate of 0 is a hit too.
  if (known !== undefined) return known;
  const tokens = estimateMessageTokens(message);
  estimates.set(message, tokens);
  return tokens;
}

export const useChatContextUsage = (messages: readonly ChatMessage[], pendingInput: string): ChatContextUsage =>
  useMemo(
    () => estimateChatContextUsage(estimateMessagesTokens(messages), messages.length, pendingInput),
    [messages, pendingInput],
  );
