/*
 * Offers follow-up messages and sends the chosen one. The transcript's used flag for the call ties
 * the two halves together: choosing sets it, and the visibility check reads it.
 */
import { pageLogger } from "@corvane/page/log";
import { FollowUpSuggestions } from "./FollowUpSuggestions.tsx";
import { listOf, recordOf } from "./resultData.ts";
import type { ToolCallCardEntry, ToolCardProps } from "./toolCallCard.ts";

const MOST_SUGGESTIONS = 3;

/** An answer of the user's own makes them old. */
export const suggestFollowUpsCard: ToolCallCardEntry = {
  tool: "suggest_follow_ups",
  Card: SuggestFollowUpsCard,
  // Input without a single usable suggestion, as when it is still streaming in, keeps the card
  // hidden.
  visible: ({ callId, input }, { usedSuggestions, hasUserRepliedAfter }) =>
    !hasUserRepliedAfter && !usedSuggestions[callId] && suggestionsOf(input).length > 0,
};

function SuggestFollowUpsCard({ part: { callId, input }, transcript }: ToolCardProps) {
  /** Hidden at once, so that nothing is sent twice, and offered again when it wasn't sent. */
  async function choose(suggestion: string): Promise<void> {
    transcript.setUsedSuggestions(callId, true);
    try {
      // A false result and an exception both fall through to the reset below.
      if (await transcript.onSendMessage(suggestion)) return;
    } catch (error) {
      pageLogger.error("[ChatInput] Failed to send:", error);
    }
    transcript.setUsedSuggestions(callId, false);
  }

  return <FollowUpSuggestions suggestions={suggestionsOf(input)} onChoose={(suggestion) => void choose(suggestion)} />;
}

/**
 * The filter runs before the cut, so entries that aren't text take up no place: ["a", 1, "b", "c"]
 * still gives three suggestions.
 */
const suggestionsOf = (input: unknown): readonly string[] =>
  listOf(recordOf(input)?.suggestions)
    .filter((suggestion) => typeof suggestion === "string")
    .slice(0, MOST_SUGGESTIONS);
