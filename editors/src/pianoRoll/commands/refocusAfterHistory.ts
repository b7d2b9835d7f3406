import { isCursorAtUndoneCopy, shellStore } from "@corvane/page/appState";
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
    if (!isCursorAtUndoneCopy()) bringCursorToChosenClip();
    // Whoever had selected notes, and undid something in the arrangement, doesn't mean their whole clip now.
    if (editingStore.getState().noteSelection.addresses.length > 0) {
      const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
      setWorkspaceFocusTarget("piano-roll");
      setSelectedContextArea("piano-roll");
    }
    editingStore.setState({ ephemeralTransforms: NO_TRANSFORMS, noteSelection: EMPTY_NOTE_SELECTION });
  });
