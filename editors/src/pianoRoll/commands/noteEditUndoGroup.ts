/*
 * Lets several note edits share one step of the history. A closure holds at most one open gesture:
 * starting another seals the one before, and leaving the view seals whatever is still open. Each
 * gesture is scoped to the clip that is edited, or else to its track.
 */
import { selectionStore } from "@corvane/page/appState";
import { beginHistoryGesture, type HistoryGesture, type HistoryScope } from "@corvane/page/project/core";
import { useEffect, useState } from "react";
import { captureEditorTarget } from "../model/edit/editableTarget.ts";

/** Edits that are undone as one: those of a stroke, or the notes of a paste. */
export interface NoteEditUndoGroup {
  /** Ends the one before. */
  start(): HistoryGesture;
  end(gesture?: HistoryGesture | null): void;
}

/** Ends with the view. */
export function useNoteEditUndoGroup(): NoteEditUndoGroup {
  const [group] = useState(createNoteEditUndoGroup);
  useEffect(() => () => group.end(), [group]);
  return group;
}

function createNoteEditUndoGroup(): NoteEditUndoGroup {
  let open: HistoryGesture | null = null;
  return {
    start() {
      open?.seal();
      open = beginHistoryGesture("note-edit", noteEditHistoryScope());
      return open;
    },
    // A caller that finishes late passes its own gesture: only that one is sealed, and a newer one
    // stays open.
    end(gesture = open) {
      if (gesture === open) open = null;
      gesture?.seal();
    },
  };
}

export function noteEditHistoryScope(): HistoryScope | null {
  const { editorTarget, trackId } = selectionStore.getState();
  const target = captureEditorTarget() ?? editorTarget;
  if (target?.kind === "clip") return { clipId: target.clipId, trackId: target.trackId };
  const owner = target?.trackId || trackId;
  return owner ? { clipId: null, trackId: owner } : null;
}
