import { contextWindowTokens, estimateContext, SYSTEM_PROMPT_TOKEN_ESTIMATE } from "@corvane/agent-contracts";
import type { UIMessage } from "ai";

/** Of a conversation that a model has refused, so much is sent the next time. Notes take more than their length says. */
const SHARE_AFTER_REFUSAL = 0.7;
/** A conversation of less gives no room when it is condensed, or begun anew. */
const LITTLE_TOKENS = 2000;
/** By then the model's own server may run with more room, or the user's account may have more. */
const REMEMBERED_MS = 24 * 60 * 60 * 1000;

/** How much a model takes of a user. One on the user's own machine often takes far less than the usual ones. */
export interface ModelWindows {
  tokensOf(userId: string, model: string): number;
  /** The model has refused this conversation as too long. */
  refuse(userId: string, model: string, messages: readonly UIMessage[]): void;
}

export function createModelWindows(): ModelWindows {
  const learned = new Map<string, { readonly tokens: number; readonly until: number }>();
  const keyOf = (userId: string, model: string) => JSON.stringify([userId, model]);

  function tokensOf(userId: string, model: string): number {
    const known = learned.get(keyOf(userId, model));
    return known && Date.now() < known.until ? known.tokens : contextWindowTokens(model);
  }

  return {
    tokensOf,
    refuse(userId, model, messages) {
      const estimate = estimateContext({ messages, systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE });
      // What every request takes beside the conversation stays: it fills most of a small model.
      const leftOut = estimate.historyTokens * (1 - SHARE_AFTER_REFUSAL);
      const tokens = Math.min(tokensOf(userId, model), estimate.totalTokens - leftOut);
      learned.set(keyOf(userId, model), { tokens, until: Date.now() + REMEMBERED_MS });
    },
  };
}

/** What every request takes beside the conversation is too much for a model that refuses even this. */
export const isHardlyAnything = (messages: readonly UIMessage[]): boolean =>
  estimateContext({ messages }).historyTokens < LITTLE_TOKENS;
