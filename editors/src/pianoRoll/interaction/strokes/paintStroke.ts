import type { NoteValues } from "@corvane/page/project/read";
import { noteForPosition } from "../../model/gestures/createdNote.ts";
import { isOnNoteRow } from "../../model/gestures/rollView.ts";
import type { Roll } from "../interactionOptions.ts";
import { isInNoteGrid, visibleNoteAt } from "../rollAreas.ts";
import { noteCellKey, readCurrentNotes, selectNotesByKeys } from "./noteKeys.ts";
import type { Stroke } from "./stroke.ts";

/** Fills each free cell of the grid that it crosses with a note. They become the selection. */
export function createPaintStroke(roll: Roll): Stroke {
  const visitedCells = new Set<string>();
  /** Those that are written or about to be, by their cells. */
  const painted = new Map<string, NoteValues>();
  /** By their cells, since the next note may shorten each by a step of rounding. */
  const createdKeys = new Set<string>();

  /** Without a grid, a stroke along a row would otherwise lay notes over one another. */
  const isPaintedOver = ({ pitch, startBeats }: NoteValues) =>
    painted
      .values()
      .some(
        (other) =>
          other.pitch === pitch &&
          startBeats >= other.startBeats &&
          startBeats < other.startBeats + other.durationBeats,
      );

  return {
    visit(point, at, { queue, ...stroke }) {
      const [view, options] = [roll.view(), roll.read()];
      if (!options.isEditing || !isInNoteGrid(point, view) || !isOnNoteRow(point.y, view)) return;
      const note = noteForPosition(point, view, options);
      const cell = noteCellKey(note);
      if (visitedCells.has(cell) || visibleNoteAt(point, options.notes, view)) return;
      visitedCells.add(cell);
      if (isPaintedOver(note) || readCurrentNotes().some((other) => noteCellKey(other) === cell)) return;
      painted.set(cell, note);
      queue(async () => {
        const created = await options.toolNotes.create(note, { point: at, ...stroke });
        if (created) createdKeys.add(noteCellKey(created));
        else painted.delete(cell);
      });
    },
    finish() {
      if (createdKeys.size > 0) selectNotesByKeys(createdKeys, noteCellKey);
    },
  };
}
