import {
  availableHistoryTokens,
  estimateContext,
  estimateTokens,
  isNearContextLimit,
  SYSTEM_PROMPT_TOKEN_ESTIMATE,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";

/** So much of the room for the conversation stays filled: else the next step would have to leave something out again. */
const KEPT_SHARE = 0.5;
const MIN_READING_TOKENS = 250;
const LEFT_OUT =
  "The conversation is full, so what you read here is left out. Read it again where you need it, a few bars at a time, and put into words what you want to keep.";

/**
 * A turn is never condensed, and in a large song the agent may read so much that the turn fills the model by itself.
 * Then what it read first is left out. What it has just asked for always stays.
 */
export function withoutFirstReadings(messages: readonly UIMessage[], window: number): readonly UIMessage[] {
  const estimate = estimateContext({ messages, systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE });
  if (!isNearContextLimit(estimate, window)) return messages;

  const room = availableHistoryTokens(window, SYSTEM_PROMPT_TOKEN_ESTIMATE);
  let excess = estimate.historyTokens - room * KEPT_SHARE;
  const newest = messages.findLastIndex(({ role }) => role === "assistant");
  return messages.map((message, index) => {
    const newestStep = message.parts.findLastIndex(({ type }) => type === "step-start");
    const parts = message.parts.map((part, place) => {
      const isJustRead = index === newest && place > newestStep;
      if (excess <= 0 || isJustRead || !("output" in part) || !isRecord(part.output)) return part;
      const tokens = estimateTokens(JSON.stringify(part.output));
      if (tokens < MIN_READING_TOKENS) return part;
      excess -= tokens;
      const { status, operationIds } = part.output;
      return { ...part, output: { status, operationIds, leftOut: LEFT_OUT } };
    });
    return { ...message, parts: parts as UIMessage["parts"] };
  });
}
