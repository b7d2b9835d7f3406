/*
 * Gives the strokes an object with which they create and delete single notes. It stays the same
 * across renders, but each call reads the options of that moment, because a queued edit may run
 * long after the press that began the stroke. A blocked edit is reported at the pointer, and a
 * failed one is logged; either way the caller gets null or false in place of an exception.
 */
import { pageLogger } from "@corvane/page/log";
import type { HistoryGesture } from "@corvane/page/project/core";
import type { EditorSessionTarget, NoteAddress, NoteValues } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { useState } from "react";
import type { CreatedNote, ProjectedRavoscript } from "../../model/edit/projectedRavoscript.ts";
import type { ClientPoint } from "../interactionOptions.ts";

/** Names the switch: the tab that is called “Clip” is chosen already. */
export const CLIP_VIEW_MESSAGE = "To edit notes, turn off “Whole track” under “View”.";
export const NO_TRACK_MESSAGE = "Select a track to add notes";

interface ToolEdit {
  /** For messages. */
  readonly point: ClientPoint;
  readonly history: HistoryGesture;
  /** What the pencil was put on. */
  readonly target: EditorSessionTarget | null;
}

/** How the pencil writes notes: one after the other, while it is drawn. */
export interface ToolNotes {
  /** Null when it couldn't be written. */
  create(note: NoteValues, edit: ToolEdit): Promise<CreatedNote | null>;
  /** True when it was deleted. */
  remove(address: NoteAddress, edit: ToolEdit): Promise<boolean>;
}

interface ToolNotesOptions {
  readonly projected: ProjectedRavoscript;
  readonly isEditing: boolean;
  readonly hasTrack: boolean;
  readonly onBlocked: (message: string, point: ClientPoint) => void;
}

export function useToolNotes(options: ToolNotesOptions): ToolNotes {
  const latest = useLatest(options);
  const [tool] = useState(() => createToolNotes(() => latest.current));
  return tool;
}

const createToolNotes = (read: () => ToolNotesOptions): ToolNotes => ({
  async create(note, { point, history, target }) {
    const { projected, isEditing, hasTrack, onBlocked } = read();
    if (!isEditing || !hasTrack) {
      // Whether notes can be edited in this view counts first: with neither a track nor an
      // editable view, the message is about the view.
      onBlocked(isEditing ? NO_TRACK_MESSAGE : CLIP_VIEW_MESSAGE, point);
      return null;
    }
    try {
      const created = await projected.createNote(note, { history, target });
      // A negative line means that the note has no place in the text, so it counts as not written.
      return created.sourceLineIndex < 0 ? null : created;
    } catch (error) {
      // Passing the error on would reject the stroke's chain of promises, which would then skip
      // the edits queued behind this one and the stroke's `finish`.
      pageLogger.error("[PianoRoll] Failed to create tool note:", error);
      return null;
    }
  },
  async remove(address, { point, history }) {
    const { projected, isEditing, onBlocked } = read();
    if (!isEditing) {
      onBlocked(CLIP_VIEW_MESSAGE, point);
      return false;
    }
    try {
      // The `await` keeps a rejection inside this `try`.
      return await projected.deleteNotes([address], history);
    } catch (error) {
      pageLogger.error("[PianoRoll] Failed to delete tool notes:", error);
      return false;
    }
  },
});
