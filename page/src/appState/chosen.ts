import { batchAppViewUpdates, getAppView } from "./appView.ts";
import { restoreTrackSelection, selectSingleTrack } from "./selectionRepair.ts";
import { chosenClipIdOf, focusTrackAndClip, type SelectionState, selectionStore } from "./selectionSlice.ts";
import { type ShellState, shellStore } from "./shellSlice.ts";

/** What the next keys mean: clips, their notes, tracks or nothing. */
export type Chosen = Pick<
  SelectionState,
  | "trackId"
  | "activeClipId"
  | "clipOpenWithTrack"
  | "pickedClipIds"
  | "selectedTrackIds"
  | "trackSelectionAnchorId"
  | "arrangementCursor"
> &
  Pick<ShellState, "areTracksMeant" | "workspaceFocusTarget">;

export function readChosen(): Chosen {
  const { trackId, activeClipId, clipOpenWithTrack, pickedClipIds } = selectionStore.getState();
  const { selectedTrackIds, trackSelectionAnchorId, arrangementCursor } = selectionStore.getState();
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  const clips = { activeClipId, clipOpenWithTrack, pickedClipIds, arrangementCursor };
  return { ...clips, trackId, selectedTrackIds, trackSelectionAnchorId, areTracksMeant, workspaceFocusTarget };
}

/** As far as it is still there. Nothing else is chosen in place of what isn't. */
export function restoreChosen(chosen: Chosen): void {
  const view = getAppView();
  const clip = view.entities.clips.get(chosen.activeClipId ?? "");
  const isClipChosen = clip !== undefined && clip.id === chosenClipIdOf(chosen);
  // It may have been moved since.
  const trackId = isClipChosen ? clip.trackId : chosen.trackId;
  if (trackId && !view.entities.tracks.has(trackId)) return;
  batchAppViewUpdates(() => {
    focusTrackAndClip(view, { trackId, activeClipId: clip?.id ?? null });
    const { selectedTrackIds, trackSelectionAnchorId: anchorId, pickedClipIds, areTracksMeant } = chosen;
    const editor = areTracksMeant ? "arrangement" : chosen.workspaceFocusTarget;
    if (trackId === chosen.trackId) restoreTrackSelection({ selectedTrackIds, anchorId });
    else selectSingleTrack(trackId);
    const clipOpenWithTrack = isClipChosen ? null : selectionStore.getState().activeClipId;
    selectionStore.setState({ clipOpenWithTrack, pickedClipIds });
    // A copy that is gone had taken it along. Pasted once more, it goes where it went before.
    const broughtTo = view.arrangementCursor?.broughtToClipId;
    // What was cut has its own way back.
    const isCopyMeant = isCursorAtUndoneCopy() && !chosen.arrangementCursor?.isWhereCut;
    if (broughtTo && !view.entities.clips.has(broughtTo) && !isCopyMeant) {
      selectionStore.getState().setArrangementCursor(chosen.arrangementCursor);
    }
    const shell = shellStore.getState();
    if (shell.areTracksMeant === areTracksMeant && shell.workspaceFocusTarget === editor) return;
    shell.setWorkspaceFocusTarget(editor);
    shell.setSelectedContextArea(areTracksMeant ? "tracks" : editor);
  });
}

/**
 * Who copies a take and undoes it, to have it on another track beside what it had replaced, wants it there in the same time.
 * Until the user points elsewhere, the cursor stays where the take was, also when it was clicked to be copied.
 */
export function isCursorAtUndoneCopy(): boolean {
  const { arrangementCursor: cursor, arrangementClipboard: copied, entities } = getAppView();
  if (!cursor || cursor.isWhereCut || !copied) return false;
  if ([copied.clipId, cursor.broughtToClipId ?? ""].some((clipId) => entities.clips.has(clipId))) return false;
  const { trackId, startBeat, lengthBeats } = copied.clip;
  return cursor.trackId === trackId && startBeat <= cursor.beat && cursor.beat < startBeat + lengthBeats;
}
