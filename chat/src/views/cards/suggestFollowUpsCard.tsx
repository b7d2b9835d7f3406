import { FollowUpSuggestions } from "./FollowUpSuggestions.tsx";
import { listOf, recordOf } from "./resultData.ts";
import type { ToolCallCardEntry, ToolCardProps } from "./toolCallCard.ts";

const MOST_SUGGESTIONS = 3;

/** An answer of the user's own makes them old. */
export const suggestFollowUpsCard: ToolCallCardEntry = {
  tool: "suggest_follow_ups",
  Card: SuggestFollowUpsCard,
  visible: ({ callId, input }, { usedSuggestions, hasUserRepliedAfter }) =>
    !hasUserRepliedAfter && !usedSuggestions[callId] && suggestionsOf(input).length > 0,
};

function SuggestFollowUpsCard({ part: { callId, input }, transcript }: ToolCardProps) {
  return (
    <FollowUpSuggestions
      suggestions={suggestionsOf(input)}
      onChoose={(suggestion) => {
        transcript.setUsedSuggestions(callId);
        void transcript.onSendMessage(suggestion);
      }}
    />
  );
}

const suggestionsOf = (input: unknown): readonly string[] =>
  listOf(recordOf(input)?.suggestions)
    .filter((suggestion) => typeof suggestion === "string")
    .slice(0, MOST_SUGGESTIONS);
