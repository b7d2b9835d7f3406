import type { NoteValues } from "@corvane/page/project/read";
import { quantizeNoteLength, snapStartToGrid } from "../../../timeline/grid/gridSnapping.ts";
import type { UpdateNoteOperation } from "../edit/operationPipeline.ts";
import type { ResizeHandle } from "./hitTesting.ts";
import type { Notes } from "./rollView.ts";

export const MIN_NOTE_LENGTH_BEATS = 0.25;

type NoteSpan = Pick<NoteValues, "startBeats" | "durationBeats">;
type ResizeOriginals = ReadonlyMap<string, NoteSpan>;

interface NoteResize {
  readonly originals: ResizeOriginals;
  /** The note wasn't selected, and becomes the selection. */
  readonly selectsNote: boolean;
}

/** A selected note takes the rest of the selection along. */
export function beginNoteResize(noteId: string, notes: Notes, selectedNoteIds: readonly string[]): NoteResize {
  const isSelected = selectedNoteIds.includes(noteId);
  const resized = new Set(isSelected ? selectedNoteIds : [noteId]);
  const originals = notes
    .filter(({ id }) => resized.has(id))
    .map(({ id, startBeats, durationBeats }) => [id, { startBeats, durationBeats }] as const);
  return { originals: new Map(originals), selectsNote: !isSelected };
}

/** The note under the pointer follows it; the others change by as much. */
export function buildResizeOperations(
  activeNoteId: string,
  handle: ResizeHandle,
  originals: ResizeOriginals,
  pointerTime: number,
  quantization: number,
): readonly UpdateNoteOperation[] {
  const active = originals.get(activeNoteId);
  if (!active) return [];
  const resized =
    handle === "right" ? pullEnd(active, pointerTime, quantization) : pullStart(active, pointerTime, quantization);
  const startDelta = resized.startBeats - active.startBeats;
  const lengthDelta = resized.durationBeats - active.durationBeats;
  return Array.from(originals, ([noteId, original]) => {
    const span =
      noteId === activeNoteId
        ? resized
        : handle === "right"
          ? { ...original, durationBeats: Math.max(MIN_NOTE_LENGTH_BEATS, original.durationBeats + lengthDelta) }
          : moveStart(original, startDelta);
    const { startBeats, durationBeats } = span;
    return {
      type: "resizeNote",
      noteId,
      changes: handle === "right" ? { durationBeats } : { startBeats, durationBeats },
    };
  });
}

const pullEnd = ({ startBeats }: NoteSpan, time: number, grid: number): NoteSpan => ({
  startBeats,
  durationBeats: quantizeNoteLength(Math.max(MIN_NOTE_LENGTH_BEATS, time - startBeats), grid),
});

function pullStart(original: NoteSpan, time: number, grid: number): NoteSpan {
  const startBeats = snapStartToGrid(time, grid);
  const length = original.startBeats + original.durationBeats - startBeats;
  return { startBeats, durationBeats: quantizeNoteLength(Math.max(MIN_NOTE_LENGTH_BEATS, length), grid) };
}

/** The end stays where it is. */
function moveStart({ startBeats, durationBeats }: NoteSpan, delta: number): NoteSpan {
  const end = startBeats + durationBeats;
  const start = Math.min(startBeats + delta, end - MIN_NOTE_LENGTH_BEATS);
  return start < 0
    ? { startBeats: 0, durationBeats: Math.max(MIN_NOTE_LENGTH_BEATS, end) }
    : { startBeats: start, durationBeats: end - start };
}
