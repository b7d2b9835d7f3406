/*
 * Turns a partial track change into a single stored operation and a matching overlay for the page.
 * Names are checked and instrument, effect and source changes are worked out against the current
 * track first, so a bad name throws before anything is submitted. The selection is focused again
 * right after submitting and once more after the outcome, and only then is a refusal raised. The
 * colour setter goes the same way, but catches the failure and tells the user instead of throwing.
 */
import { checkDisplayNameAvailable, type OperationOf, type TrackRecord } from "@corvane/project-ops";
import {
  mergeTrackEffects,
  mergeTrackInstrumentSource,
  type TrackEffectsUpdate,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";
import { getAppView } from "../../../appState/appView.ts";
import { focusTrackAndClip } from "../../../appState/selectionSlice.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { tellUnsavedChange } from "../../core/commands/tellUnsavedSetting.ts";
import { ProjectCommitUnknownError, requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { resolveInstrumentAssignment } from "../../read/parameters/instrumentChange.ts";
import { listProjectTracks } from "../../read/selectors/projectMembership.ts";
import { isStillOpen, requireTrack } from "../openEntities.ts";
import { whileProjectLoads } from "./trackFocus.ts";

type StoredUpdates = OperationOf<"track.update">["updates"];

interface TrackUpdate extends Omit<StoredUpdates, "effects" | "instrumentSource"> {
  readonly effects?: TrackEffectsUpdate;
  readonly instrumentSource?: TrackInstrumentSourceUpdate;
}

/**
 * A change to one of these gets a step in the "arrangement" history; an update of volume alone is
 * submitted without a history entry.
 */
const ARRANGED_FIELDS = ["name", "colorIndex", "instrumentId", "presetId"] as const;

/** Changes a track's settings. Fails when the store refuses. */
export async function updateTrack(trackId: string, update: TrackUpdate): Promise<void> {
  const track = requireTrack(trackId);
  const { projectId } = getAppView();
  const updates = storedUpdates(track, update);
  // The version is left out of the overlay, which holds only the settings that the track shows.
  const { version, ...shown } = updates;
  // Levels and devices have editors of their own, which record what was done in them.
  const isArranging = ARRANGED_FIELDS.some((field) => updates[field] !== undefined);
  await whileProjectLoads(projectId, async () => {
    const submission = submitProjectOps(
      projectId,
      [{ type: "track.update", trackId, updates }],
      { tracks: { [trackId]: shown as Partial<TrackRecord> } },
      isArranging ? { history: { label: "arrangement" } } : {},
    );
    // The editors show the track's instrument by its name.
    focusTrackAndClip(getAppView());
    // The project may have been closed during the wait, so the selection is touched again only if
    // it is still open. This comes before the check of the outcome, so that a refused change
    // refreshes the focus too.
    const outcome = await submission;
    if (isStillOpen(projectId)) focusTrackAndClip(getAppView());
    requireAcceptedChange(outcome);
  });
}

/** Does nothing when there is no such track any more. */
export async function setTrackColor(trackId: string, colorIndex: number): Promise<void> {
  if (!getAppView().entities.tracks.has(trackId)) return;
  try {
    await updateTrack(trackId, { colorIndex });
  } catch (error) {
    pageLogger.debug("[tracks] The track keeps its colour:", error);
    tellUnsavedChange(error instanceof ProjectCommitUnknownError ? "unknown" : "rejected", error);
  }
}

function storedUpdates(track: TrackRecord, { name, effects, instrumentSource, ...update }: TrackUpdate): StoredUpdates {
  // Tests for undefined, so an empty id still counts as an assignment. The line below uses ||
  // instead, so an empty id falls through to the next one, and in the end to what the track has
  // already.
  const assignsInstrument = update.presetId !== undefined || update.instrumentId !== undefined;
  const instrumentId = update.presetId || update.instrumentId || track.presetId || track.instrumentId;
  return {
    ...update,
    ...(name !== undefined && { name: freeTrackName(track, name) }),
    ...(assignsInstrument && resolveInstrumentAssignment(instrumentId, update.deviceKind)),
    // What comes with an instrument is the whole chain.
    ...(effects && {
      effects: (assignsInstrument ? effects : mergeTrackEffects(track.effects, effects)) as StoredUpdates["effects"],
    }),
    ...(instrumentSource && {
      instrumentSource: mergeTrackInstrumentSource(track.instrumentSource, instrumentSource),
    }),
  };
}

function freeTrackName(track: TrackRecord, given: string): string {
  // The track itself is left out, or giving it its present name again would count as a clash.
  const others = listProjectTracks(getAppView()).filter(({ id }) => id !== track.id);
  const availability = checkDisplayNameAvailable(
    given,
    others.map(({ name }) => name),
  );
  if (availability.ok) return availability.name.display;
  const isEmpty = availability.code === "EMPTY_NAME";
  throw new Error(isEmpty ? "Track name cannot be empty" : `Track name already exists: ${given.trim()}`);
}
