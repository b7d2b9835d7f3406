/*
 * Draws the buttons for the gestures that a media request offers right now, or a waiting text when
 * there is nothing to press. The snapshot decides everything: its phase and its list of gestures
 * choose between text and buttons, and its action chooses the wording. A press goes back to the
 * owner through onGesture; the bar keeps no state.
 */
import { isRequestMediaActionExportAction } from "@corvane/agent-contracts";
import { Button, type ButtonVariant } from "@corvane/page/ui";
import type { MouseEvent } from "react";
import { AnimatedEllipsisText } from "../../transcript/activity/AnimatedEllipsisText.tsx";
import { mediaActionLabel } from "./mediaActionTexts.ts";
import type { MediaRequestGesture, MediaRequestSnapshot } from "./mediaRequests.ts";

interface GestureButton {
  readonly label: string;
  readonly variant: ButtonVariant;
}

export const MEDIA_GESTURE_BUTTONS: Readonly<Record<MediaRequestGesture, GestureButton>> = Object.freeze({
  open_picker: { label: "Choose file", variant: "pill" },
  start: { label: "Start", variant: "primary" },
  stop_accept: { label: "Stop & accept", variant: "primary" },
  discard: { label: "Discard", variant: "destructive" },
  cancel: { label: "Skip", variant: "ghost" },
});
const CHOOSE_DESTINATION: GestureButton = { label: "Choose destination", variant: "primary" };

interface MediaGestureBarProps {
  readonly snapshot: Pick<MediaRequestSnapshot, "action" | "phase" | "availableGestures">;
  readonly onGesture: (gesture: MediaRequestGesture) => void;
  /**
   * Left out, there is no "Change format" button.
   */
  readonly onChangeFormat?: () => void;
}

/** What the user can do for the agent's request at this moment. */
export function MediaGestureBar({ snapshot, onGesture, onChangeFormat }: MediaGestureBarProps) {
  const { action, phase, availableGestures } = snapshot;
  const isExport = isRequestMediaActionExportAction(action);
  // Checked before the gestures, so no button shows while the result is being written, even if the
  // snapshot still lists some.
  if (phase === "committing") return <AnimatedEllipsisText text={isExport ? "Exporting" : "Committing media"} />;
  if (availableGestures.length === 0) return <AnimatedEllipsisText text={waitingText(snapshot, isExport)} />;
  return (
    <>
      {availableGestures.map((gesture) => {
        // For an export the same open_picker gesture picks where to save, so it gets another label
        // and variant.
        const button = isExport && gesture === "open_picker" ? CHOOSE_DESTINATION : MEDIA_GESTURE_BUTTONS[gesture];
        return (
          button && (
            <Button key={gesture} variant={button.variant} onClick={swallowed(() => onGesture(gesture))}>
              {button.label}
            </Button>
          )
        );
      })}
      {onChangeFormat && availableGestures.includes("open_picker") && (
        <Button variant="ghost" onClick={swallowed(onChangeFormat)}>
          Change format
        </Button>
      )}
    </>
  );
}

/**
 * Only an active phase waits for a dialog: an export for its destination, import_audio for the
 * file picker. Otherwise the action's own label is shown.
 */
function waitingText({ action, phase }: MediaGestureBarProps["snapshot"], isExport: boolean): string {
  if (phase === "active" && isExport) return "Waiting for destination";
  return phase === "active" && action === "import_audio" ? "Waiting for file picker" : mediaActionLabel(action);
}

/**
 * Keeps the click from also acting on whatever surrounds the bar, then runs the action.
 */
const swallowed = (act: () => void) => (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
  act();
};
