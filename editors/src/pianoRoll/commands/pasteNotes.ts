import type { NoteValues } from "@corvane/page/project/read";
import type { Notes } from "../model/gestures/rollView.ts";
import { type NoteOrigin, pasteOffsetBetweenClips } from "../model/selection/noteSelectionState.ts";
import type { CopiedNotes } from "./copiedNotes.ts";
import { copyOfNote, duplicateStep, placeBehindEqual } from "./noteTransforms.ts";

/** The next paste of the same notes goes behind it. */
export interface LastPaste {
  readonly notes: Notes;
  readonly clipId: string | null;
  readonly start: number;
}

interface PastePlace {
  readonly grid: number;
  /** Notes are pasted where the cursor stands. */
  readonly cursorTime: number | null;
  /** Null when the track has no clip yet. */
  readonly clip: NoteOrigin | null;
  /** The clip's notes. */
  readonly there: Notes;
  readonly last: LastPaste | null;
}

interface PastedNotes {
  readonly notes: readonly NoteValues[];
  readonly last: LastPaste;
}

export function placePastedNotes({ notes, origin }: CopiedNotes, place: PastePlace): PastedNotes {
  const { grid, cursorTime, clip, there, last } = place;
  const base = notes.reduce((earliest, { startBeats }) => Math.min(earliest, startBeats), Number.POSITIVE_INFINITY);
  const step = duplicateStep(notes, grid);
  const clipId = clip?.clipId ?? null;
  const isRepeated = last?.notes === notes && last.clipId === clipId;
  // Behind its old place, a note would often lie after the other clip's end.
  const isElsewhere = origin !== null && origin.clipId !== clipId;
  const nextStart = () => {
    if (isRepeated) return last.start + step;
    return isElsewhere ? Math.max(0, base + pasteOffsetBetweenClips(origin, clip ?? { contentStart: 0 })) : base + step;
  };
  const start = cursorTime ?? nextStart();
  const placed = placeBehindEqual(
    notes.map((note) => copyOfNote(note, start - base)),
    there,
    step,
  );
  return { notes: placed, last: { notes, clipId, start: Math.min(...placed.map(({ startBeats }) => startBeats)) } };
}
