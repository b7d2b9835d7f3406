import { isRecord } from "@corvane/sound-catalog";
import { estimateMessageTokens, estimateTokens, type MessageTokenOptions } from "./messageText.ts";

// How much of the model's context a conversation fills. All of it is estimated: the count only has to say in time that a
// conversation should be condensed.

export const CONTEXT_WINDOW_TOKENS = 256_000;
export const CONTEXT_RESERVED_TOKENS = 8_000;
export const RESPONSE_BUDGET_TOKENS = 8_192;
export const SYSTEM_PROMPT_TOKEN_ESTIMATE = 14_000;
export const CONTEXT_NEAR_LIMIT_PERCENT = 80;
/** A conversation of no more messages than this isn't condensed before it is full. */
export const AUTO_COMPACT_MIN_MESSAGES = 8;
/** The chat's answer carries it with the value "true" when the conversation was condensed for it. */
export const CONTEXT_COMPACTED_HEADER = "x-ravo-context-compacted";

export interface ContextEstimate {
  historyTokens: number;
  pendingInputTokens: number;
  reservedTokens: number;
  systemPromptTokens: number;
  responseBudgetTokens: number;
  totalTokens: number;
}

interface ContextEstimateInput {
  messages: unknown;
  systemPromptTokens?: number;
  /** What is about to be sent. */
  pendingInput?: string;
  messageOptions?: MessageTokenOptions;
}

export function estimateContext({
  messages,
  systemPromptTokens = 0,
  pendingInput = "",
  messageOptions = {},
}: ContextEstimateInput): ContextEstimate {
  const history: unknown[] = Array.isArray(messages) ? messages : [];
  const historyTokens = history.reduce<number>((sum, each) => sum + estimateMessageTokens(each, messageOptions), 0);
  const pendingInputTokens = estimateTokens(pendingInput);
  return {
    historyTokens,
    pendingInputTokens,
    reservedTokens: CONTEXT_RESERVED_TOKENS,
    systemPromptTokens,
    responseBudgetTokens: RESPONSE_BUDGET_TOKENS,
    totalTokens:
      historyTokens + pendingInputTokens + CONTEXT_RESERVED_TOKENS + systemPromptTokens + RESPONSE_BUDGET_TOKENS,
  };
}

/** Every chat model is taken to have the same window. */
export const contextWindowTokens = (_model: string): number => CONTEXT_WINDOW_TOKENS;

export const percentOfWindow = (tokens: number, window: number): number =>
  Math.min(100, Math.round((tokens / window) * 100));

/** What the conversation itself may fill. */
export const availableHistoryTokens = (window: number, systemPromptTokens: number): number =>
  Math.max(1, window - (systemPromptTokens + CONTEXT_RESERVED_TOKENS + RESPONSE_BUDGET_TOKENS));

export function contextUsagePercent(estimate: ContextEstimate, window: number): number {
  const { historyTokens, pendingInputTokens, systemPromptTokens } = estimate;
  return percentOfWindow(historyTokens + pendingInputTokens, availableHistoryTokens(window, systemPromptTokens));
}

export const isNearContextLimit = (estimate: ContextEstimate, window: number): boolean =>
  contextUsagePercent(estimate, window) >= CONTEXT_NEAR_LIMIT_PERCENT;

/** Few messages can fill the window, too, when the agent has read much; without this, their chat could never go on. */
export const isCompactionDue = (messageCount: number, percent: number, isFull: boolean): boolean =>
  percent >= CONTEXT_NEAR_LIMIT_PERCENT && (messageCount > AUTO_COMPACT_MIN_MESSAGES || (isFull && messageCount > 1));

/**
 * What the model gets of a conversation that the studio has whole. Where it was condensed, the reply says how much the
 * messages before it came to ("condensedTokens").
 */
export function sentHistoryTokens(messages: unknown, tokensOf: (message: unknown) => number): number {
  if (!Array.isArray(messages)) return 0;
  const condensedAt = messages.findLastIndex((message) => condensedTokensBefore(message) !== undefined);
  const before = condensedTokensBefore(messages[condensedAt]) ?? 0;
  return messages.slice(Math.max(0, condensedAt)).reduce<number>((sum, message) => sum + tokensOf(message), before);
}

function condensedTokensBefore(message: unknown): number | undefined {
  const tokens = isRecord(message) && isRecord(message.metadata) && message.metadata.condensedTokens;
  return typeof tokens === "number" ? tokens : undefined;
}

/** Whether sending will take longer, because the conversation gets condensed first. */
export function shouldCompactBeforeSend(messages: unknown, pendingInput: string, model: string): boolean {
  const estimate = estimateContext({
    messages: [],
    pendingInput,
    systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE,
  });
  const historyTokens = sentHistoryTokens(messages, estimateMessageTokens);
  return isNearContextLimit({ ...estimate, historyTokens }, contextWindowTokens(model));
}
