/*
 * Handles what isn't a drag: single clicks, double clicks and the context menu. Each handler reads
 * the roll's view and options afresh, sorts the point into header, grid or elsewhere, and reports
 * through callbacks without keeping state. Creating notes and setting the cursor require edit
 * mode, while the start marker and the menu work without it.
 */
import { roundToGrid } from "../../timeline/grid/gridSnapping.ts";
import { PIANO_KEY_COLUMN_WIDTH, RULER_HEIGHT } from "../../timeline/grid/measures.ts";
import { noteForPosition } from "../model/gestures/createdNote.ts";
import { isOnNoteRow, type Point, pixelsPerBeat, type RollView } from "../model/gestures/rollView.ts";
import { clientPointOf, type Roll } from "./interactionOptions.ts";
import { isBesideKeys, isInHeader, isInNoteGrid, visibleNoteAt } from "./rollAreas.ts";

type Click = Pick<MouseEvent, "clientX" | "clientY">;

/** Nearer to the marker than this, a click takes it away. */
const MARKER_REACH_BEATS = 0.25;

/** A click on the strip below the ruler sets where playback starts; one on the empty grid sets the cursor. */
export function clickRoll(roll: Roll, click: Click): void {
  const [view, point] = [roll.view(), roll.pointOf(click)];
  const { activeTool, isEditing, notes, onCursorChange, onEditBlocked } = roll.read();
  if (isInHeader(point)) {
    // The ruler itself is left out, and so is the corner above the keys.
    if (point.y >= RULER_HEIGHT && isBesideKeys(point)) toggleStartMarker(roll, point, view);
  } else if (!isInNoteGrid(point, view)) {
    return;
  } else if (!isEditing) {
    onEditBlocked(clientPointOf(click));
  } else if (activeTool === "select" && !visibleNoteAt(point, notes, view)) {
    // The cursor gets the same start and pitch as a note created at this point would.
    const { startBeats, pitch } = noteForPosition(point, view, roll.read());
    onCursorChange({ time: startBeats, pitch });
  }
}

function toggleStartMarker(roll: Roll, { x }: Point, view: RollView): void {
  const { quantization, totalLength, playbackStartPosition, onPlaybackStartPositionChange } = roll.read();
  // `scrollX` is in beats, not pixels: scrolled to 8, a click 100 pixels right of the keys at 50
  // pixels per beat is beat 10.
  const clicked = view.scrollX + (x - PIANO_KEY_COLUMN_WIDTH) / pixelsPerBeat(view);
  // Clamped after rounding, because the grid could otherwise carry the marker beyond the end.
  const beat = Math.min(totalLength, Math.max(0, roundToGrid(clicked, quantization)));
  // Compares the snapped beat, not the raw click. With the marker at 4, a beat of 4.25 removes it
  // and 4.5 moves it there.
  const isOnMarker = playbackStartPosition !== null && Math.abs(playbackStartPosition - beat) <= MARKER_REACH_BEATS;
  onPlaybackStartPositionChange(isOnMarker ? null : beat);
}

export function createNoteOnDoubleClick(roll: Roll, click: Click): void {
  const [view, point] = [roll.view(), roll.pointOf(click)];
  const { activeTool, isEditing, notes, onCreateNote, onEditBlocked } = roll.read();
  // The pencil paints on the press already; a double click would add a second note.
  if (activeTool !== "select") return;
  if (!isEditing) {
    onEditBlocked(clientPointOf(click));
  } else if (isInNoteGrid(point, view) && isOnNoteRow(point.y, view) && !visibleNoteAt(point, notes, view)) {
    onCreateNote(noteForPosition(point, view, roll.read()), clientPointOf(click));
  }
}

/** For the note under the pointer, or for the selection if it is part of that. The pencil erases with this button. */
export function openRollMenu(roll: Roll, click: Click): void {
  const [view, point] = [roll.view(), roll.pointOf(click)];
  const { activeTool, isEditing, notes, selectedNoteIds, onSelectionChange, onOpenContextMenu } = roll.read();
  if (activeTool === "pencil" && isInNoteGrid(point, view)) return;
  const note = isEditing && visibleNoteAt(point, notes, view);
  // Comes before the menu opens, so that the selection already holds the clicked note. Outside
  // edit mode `note` is false and the selection stays.
  if (note && !selectedNoteIds.includes(note.id)) onSelectionChange({ selectedNoteIds: [note.id], anchorId: note.id });
  onOpenContextMenu(clientPointOf(click));
}
