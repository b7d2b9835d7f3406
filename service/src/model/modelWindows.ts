import { contextWindowTokens, estimateContext, SYSTEM_PROMPT_TOKEN_ESTIMATE } from "@corvane/agent-contracts";
import type { UIMessage } from "ai";

/** Of a conversation that a model has refused, so much is sent the next time. Notes take more than their length says. */
const SHARE_AFTER_REFUSAL = 0.7;

/** How much each model takes. A model on the user's own machine often takes far less than the usual ones. */
export interface ModelWindows {
  tokensOf(model: string): number;
  /** The model has refused this conversation as too long. */
  refuse(model: string, messages: readonly UIMessage[]): void;
}

export function createModelWindows(): ModelWindows {
  const learned = new Map<string, number>();
  const tokensOf = (model: string) => learned.get(model) ?? contextWindowTokens(model);
  return {
    tokensOf,
    refuse(model, messages) {
      const estimate = estimateContext({ messages, systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE });
      // What every request takes beside the conversation stays: it fills most of a small model.
      const leftOut = estimate.historyTokens * (1 - SHARE_AFTER_REFUSAL);
      learned.set(model, Math.min(tokensOf(model), estimate.totalTokens - leftOut));
    },
  };
}
