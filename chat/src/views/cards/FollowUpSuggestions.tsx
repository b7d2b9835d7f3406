import "./cards.css";
import { Button } from "@corvane/page/ui";

interface FollowUpSuggestionsProps {
  readonly suggestions: readonly string[];
  readonly onChoose: (suggestion: string) => void;
}

/** What the user may want to say next, to be sent with one press. */
export const FollowUpSuggestions = ({ suggestions, onChoose }: FollowUpSuggestionsProps) => (
  <div className="follow-ups">
    {suggestions.map((suggestion, index) => (
      <Button key={index} size="toolbar" onClick={() => onChoose(suggestion)}>
        {suggestion}
      </Button>
    ))}
  </div>
);
