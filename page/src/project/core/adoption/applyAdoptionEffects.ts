/*
 * Carries a change of the shown project on to what depends on it: layout, track selection, note
 * projection, audio and listeners. The summary is made first and decides how much has to be
 * refreshed. Selection is repaired before the audio change is stamped, and listeners are told
 * last. Changes still on their way take the same path but skip the steps meant for stored states.
 */
import type { ConfirmedRevision } from "@corvane/project-ops";
import { stampProjectionChange } from "../../../appState/audioProjection.ts";
import { arrangementLayoutPort } from "../../../appState/ports.ts";
import type { ProjectSession } from "../../../appState/projectView.ts";
import { reconcileTrackSelection } from "../../../appState/selectionRepair.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { createCurrentValue } from "../../../store/currentValue.ts";
import { projectionStore } from "../../read/projectionSlice.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import {
  type AcceptedChange,
  type AdoptionSource,
  type ProjectAdoptionSummary,
  projectAdoptions,
  projectTrackIds,
  summarizeAdoption,
} from "./adoptionSummary.ts";
import { projectionChangeOf, type ShownProject } from "./projectionChange.ts";
import { leaveDeletedTrack, repairSelectionAfterAdoption } from "./repairSelection.ts";

/** Tells the live connection how far the page is, so that it asks for nothing that is here already. */
export const remoteRevisionMemory =
  createCurrentValue<(known: { readonly projectId: string; readonly revision: ConfirmedRevision }) => void>();

interface AdoptionContext {
  readonly session: ProjectSession;
  readonly source: AdoptionSource;
  readonly reason?: string;
  readonly hasMetadata: boolean;
  readonly forceSelection: boolean;
  /** The state that the page stands on by now. */
  readonly state: AcceptedWorkingState;
  /** Absent when only what is on its way has changed. */
  readonly accepted?: AcceptedChange;
}

/** Brings everything that follows the project up to what is shown of it by now. */
export function applyAdoptionEffects(
  { session, source, reason, hasMetadata, forceSelection, state, accepted }: AdoptionContext,
  before: ShownProject,
  after: ShownProject,
): ProjectAdoptionSummary {
  const { projectId } = session;
  // An intent can still be withdrawn, so it prunes no layout, reports no revision and isn't
  // announced to listeners.
  const isStored = source !== "intent";
  const summary = summarizeAdoption({
    projectId,
    source,
    reason,
    projectMetadataChanged: hasMetadata,
    before: before.view,
    after: after.view,
    accepted,
  });
  const trackIds = projectTrackIds(after.view, projectId);
  if (isStored) arrangementLayoutPort.read().pruneTracks(projectId, trackIds);

  const { trackListChanged } = summary;
  // A changed track list refreshes the notes as a whole; otherwise only the tracks touched by
  // upserts are invalidated.
  if (trackListChanged) {
    reconcileTrackSelection(trackIds, after.view.trackId || null);
    refreshNotes();
  } else {
    invalidateChangedTracks(summary, after);
  }
  // A missing or empty time signature counts as 4/4, so going from none to an explicit "4/4" is no
  // change.
  const [oldMeter, newMeter] = [before, after].map(({ view }) => view.activeCompositionSettings.timeSignature || "4/4");
  if (oldMeter !== newMeter) {
    // Called without a track id, because a new meter concerns the project and not a single track.
    projectionStore.getState().invalidateTrackProjection();
    refreshNotes();
  }

  repairSelectionAfterAdoption(projectId, source, before.view, after.view, forceSelection);
  // Needs the accepted states before and after, so it is left out when only changes on their way
  // differ.
  if (accepted) leaveDeletedTrack(accepted);
  if (isStored) {
    // Nothing happens when no live connection has registered a function here.
    remoteRevisionMemory.current()?.({ projectId, revision: state.confirmedRevision });
    // Skipped after a track list change, which has refreshed the notes already.
    if (summary.playableClipIds.length > 0 && !trackListChanged) refreshNotes();
  }

  // A failure in the audio part is logged and goes no further, so listeners still hear of the
  // adoption and the caller still gets the summary.
  try {
    stampProjectionChange(projectionChangeOf(session, state, summary, before, after));
  } catch (error) {
    pageLogger.error("[projectClient] Derived audio dispatch failed", error);
  }
  if (isStored) projectAdoptions.emit(summary);
  return summary;
}

function invalidateChangedTracks(summary: ProjectAdoptionSummary, { view }: ShownProject): void {
  // A clip that the view doesn't have gives undefined, which the loop below passes over.
  const clipTracks = summary.upsertedClipIds.map((id) => view.entities.clips.get(id)?.trackId);
  const { invalidateTrackProjection } = projectionStore.getState();
  // The set keeps a track from being invalidated twice: with t1 upserted and changed clips on t1
  // and t2, each of the two is invalidated once.
  for (const trackId of new Set([...summary.upsertedTrackIds, ...clipTracks])) {
    if (trackId !== undefined) invalidateTrackProjection(trackId);
  }
}

/** The notes are read anew when they are next needed, also when this fails. */
function refreshNotes(): void {
  try {
    projectionStore.getState().refreshProjection();
  } catch (error) {
    pageLogger.debug("[projectClient] refreshing the note projection failed", error);
  }
}
