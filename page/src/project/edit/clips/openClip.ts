import type { ClipRecord } from "@corvane/project-ops";
import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { type Chosen, restoreChosen } from "../../../appState/chosen.ts";
import { selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { forgetPressedBeside } from "../../../keyboard/pressedBeside.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";

type ClipPlace = Pick<ClipRecord, "id" | "trackId" | "startBeat">;

export const isActiveClip = (clipId: string): boolean => getAppView().activeClipId === clipId;

/** Selects its track, too: beside one that was selected before, whatever is done to one would be done to both. */
export const activateClip = (clipId: string | null): void =>
  batchAppViewUpdates(() => {
    selectionStore.getState().switchClip(clipId);
    const { trackId, selectedTrackIds } = selectionStore.getState();
    if (clipId && !selectedTrackIds.includes(trackId)) selectSingleTrack(trackId);
  });

export const placeCursorAt = ({ id, trackId, startBeat: beat }: ClipPlace): void =>
  selectionStore.getState().setArrangementCursor({ trackId, beat, broughtToClipId: id });

const clipMade = createEventChannel<string>("clipMade");
/** With the id of a clip that the user has just made, or recorded into, and goes on with. */
export const onClipMade = clipMade.on;

export function isCursorAt({ trackId, startBeat }: Omit<ClipPlace, "id">): boolean {
  const { arrangementCursor } = getAppView();
  return arrangementCursor?.trackId === trackId && arrangementCursor.beat === startBeat;
}

/** Opens a clip that the user has made, and puts the arrangement's cursor at its start. */
export const openClip = (clip: ClipPlace): void =>
  batchAppViewUpdates(() => {
    placeCursorAt(clip);
    goOnWithClip(clip.id);
  });

/** Opens a clip that the user has made, or recorded into. */
export const goOnWithClip = (clipId: string): void =>
  batchAppViewUpdates(() => {
    clipMade.emit(clipId);
    forgetPressedBeside();
    activateClip(clipId);
    // Who has pasted or recorded on a track that was chosen in the list means the clip from now on, and not the track.
    const { areTracksMeant, detailPanelVisible, clipViewVisible, ...shell } = shellStore.getState();
    const isOnlyInArrangement = !detailPanelVisible || !clipViewVisible;
    // The panel below has the keys for its notes, also while it shows the mixer, where the track may have been chosen.
    if (isOnlyInArrangement) shell.setWorkspaceFocusTarget("arrangement");
    if (areTracksMeant || isOnlyInArrangement) shell.setSelectedContextArea("arrangement");
  });

/**
 * After a clip that was open will not be there: what was chosen before is again, unless the user has chosen something else
 * meanwhile. Any other clip would be the next that Delete takes.
 */
export function reopenInsteadOf(refused: ClipPlace, before: Chosen): void {
  const view = getAppView();
  const chosenClipId = chosenClipIdOf(view);
  if (view.trackId !== refused.trackId || (chosenClipId !== null && chosenClipId !== refused.id)) return;
  restoreChosen(before);
}
