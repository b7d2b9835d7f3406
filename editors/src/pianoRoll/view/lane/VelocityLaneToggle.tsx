/*
 * Shows or hides the velocity lane by setting its height, where anything below the minimum counts
 * as hidden, and offers the button for it, which holds no state and relies on its props.
 */
import { DEFAULT_VELOCITY_LANE_HEIGHT, MIN_VELOCITY_LANE_HEIGHT } from "@corvane/api-contracts";
import { Icon } from "@corvane/page/ui";
import { KEEP_PRESSES } from "../../../timeline/scroll/overPress.ts";
import type { usePianoRollLayout } from "../../model/layout/usePianoRollLayout.ts";

type Layout = ReturnType<typeof usePianoRollLayout>;

export const isVelocityLaneVisible = (height: number): boolean => height >= MIN_VELOCITY_LANE_HEIGHT;

/** It comes back as high as it was. */
export function toggleVelocityLane(layout: Layout): void {
  const { velocityLaneHeight, previousVelocityLaneHeight, setVelocityLaneHeight } = layout;
  const isVisible = isVelocityLaneVisible(velocityLaneHeight);
  // Hiding stores 0 and leaves the earlier height to the layout to remember. A remembered 0 falls
  // back to the default because of `||`; `??` would keep it, and the lane would stay hidden.
  setVelocityLaneHeight(isVisible ? 0 : previousVelocityLaneHeight || DEFAULT_VELOCITY_LANE_HEIGHT);
}

interface VelocityLaneToggleProps {
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

export function VelocityLaneToggle({ isOpen, onToggle }: VelocityLaneToggleProps) {
  return (
    <button
      type="button"
      data-tools=""
      className="lane-toggle"
      aria-expanded={isOpen}
      aria-label={isOpen ? "Hide velocity lane" : "Show velocity lane"}
      {...KEEP_PRESSES}
      onClick={(event) => {
        // Keeps the click from handlers on enclosing elements.
        event.stopPropagation();
        onToggle();
      }}
    >
      <Icon name={isOpen ? "chevron-down" : "chevron-right"} size={12} />
      Velocity
    </button>
  );
}
