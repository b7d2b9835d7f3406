import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { bringCursorToChosenClip, onHistoryApplied } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { editingStore, NO_TRANSFORMS } from "../model/selection/editingSlice.ts";
import { EMPTY_NOTE_SELECTION } from "../model/selection/noteSelection.ts";

/**
 * Shows the clip whose notes an undo or redo has changed, or that it brought back. Once for the life of the page; answers
 * how to stop it.
 */
export const installNoteEditHistoryRefocus = (): (() => void) =>
  onHistoryApplied(({ label, scope, shownClipIds, isTrackBack, staysOpen }) => {
    if (label !== "note-edit" && label !== "arrangement") return;
    const clipId = label === "note-edit" ? scope?.clipId : shownClipIds.at(-1);
    // What a moved clip or a copy had taken the place of isn't what the next key is meant for.
    const clip = !staysOpen && clipId && getAppView().entities.clips.get(clipId);
    if (clip) {
      const { trackId, switchClip } = selectionStore.getState();
      if (trackId !== clip.trackId) selectTrack(clip.trackId);
      switchClip(clip.id);
      // It is open, but the track is chosen, also when a copy of that is made and taken back.
      if (isTrackBack) selectionStore.setState({ clipOpenWithTrack: clip.id });
      // Otherwise Ctrl+D would copy the whole track of a clip, or Delete take any clip of a track.
      const { areTracksMeant, setSelectedContextArea } = shellStore.getState();
      if (areTracksMeant !== isTrackBack) setSelectedContextArea(isTrackBack ? "tracks" : "arrangement");
    }
    bringCursorToChosenClip();
    editingStore.setState({ ephemeralTransforms: NO_TRANSFORMS, noteSelection: EMPTY_NOTE_SELECTION });
  });
