import { normalizeEngineTimingBeats } from "@corvane/midi-shared";
import type { ProjectedNote } from "@corvane/page/project/read";
import { roundToGrid } from "../../../timeline/grid/gridSnapping.ts";
import type { CreateNoteOperation, UpdateNoteOperation } from "../edit/operationPipeline.ts";
import { nearestPitchOfRow, type RowLayout, rowOfPitch } from "../geometry/rowLayout.ts";
import type { Notes, TimeAndPitch } from "./rollView.ts";

/** From a dragged note to the place where the pointer took hold, and the note as it was then. */
interface DragOffset extends TimeAndPitch {
  readonly note: ProjectedNote;
}

type DragOffsets = ReadonlyMap<string, DragOffset>;

export function takeDragOffsets(notes: Notes, draggedIds: readonly string[], pointer: TimeAndPitch): DragOffsets {
  const dragged = new Set(draggedIds);
  return new Map(
    notes
      .filter(({ id }) => dragged.has(id))
      .map((note) => [note.id, { time: pointer.time - note.startBeats, pitch: pointer.pitch - note.pitch, note }]),
  );
}

/**
 * What the notes become when the pointer is there. The way that they go is rounded to the grid, not the place where
 * they arrive: notes that were played a little late stay a little late. At the beginning they stop together.
 */
export function buildMoveOperations(
  offsets: DragOffsets,
  pointer: TimeAndPitch,
  quantization: number,
  rowLayout: RowLayout,
): readonly UpdateNoteOperation[] {
  const [first] = offsets.values();
  if (!first) return [];
  let earliest = Number.POSITIVE_INFINITY;
  for (const { note } of offsets.values()) earliest = Math.min(earliest, note.startBeats);
  // Without what the calculation leaves behind: back at the beginning, the way is none.
  const way = normalizeEngineTimingBeats(pointer.time - first.time - first.note.startBeats);
  const moved = Math.max(-earliest, roundToGrid(way, quantization));
  return Array.from(offsets, ([noteId, offset]) => ({
    type: "moveNote",
    noteId,
    changes: { startBeats: offset.note.startBeats + moved, pitch: movedPitch(offset, pointer.pitch, rowLayout) },
  }));
}

/** Nothing when the notes have been brought back to where they were. */
export function buildCopyOperations(
  moves: readonly UpdateNoteOperation[],
  offsets: DragOffsets,
): readonly CreateNoteOperation[] {
  const copies = moves.flatMap(({ noteId, changes }) => {
    const note = offsets.get(noteId)?.note;
    return note ? [{ note, startBeats: changes.startBeats!, pitch: changes.pitch! }] : [];
  });
  const hasMoved = copies.some(({ note, startBeats, pitch }) => startBeats !== note.startBeats || pitch !== note.pitch);
  if (!hasMoved) return [];
  return copies.map(({ note: { durationBeats, velocity }, startBeats, pitch }) => ({
    type: "createNote",
    note: { pitch, startBeats, durationBeats, velocity },
  }));
}

/** By as many rows as the pointer has gone. A note without a row goes by pitches, into the rows. */
function movedPitch({ note, pitch: grabbed }: DragOffset, pointerPitch: number, layout: RowLayout): number {
  // Sideways, notes above the highest row must not all come down to it.
  if (pointerPitch === note.pitch + grabbed) return note.pitch;
  const noteRow = rowOfPitch(layout, note.pitch);
  const grabRow = rowOfPitch(layout, note.pitch + grabbed);
  const pointerRow = rowOfPitch(layout, pointerPitch);
  if (noteRow !== undefined && grabRow !== undefined && pointerRow !== undefined) {
    return nearestPitchOfRow(layout, noteRow + pointerRow - grabRow);
  }
  const wanted = layout.folded ? pointerPitch - grabbed : Math.round(pointerPitch - grabbed);
  if (rowOfPitch(layout, wanted) !== undefined) return wanted;
  const { rowPitches } = layout;
  return wanted > rowPitches[0]! ? rowPitches[0]! : rowPitches.at(-1)!;
}
