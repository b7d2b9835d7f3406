/*
 * Shows the button in the roll's corner that folds the rows to the used pitches, with the state
 * held by its owner.
 */
import { KEEP_PRESSES } from "../../../timeline/scroll/overPress.ts";

interface FoldToggleProps {
  readonly isFolded: boolean;
  readonly canFold: boolean;
  readonly onToggle: () => void;
}

export function FoldToggle({ isFolded, canFold, onToggle }: FoldToggleProps) {
  // The title tells what the next press does, while `aria-pressed` tells how it is now.
  const title = isFolded ? "Show all pitches" : "Fold to the pitches used in this clip";
  return (
    <div className="roll-corner" data-testid="piano-roll-corner" {...KEEP_PRESSES}>
      <button
        type="button"
        data-tools=""
        className="btn quiet small"
        data-testid="piano-roll-fold-toggle"
        aria-pressed={isFolded}
        disabled={!canFold}
        title={canFold ? title : "Fold needs at least one note in this clip"}
        onClick={onToggle}
      >
        Fold
      </button>
    </div>
  );
}
