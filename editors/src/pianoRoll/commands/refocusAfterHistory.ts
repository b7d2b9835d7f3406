import { bringCursorToChosenClip, onHistoryApplied } from "@corvane/page/project/edit";
import { editingStore, NO_TRANSFORMS } from "../model/selection/editingSlice.ts";
import { EMPTY_NOTE_SELECTION } from "../model/selection/noteSelection.ts";

/**
 * The keys go on at the clip that an undo or redo has left chosen, and at none of its notes: these may be others now. Once
 * for the life of the page; answers how to stop it.
 */
export const installNoteEditHistoryRefocus = (): (() => void) =>
  onHistoryApplied(({ label }) => {
    if (label !== "note-edit" && label !== "arrangement") return;
    bringCursorToChosenClip();
    editingStore.setState({ ephemeralTransforms: NO_TRANSFORMS, noteSelection: EMPTY_NOTE_SELECTION });
  });
