/*
 * Deletes a track and moves the selection on before the store has answered. The view and the
 * chosen selection are read first, the deletion is submitted, the focus moves, and only then is
 * the answer awaited. A refusal puts the old selection back, unless the user has chosen something
 * else meanwhile, and is thrown on to the caller.
 */
import { getAppView } from "../../../appState/appView.ts";
import { readChosen } from "../../../appState/chosen.ts";
import { reconcileTrackSelection } from "../../../appState/selectionRepair.ts";
import { focusTrackAndClip } from "../../../appState/selectionSlice.ts";
import { nextSelectableTrackId } from "../../../appState/trackSelection.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listProjectTrackIds, listTrackClipIds } from "../../read/selectors/projectMembership.ts";
import { requireTrack } from "../openEntities.ts";
import { moveTrackFocus, whileProjectLoads } from "./trackFocus.ts";

/** Deletes a track with its clips. It can be undone: nobody is asked first. Fails when the store refuses. */
export async function deleteTrack(trackId: string): Promise<void> {
  const { version } = requireTrack(trackId);
  const before = getAppView();
  const chosen = readChosen();
  const { projectId } = before;
  const clips = Object.fromEntries(listTrackClipIds(before, trackId).map((clipId) => [clipId, null]));

  await whileProjectLoads(projectId, async () => {
    const submission = submitProjectOps(
      projectId,
      [{ type: "track.delete", trackId, expectedVersion: version }],
      { tracks: { [trackId]: null }, clips },
      { history: { label: "arrangement" } },
    );
    // Taken from the earlier view, since the place of the deleted track is needed to find its
    // neighbour.
    const trackOrder = listProjectTrackIds(before);
    const remaining = trackOrder.filter((id) => id !== trackId);
    // With A, B and C selected and A deleted, B and C stay selected and the next one is sought
    // among them. With A alone, every remaining track is a candidate.
    const selected = before.selectedTrackIds.filter((id) => remaining.includes(id));
    // The neighbour, as the keys go on there: the first track may be far out of sight.
    const next = nextSelectableTrackId(trackOrder, trackId, selected.length > 0 ? selected : remaining);
    const goBack = moveTrackFocus(chosen, () => {
      // Deleting a track that isn't in focus leaves the focus where it is. The empty id stands for
      // no track, when none remains.
      if (before.trackId === trackId) focusTrackAndClip(getAppView(), { trackId: next ?? "", activeClipId: null });
      reconcileTrackSelection(remaining, getAppView().trackId || null);
    });
    try {
      requireAcceptedChange(await submission);
    } catch (error) {
      goBack();
      throw error;
    }
  });
}
