import type { ShownGesture } from "../interaction/interactionOptions.ts";
import type { RollHover } from "../interaction/usePianoRollInteraction.ts";

interface CursorInput {
  readonly gesture: ShownGesture;
  readonly hover: RollHover;
  readonly isResizingLane: boolean;
  readonly isEditing: boolean;
  readonly activeTool: "select" | "pencil";
}

/** What the pointer looks like, which says what a press would do. */
export function rollCursor({ gesture, hover, isResizingLane, isEditing, activeTool }: CursorInput): string {
  if (isResizingLane) return "row-resize";
  if (gesture.kind === "resizing") return "ew-resize";
  // What is dragged shows where it is.
  if (gesture.kind === "velocity" || (gesture.kind === "dragging" && gesture.dragPreview.length > 0)) return "none";
  if (isEditing && hover.resizeHandle) return "ew-resize";
  if (isEditing && (activeTool === "pencil" || gesture.kind === "painting" || gesture.kind === "erasing")) {
    return "crosshair";
  }
  return hover.hoveredNote ? "pointer" : "default";
}
