/*
 * Moves or copies notes by dragging. Offsets taken at the press fix where each note lies relative
 * to the pointer, and every later position is computed from them rather than from the previous
 * frame. Frames only draw previews; the release computes the moves again and hands them to the
 * pipeline between `beginGesture` and `commitEphemeral`.
 */
import { createFrameCoalescer, type Gesture, type GesturePoint } from "@corvane/page/ui";
import type { UpdateNoteOperation } from "../../model/edit/operationPipeline.ts";
import { hasCrossedDragThreshold } from "../../model/gestures/hitTesting.ts";
import { buildCopyOperations, buildMoveOperations, takeDragOffsets } from "../../model/gestures/moveNotes.ts";
import { type Point, positionToTimeAndPitch } from "../../model/gestures/rollView.ts";
import { readGestureModifiers } from "../../model/gestures/selectNotes.ts";
import { NO_GESTURE, type Roll } from "../interactionOptions.ts";
import { scrollAtEdge } from "../scrollAtEdge.ts";

/** Drags notes to another time and pitch. With Alt held at the end, they stay and copies go there. */
export function beginMove(roll: Roll, grab: Point, noteIds: readonly string[]): Gesture {
  const offsets = takeDragOffsets(roll.read().notes, noteIds, positionToTimeAndPitch(grab, roll.view()));
  let hasMoved = false;
  // What was drawn last, to skip frames that would look the same.
  let shown: { readonly moves: readonly UpdateNoteOperation[]; readonly copy: boolean } | null = null;

  function movesAt(point: GesturePoint): readonly UpdateNoteOperation[] {
    const view = roll.view();
    // Read at each point, so snapping can be turned off or on in mid-drag; a grid of 0 means no
    // snapping.
    const grid = readGestureModifiers(point).bypassSnap ? 0 : roll.read().quantization;
    return buildMoveOperations(offsets, positionToTimeAndPitch(roll.pointOf(point), view), grid, view.rowLayout);
  }
  const frame = createFrameCoalescer((point: GesturePoint) => {
    const moves = movesAt(point);
    const { copy } = readGestureModifiers(point);
    // With snapping, many pointer positions give the same moves. The copy flag counts too, because
    // Alt can change without the notes moving.
    if (shown?.copy === copy && isSameMove(shown.moves, moves)) return;
    shown = { moves, copy };
    // The changes are laid over the original notes, so duration and velocity come along.
    const dragPreview = moves.map(({ noteId, changes }) => ({ ...offsets.get(noteId)!.note, ...changes }));
    roll.show({ kind: "dragging", dragPreview, dragIsCopy: copy });
  });

  const { pipeline } = roll.read();
  pipeline.beginGesture();
  roll.show({ kind: "dragging", dragPreview: [], dragIsCopy: false });
  return {
    move(point) {
      const position = roll.pointOf(point);
      // Small movements of the hand stay a click. Once crossed, the threshold no longer applies,
      // even back at the start.
      hasMoved ||= hasCrossedDragThreshold(grab, position);
      if (!hasMoved) return;
      scrollAtEdge(roll, position);
      frame.queue(point);
    },
    end(point) {
      // A waiting preview is dropped rather than drawn, since the moves are computed anew from the
      // release point.
      frame.cancel();
      roll.show(NO_GESTURE);
      // The second test covers a release beyond the threshold that no move event came before.
      if (hasMoved || hasCrossedDragThreshold(grab, roll.pointOf(point))) {
        const moves = movesAt(point);
        if (readGestureModifiers(point).copy) {
          // No operation is sent for the originals, so they stay in place.
          const copies = buildCopyOperations(moves, offsets);
          if (copies.length > 0) pipeline.commitOperationsImmediately(copies, { selectCreated: true });
        } else {
          pipeline.onElementOperations(moves);
        }
      }
      // Also after a mere click, as the gesture was opened at the press.
      pipeline.commitEphemeral();
    },
    cancel() {
      frame.cancel();
      roll.show(NO_GESTURE);
      pipeline.cancelGesture();
    },
  };
}

/**
 * Compares by index and therefore relies on the same order in both lists, which are built from the
 * same offsets.
 */
const isSameMove = (one: readonly UpdateNoteOperation[], other: readonly UpdateNoteOperation[]): boolean =>
  one.every(
    ({ changes }, index) =>
      changes.startBeats === other[index]?.changes.startBeats && changes.pitch === other[index]?.changes.pitch,
  );
