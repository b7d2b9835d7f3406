/*
 * Turns the pull on a note's edge into one pipeline gesture. The notes' state at the press is
 * kept, and each step works out its operations from that and the pointer's present time, not from
 * the step before. The release commits the gesture, and a cancel takes it back.
 */
import { createFrameCoalescer, type Gesture, type GesturePoint } from "@corvane/page/ui";
import { hasCrossedDragThreshold, type ResizeHandle } from "../../model/gestures/hitTesting.ts";
import { beginNoteResize, buildResizeOperations } from "../../model/gestures/resizeNotes.ts";
import { type Point, positionToTimeAndPitch } from "../../model/gestures/rollView.ts";
import { readGestureModifiers } from "../../model/gestures/selectNotes.ts";
import { NO_GESTURE, type Roll } from "../interactionOptions.ts";
import { scrollAtEdge } from "../scrollAtEdge.ts";

/** Pulls an edge of a note, and with it that of all selected notes if it is one of them. */
export function beginResize(roll: Roll, grab: Point, noteId: string, handle: ResizeHandle): Gesture {
  const { pipeline, notes, selectedNoteIds, onSelectionChange } = roll.read();
  const { originals, selectsNote } = beginNoteResize(noteId, notes, selectedNoteIds);
  if (selectsNote) onSelectionChange({ selectedNoteIds: [noteId], anchorId: noteId });
  let hasMoved = false;

  function apply(point: GesturePoint) {
    const { time } = positionToTimeAndPitch(roll.pointOf(point), roll.view());
    const grid = readGestureModifiers(point).bypassSnap ? 0 : roll.read().quantization;
    pipeline.onElementOperations(buildResizeOperations(noteId, handle, originals, time, grid));
  }
  const frame = createFrameCoalescer(apply);
  pipeline.beginGesture();
  roll.show({ kind: "resizing", resizeHandle: handle });
  return {
    move(point) {
      const position = roll.pointOf(point);
      // Stays true once set, so an edge can also be pulled back to where it was.
      hasMoved ||= hasCrossedDragThreshold(grab, position);
      if (!hasMoved) return;
      scrollAtEdge(roll, position, "horizontal");
      frame.queue(point);
    },
    end(point) {
      // A queued step must not run after the commit. The last point is applied directly instead,
      // also if no move came before the release.
      frame.cancel();
      if (hasMoved || hasCrossedDragThreshold(grab, roll.pointOf(point))) apply(point);
      roll.show(NO_GESTURE);
      pipeline.commitEphemeral();
    },
    cancel() {
      frame.cancel();
      roll.show(NO_GESTURE);
      pipeline.cancelGesture();
    },
  };
}
