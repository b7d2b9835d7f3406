/*
 * Decides from the tool, the button and what lies under the pointer which gesture a press starts.
 * `beginRollGesture` settles focus and edit mode first, then hands over to the pencil or the
 * select branch. Undefined means that no drag follows, though the press may already have changed
 * the selection or reported a blocked edit. A returned gesture has already begun and is later
 * driven through its move, end and cancel.
 */
import type { Gesture, GesturePoint, GesturePress } from "@corvane/page/ui";
import { hasCrossedDragThreshold, nearestNoteInLane, pulledEdgeAtPosition } from "../model/gestures/hitTesting.ts";
import { isInVelocityLane, type Point } from "../model/gestures/rollView.ts";
import { readSelectionModifiers, resolveClickSelection } from "../model/gestures/selectNotes.ts";
import { beginVelocityDrag, beginVelocityPaint } from "./gestures/changeVelocities.ts";
import { beginMove } from "./gestures/moveNotes.ts";
import { beginResize } from "./gestures/resizeNotes.ts";
import { beginMarquee } from "./gestures/selectByMarquee.ts";
import { clientPointOf, type Roll } from "./interactionOptions.ts";
import { isBesideKeys, isInHeader, isInNoteGrid, visibleNoteAt, visibleVelocityHandleAt } from "./rollAreas.ts";
import { createEraseStroke } from "./strokes/eraseStroke.ts";
import { createPaintStroke } from "./strokes/paintStroke.ts";
import { beginStroke } from "./strokes/stroke.ts";

export const SECONDARY_BUTTON = 2;

/** What a press in the piano roll becomes. */
export function beginRollGesture(roll: Roll, press: GesturePress): Gesture | undefined {
  const { activeTool, isEditing, containerRef, onEditBlocked } = roll.read();
  const isSecondary = press.button === SECONDARY_BUTTON;
  // Other tools leave this button to the context menu, before focus or selection is touched.
  if (isSecondary && activeTool !== "pencil") return undefined;
  // Keyboard shortcuts need the focus on the roll, but an input or button that was pressed has to
  // keep its own.
  if (!isControl(press.target)) containerRef.current?.focus({ preventScroll: true, focusVisible: false });
  if (!isEditing) {
    onEditBlocked(clientPointOf(press));
    return undefined;
  }
  const point = roll.pointOf(press);
  if (activeTool === "select") return beginSelectGesture(roll, press, point);
  if (!isSecondary) return beginPencilGesture(roll, press, point);
  return isInNoteGrid(point, roll.view())
    ? beginStroke(roll, press, createEraseStroke(roll), { kind: "erasing" })
    : undefined;
}

function beginPencilGesture(roll: Roll, press: GesturePress, point: Point): Gesture | undefined {
  const view = roll.view();
  const { notes } = roll.read();
  if (isInHeader(point) || !isBesideKeys(point)) return undefined;
  // Tested before the notes, since a press in the lane sets velocities and must not paint. Without
  // a near note nothing begins.
  if (isInVelocityLane(point.y, view)) {
    const nearest = nearestNoteInLane(point, notes, view);
    return nearest && beginVelocityPaint(roll, point, nearest);
  }
  const note = visibleNoteAt(point, notes, view);
  if (!note) return beginStroke(roll, press, createPaintStroke(roll), { kind: "painting" });
  // On an existing note the pencil only resizes; a press away from its edges does nothing.
  const handle = pulledEdgeAtPosition(point, note, view, "pencil");
  return handle ? beginResize(roll, point, note.id, handle) : undefined;
}

function beginSelectGesture(roll: Roll, press: GesturePress, point: Point): Gesture | undefined {
  const view = roll.view();
  const { notes, selectedNoteIds, anchorId, onSelectionChange } = roll.read();
  const modifiers = readSelectionModifiers(press);
  const stem = visibleVelocityHandleAt(point, notes, view);
  // The velocity handle wins over a note at the same point.
  const note = stem ?? visibleNoteAt(point, notes, view);
  if (!note) {
    // Toggling on an empty spot leaves the selection alone. With Shift, the marquee adds to the
    // selection instead.
    if (modifiers.toggleKey && !modifiers.shiftKey) return undefined;
    const selectionMode = isInVelocityLane(point.y, view) ? "velocity" : "notes";
    return beginMarquee(roll, point, { selectionMode, isAdditive: modifiers.shiftKey });
  }
  // A click with modifiers is finished at the press, so it can't turn into a drag.
  if (modifiers.shiftKey || modifiers.toggleKey) {
    onSelectionChange(resolveClickSelection(notes, { selectedNoteIds, anchorId }, note.id, modifiers));
    return undefined;
  }
  const selectAlone = () => onSelectionChange({ selectedNoteIds: [note.id], anchorId: note.id });
  const isAmongSelected = selectedNoteIds.includes(note.id);
  const begin = () => {
    if (stem) return beginVelocityDrag(roll, point, stem);
    const handle = pulledEdgeAtPosition(point, note, view, "select");
    if (handle) return beginResize(roll, point, note.id, handle);
    // Selecting comes before the move. `selectedNoteIds` was read earlier and doesn't include this
    // note, which is why the move below is given its id explicitly.
    if (!isAmongSelected) selectAlone();
    return beginMove(roll, point, isAmongSelected ? selectedNoteIds : [note.id]);
  };
  // `begin()` runs at once, at the press; only narrowing the selection waits for the release. With
  // one note selected there is nothing to narrow.
  return isAmongSelected && selectedNoteIds.length > 1 ? unlessDragged(roll, point, begin(), selectAlone) : begin();
}

/** Several selected notes are dragged together. A click means the one that was clicked, also for the next key. */
function unlessDragged(roll: Roll, grab: Point, gesture: Gesture, onClick: () => void): Gesture {
  let hasMoved = false;
  const follow = (point: GesturePoint) => {
    // Stays true once set, so dragging away and back to the start is still a drag and not a click.
    hasMoved ||= hasCrossedDragThreshold(grab, roll.pointOf(point));
  };
  // `cancel` is taken over unchanged: a cancelled gesture leaves the selection as it was.
  return {
    ...gesture,
    move(point) {
      follow(point);
      gesture.move(point);
    },
    end(point) {
      // The release may be the first point beyond the threshold, so it is checked as well.
      follow(point);
      gesture.end(point);
      // Runs after the gesture has ended, so that it finishes with the notes it was begun with.
      if (!hasMoved) onClick();
    },
  };
}

const isControl = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest("input, textarea, button") !== null;
