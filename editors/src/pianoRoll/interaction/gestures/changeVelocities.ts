/*
 * Changes velocities by dragging handles or by painting across the lane, both run by
 * `runVelocityDrag`. The changing state is one `VelocityDrag`, replaced on each frame; its preview
 * is drawn during the gesture and becomes the operations at the end. Until then the notes
 * themselves stay unchanged.
 */
import type { ProjectedNote } from "@corvane/page/project/read";
import { createFrameCoalescer, type Gesture, type GesturePoint } from "@corvane/page/ui";
import { dragVelocities, type VelocityDrag } from "../../model/gestures/dragVelocities.ts";
import { velocityFromY } from "../../model/gestures/hitTesting.ts";
import type { Point } from "../../model/gestures/rollView.ts";
import { NO_GESTURE, type Roll } from "../interactionOptions.ts";

/** Makes the selected notes, or this one, louder or softer by as much. */
export function beginVelocityDrag(roll: Roll, grab: Point, note: ProjectedNote): Gesture {
  const { notes, selectedNoteIds, onSelectionChange } = roll.read();
  const isSelected = selectedNoteIds.includes(note.id);
  if (!isSelected) onSelectionChange({ selectedNoteIds: [note.id], anchorId: note.id });
  // `selectedNoteIds` is from before the change above, so an unselected note has to be named here.
  const dragged = new Set(isSelected ? selectedNoteIds : [note.id]);
  // The velocities at the press are kept as the base of the drag.
  const originals = notes.filter(({ id }) => dragged.has(id)).map(({ id, velocity }) => [id, velocity] as const);
  return runVelocityDrag(roll, {
    start: { mode: "drag", activeNoteId: note.id, y: grab.y, originalVelocities: new Map(originals) },
    draggedIds: originals.map(([id]) => id),
    preview: new Map(),
  });
}

/** Sets the velocity of each note that the pencil passes, beginning with this one. */
export const beginVelocityPaint = (roll: Roll, grab: Point, note: ProjectedNote): Gesture =>
  runVelocityDrag(roll, {
    start: { mode: "set", activeNoteId: note.id },
    draggedIds: [note.id],
    preview: new Map([[note.id, velocityFromY(grab.y, roll.view())]]),
  });

function runVelocityDrag(roll: Roll, begun: VelocityDrag): Gesture {
  const { pipeline } = roll.read();
  let drag = begun;
  let hasMoved = false;

  // Reads notes and view anew each time, while `drag` carries over what was reached so far.
  const frame = createFrameCoalescer((point: GesturePoint) => {
    drag = dragVelocities(drag, roll.pointOf(point), roll.read().notes, roll.view());
    roll.show({ kind: "velocity", velocityPreview: drag.preview });
  });
  pipeline.beginGesture();
  roll.show({ kind: "velocity", velocityPreview: drag.preview });
  return {
    move(point) {
      hasMoved = true;
      frame.queue(point);
    },
    end(point) {
      // A press without movement keeps the preview it began with: painting still sets its one
      // note, whereas a drag has an empty preview and sends no changes.
      if (hasMoved) frame.queue(point);
      // Applies the last point now; the preview read below would otherwise miss it.
      frame.flush();
      roll.show(NO_GESTURE);
      pipeline.onElementOperations(
        Array.from(drag.preview, ([noteId, velocity]) => ({ type: "setVelocity", noteId, changes: { velocity } })),
      );
      // Closes what `beginGesture` opened, after the operations have been handed over.
      pipeline.commitEphemeral();
    },
    cancel() {
      // First, so that a waiting frame can't bring the preview back after `NO_GESTURE`.
      frame.cancel();
      roll.show(NO_GESTURE);
      pipeline.cancelGesture();
    },
  };
}
