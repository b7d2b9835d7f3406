import type { ClipRecord } from "@corvane/project-ops";
import { type AppView, getAppView } from "../../../appState/appView.ts";
import {
  clipContentChanged,
  reselectTrackInProject,
  selectSingleTrack,
  trackClipListChanged,
  trackInstrumentChanged,
} from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, focusTrackAndClip, selectionStore } from "../../../appState/selectionSlice.ts";
import { nextSelectableTrackId } from "../../../appState/trackSelection.ts";
import type { AcceptedChange, AdoptionSource } from "./adoptionSummary.ts";

/** The editors look anew at what was selected, if it changed under them, and let go of what is no longer there. */
export function repairSelectionAfterAdoption(
  projectId: string,
  source: AdoptionSource,
  before: AppView,
  after: AppView,
  forceSelection: boolean,
): void {
  const { trackId, activeClipId } = before;
  const [oldTrack, track] = [before, after].map(({ entities }) => entities.tracks.get(trackId));
  const [oldClip, clip] = [before, after].map(({ entities }) => entities.clips.get(activeClipId ?? ""));
  const select = (clipId: string | null) => focusTrackAndClip(getAppView(), { trackId, activeClipId: clipId });
  const clipChanged = clip !== undefined && clipContentChanged(oldClip, clip);

  // Whoever works on a clip goes on with it on the track that it has been moved to.
  if (clip && oldClip?.trackId === trackId && clip.trackId !== trackId && chosenClipIdOf(before) === clip.id) {
    selectSingleTrack(clip.trackId);
    selectionStore.getState().switchClip(clip.id);
    return;
  }

  // Where another device has made the same cut, its piece is there in place of the one that was cut off here.
  if (source !== "intent" && oldClip && !clip && chosenClipIdOf(before) === oldClip.id) {
    const successor = newClipInPlaceOf(oldClip, before, after);
    if (successor) {
      selectionStore.getState().switchClip(successor.id);
      return;
    }
  }

  if (source !== "authoritative") {
    if ((oldClip && !clip) || (oldTrack && !track)) {
      if (track) select(null);
      else reselectTrackInProject(projectId);
    } else if (clipChanged) select(activeClipId);
    return;
  }

  const trackChanged = trackInstrumentChanged(oldTrack, track);
  if (clip) {
    if (forceSelection || clipChanged || trackChanged) select(activeClipId);
  } else if (track) {
    const listChanged = trackClipListChanged(before.lists, after.lists, trackId);
    if (forceSelection || activeClipId || trackChanged || listChanged) select(null);
  } else {
    reselectTrackInProject(projectId);
  }
}

function newClipInPlaceOf(gone: ClipRecord, before: AppView, after: AppView): ClipRecord | undefined {
  const ids = after.lists.clipsByTrack.get(gone.trackId) ?? [];
  const added = ids.flatMap((id) => (before.entities.clips.has(id) ? [] : (after.entities.clips.get(id) ?? [])));
  return added.find(
    ({ startBeat, contentOffsetBeats, asset }) =>
      startBeat === gone.startBeat &&
      contentOffsetBeats === gone.contentOffsetBeats &&
      asset?.assetId === gone.asset?.assetId,
  );
}

/**
 * When the selected track was taken away by an undo, the agent or another device: the next one above it, since a copy lies
 * below the track that it was made from. Where several are selected, one of the others.
 */
export function leaveDeletedTrack({ before, after }: AcceptedChange): void {
  const { trackId, selectedTrackIds } = getAppView();
  if (!before?.tracks.has(trackId) || after.tracks.has(trackId)) return;
  const selected = selectedTrackIds.filter((id) => after.tracks.has(id));
  const candidates = selected.length > 0 ? selected : after.trackOrder;
  const next = nextSelectableTrackId(before.trackOrder.toReversed(), trackId, candidates);
  focusTrackAndClip(getAppView(), { trackId: next ?? "", activeClipId: null });
  if (selected.length === 0) selectSingleTrack(next);
}
