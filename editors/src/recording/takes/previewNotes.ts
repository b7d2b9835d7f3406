/*
 * Turns recorded notes into the preview notes that a take shows while it runs, snapped to the
 * grid, and remembers each result by its note object so that repeated refreshes reuse it.
 */
import type { NoteValues } from "@corvane/page/project/read";
import { quantizeNoteLength, snapStartToGrid } from "../../timeline/grid/gridSnapping.ts";
import type { RecordingPreviewNote } from "../recordingSlice.ts";
import { MIN_RECORDED_NOTE_BEATS } from "./takeNotes.ts";

export const MIN_ACTIVE_PREVIEW_BEATS = 0.01;

type Kind = "previous" | "final" | "active";

/** Draws a take's notes as they will be written. A note that has been drawn stays the same object. */
export function createPreviewNotes(trackId: string) {
  const track = Number.parseInt(trackId, 10) || 1;
  // Held notes never hit this, as heldNotesAt builds new objects at every call.
  let drawn = new WeakMap<NoteValues, { readonly place: string; readonly preview: RecordingPreviewNote }>();
  let drawnGrid = 0;
  return (kind: Kind, notes: readonly NoteValues[], grid: number): readonly RecordingPreviewNote[] => {
    if (grid !== drawnGrid) drawn = new WeakMap();
    drawnGrid = grid;
    // A grid of 0 means none, so the kind decides: 0.01 beats for a held note. With a grid of 0.25
    // nothing is drawn shorter than 0.25.
    const shortest = grid || (kind === "active" ? MIN_ACTIVE_PREVIEW_BEATS : MIN_RECORDED_NOTE_BEATS);
    return notes.map((note, index) => {
      const { pitch, velocity, startBeats, durationBeats } = note;
      const place = `${kind}:${index}`;
      const known = drawn.get(note);
      // The index is part of the id, so a note that moves from "final:3" to "final:2" must be
      // drawn anew.
      if (known?.place === place) return known.preview;
      // A pitch is held once at most.
      const order = kind === "active" ? 0 : index;
      const id = `recording:${trackId}:${kind}:${pitch}:${startBeats.toFixed(4)}:${order}`;
      const preview = {
        id,
        pitch,
        velocity,
        track,
        sourceLineIndex: -1,
        isPreview: false,
        previewType: null,
        startBeats: snapStartToGrid(startBeats, grid),
        durationBeats: Math.max(shortest, quantizeNoteLength(durationBeats, grid)),
      };
      drawn.set(note, { place, preview });
      return preview;
    });
  };
}
