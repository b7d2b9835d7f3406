// A stroke's notes are written while it goes on, and each text gives its notes new ids. So they are known by what they
// are.

import type { NoteValues } from "@corvane/page/project/read";
import type { Notes } from "../../model/gestures/rollView.ts";
import { readProjectionSnapshot } from "../../model/selection/currentNotes.ts";
import { selectNoteIds } from "../../model/selection/noteSelectionState.ts";

/** `noteCellKey({ startBeats: 1, pitch: 60 })` is "1.0000:60". */
export const noteCellKey = ({ startBeats, pitch }: Pick<NoteValues, "startBeats" | "pitch">): string =>
  `${startBeats.toFixed(4)}:${pitch}`;

export const noteContentKey = (note: Omit<NoteValues, "velocity">): string =>
  `${noteCellKey(note)}:${note.durationBeats.toFixed(4)}`;

export const readCurrentNotes = (): Notes => readProjectionSnapshot().notes;

/** One note for each key, in the order of the keys. */
export function selectNotesByKeys(keys: Iterable<string>, keyOf: (note: NoteValues) => string): void {
  const idByKey = new Map<string, string>();
  for (const note of readCurrentNotes()) {
    const key = keyOf(note);
    if (!idByKey.has(key)) idByKey.set(key, note.id);
  }
  const ids = Array.from(keys, (key) => idByKey.get(key)).filter((id) => id !== undefined);
  selectNoteIds(ids, { anchorId: null });
}
