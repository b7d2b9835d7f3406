import type { ClipRecord } from "@corvane/project-ops";
import { type AppView, batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, type SelectionState, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { selectTrack } from "../../read/selectors/trackListSelection.ts";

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
export const tellOfMadeClip = clipMade.emit;

export function isCursorAt({ trackId, startBeat }: Omit<ClipPlace, "id">): boolean {
  const { arrangementCursor } = getAppView();
  return arrangementCursor?.trackId === trackId && arrangementCursor.beat === startBeat;
}

/** Opens a clip that the user has made, and puts the arrangement's cursor at its start. */
export const openClip = (clip: ClipPlace): void =>
  batchAppViewUpdates(() => {
    placeCursorAt(clip);
    tellOfMadeClip(clip.id);
    activateClip(clip.id);
    // Who has pasted or recorded on a track that was chosen in the list means the clip from now on, and not the track.
    const { areTracksMeant, detailPanelVisible, clipViewVisible, ...shell } = shellStore.getState();
    const isOnlyInArrangement = !detailPanelVisible || !clipViewVisible;
    // The panel below has the keys for its notes, also while it shows the mixer, where the track may have been chosen.
    if (isOnlyInArrangement) shell.setWorkspaceFocusTarget("arrangement");
    if (areTracksMeant || isOnlyInArrangement) shell.setSelectedContextArea("arrangement");
  });

export type Opened = Pick<SelectionState, "trackId" | "activeClipId" | "clipOpenWithTrack">;

/**
 * After a clip that was open will not be there: what was open before is again, unless the user has chosen something else
 * meanwhile. Any other clip would be the next that Delete takes.
 */
export function reopenInsteadOf(refused: ClipPlace, { trackId, activeClipId, clipOpenWithTrack }: Opened): void {
  const view = getAppView();
  const chosenClipId = chosenClipIdOf(view);
  if (view.trackId !== refused.trackId || (chosenClipId !== null && chosenClipId !== refused.id)) return;
  batchAppViewUpdates(() => {
    if (trackId !== refused.trackId && view.entities.tracks.has(trackId)) selectTrack(trackId);
    activateClip(activeClipId && view.entities.clips.has(activeClipId) ? activeClipId : null);
    selectionStore.setState({ clipOpenWithTrack });
  });
}

/** For each clip that was made here, by its id. */
const openedBefore = new Map<string, Opened>();

export function rememberOpenBefore(clipId: string, { trackId, activeClipId, clipOpenWithTrack }: Opened): void {
  openedBefore.set(clipId, { trackId, activeClipId, clipOpenWithTrack });
}

/**
 * For the clip that was open before an undo. Whoever takes back a copy goes on with what was copied; true when that is so.
 */
export function reopenAfterUndo(undone: ClipPlace): boolean {
  const before = openedBefore.get(undone.id);
  if (!before || getAppView().entities.clips.has(undone.id)) return false;
  reopenInsteadOf(undone, before);
  return true;
}

/**
 * For an undo after something else was chosen: the clip that was open when those were made that are gone now. What had given
 * way to a copy isn't what the next key is meant for.
 */
export function findOpenedBeforeUndone(before: AppView): string | null {
  const { clips } = getAppView().entities;
  const undone = [...openedBefore.keys()].find((id) => before.entities.clips.has(id) && !clips.has(id));
  const clipId = openedBefore.get(undone ?? "")?.activeClipId ?? null;
  return clipId !== null && clips.has(clipId) ? clipId : null;
}
