/*
 * Brings an audio file that the user picks into the arrangement as a clip. Both exported imports
 * take the same path through pickAndPlace and differ in the function that places the sound. The
 * sound is already an asset of the project before it has a clip, so an import that fails in
 * between discards it. A cancelled dialog is an ordinary outcome, while failures are thrown with a
 * text for the user.
 */
import type { AudioImportResult, CommandContext } from "@corvane/agent";
import { clampTempoBpm } from "@corvane/page/api";
import { getAppView, selectionStore } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { type HistoryGesture, type HistoryPlace, reserveHistoryPlace } from "@corvane/page/project/core";
import {
  commitRecordedAudioClip,
  durationSecondsToBeats,
  findFreeClipStart,
  importTracksAndClips,
  leftTooEarly,
  nextAudioTrackName,
  type PlacedAudioClip,
  type UserPlace,
} from "@corvane/page/project/edit";
import { listTrackClips } from "@corvane/page/project/read";
import { isAudioTrack } from "@corvane/project-ops";
import { notePlaceInSong } from "../../transport/commands/placeInSong.ts";
import { discardImportedAssets, pickAndImportAudio } from "../bridge/audioImportClient.ts";
import { MEDIA_ERROR_MESSAGES } from "../bridge/mediaErrorMessages.ts";
import { countPickedImport, currentImportSession, isImportSessionCurrent } from "../import/importSession.ts";
import { soundNotices } from "../import/soundNotices.ts";

export type AudioImportOutcome =
  { readonly status: "cancelled" } | { readonly status: "ok"; readonly warning: string | undefined };

/**
 * What was noted when the file was picked, for use when it has been read.
 */
interface Picked {
  /** While a long file was read, the user may have gone elsewhere. */
  readonly isStillThere: UserPlace;
  /**
   * Comes from the history place reserved at the pick; undefined if none was reserved.
   */
  readonly gesture: HistoryGesture | undefined;
}

type PlaceSound = (sound: AudioImportResult, picked: Picked) => Promise<unknown>;

interface AudioImportOptions {
  /** Without one, the clip goes to the first place on the track where it fits. */
  readonly startBeat?: number;
  readonly onSuccess?: (placed: PlacedAudioClip) => void;
}

/**
 * Lets the user pick an audio file, and makes a clip of it: on a new track if this one is deleted meanwhile. Fails with a
 * text for the user.
 */
export const importAudioFileToTrack = (
  trackId: string,
  { startBeat, onSuccess }: AudioImportOptions = {},
): Promise<AudioImportOutcome> =>
  importAudioFile((importResult, picked) =>
    getAppView().entities.tracks.has(trackId)
      ? commitRecordedAudioClip({
          kind: "file",
          trackId,
          importResult,
          startBeat: startBeat ?? freeStartOn(trackId, importResult),
          inBackground: !picked.isStillThere(),
          gesture: picked.gesture,
          onSuccess,
        })
      : placeOnNewTrack(importResult, picked, { startBeat, onSuccess }),
  );

/**
 * The clip starts at beat 0, since no start is passed on.
 */
export const importAudioFileToNewTrack = (options: Pick<AudioImportOptions, "onSuccess"> = {}) =>
  importAudioFile((importResult, picked) => placeOnNewTrack(importResult, picked, options));

/** The track comes together with its clip, and one undo takes both back. */
async function placeOnNewTrack(
  asset: AudioImportResult,
  picked: Picked,
  { startBeat = 0, onSuccess }: AudioImportOptions,
) {
  // The key "new" ties the clip to a track that has no id yet. The name is worked out inside the
  // callback, when the change is made, so it doesn't rest on the tracks of an earlier moment.
  const placed = await importTracksAndClips(
    () => ({
      newTracks: [{ key: "new", trackKind: "audio", name: nextAudioTrackName() }],
      clips: [{ track: { kind: "new", key: "new" }, startBeat, content: { kind: "audio", asset } }],
    }),
    picked,
  );
  onSuccess?.(placed);
}

/** Who looks for all kinds of files in the dialog also finds MIDI there. */
const MIDI_HINT = " For MIDI, choose New track, then Import MIDI.";

const importAudioFile = (place: PlaceSound) => countPickedImport((onPicked) => pickAndPlace(place, onPicked));

async function pickAndPlace(place: PlaceSound, onPicked: () => void): Promise<AudioImportOutcome> {
  // Throws before the dialog opens, so nobody picks a file that can't be imported.
  const session = requireAudioImport();
  const { projectId } = session;
  // A first note, so that there is one in any case. The pick replaces it, and from then on it
  // tells whether the user has gone elsewhere.
  let isStillThere = notePlaceInSong();
  // The cast keeps TypeScript from narrowing this to null, as it doesn't follow the assignment
  // inside the callback.
  let historyPlace = null as HistoryPlace | null;
  // Holds the asset for as long as it has no clip. Whatever is still here at the end is discarded.
  let unplaced: AudioImportResult | null = null;
  try {
    const picked = await pickAndImportAudio({
      projectId,
      onPicked() {
        isStillThere = notePlaceInSong();
        // Reserved at the pick and not when the clip is made, because reading a long file leaves
        // time for other edits. The finally block releases it on each way out.
        historyPlace = reserveHistoryPlace("arrangement");
        onPicked();
      },
    });
    if (!picked.ok) throw new Error(picked.error + (picked.code === "unsupported_format" ? MIDI_HINT : ""));
    if (picked.cancelled) return { status: "cancelled" };
    const { importResult } = picked;
    // Has to come before the session check: if that throws, the asset must already be marked for
    // discarding.
    unplaced = importResult;
    if (!isImportSessionCurrent(session)) throw new Error(leftTooEarly([{ name: importResult.clipName }]));
    // Awaited, so that the asset is let go of just when its clip exists. If placing fails, the
    // next line is skipped and the asset is discarded.
    await place(importResult, { isStillThere, gesture: historyPlace?.gesture });
    unplaced = null;
    // Several notices become one text; with none, the warning is undefined.
    return { status: "ok", warning: soundNotices([importResult]).join(" ") || undefined };
  } finally {
    historyPlace?.release();
    // Uses the project id from the start of the import, since another project may be open by now.
    if (unplaced) discardImportedAssets(projectId, [unplaced]);
  }
}

/** Runs "Import Audio…". */
export async function runImportAudioCommand({ notify }: Pick<CommandContext, "notify">): Promise<void> {
  const track = getAppView().entities.tracks.get(selectionStore.getState().trackId);
  // False without a selected track and for one that isn't an audio track; both cases import to a
  // new track.
  const isFitting = track !== undefined && isAudioTrack(track);
  const outcome = await (isFitting ? importAudioFileToTrack(track.id) : importAudioFileToNewTrack());
  // A cancelled import says nothing, and a failed one rejects to the caller.
  if (outcome.status === "ok" && outcome.warning) notify("warning", outcome.warning);
}

function requireAudioImport() {
  const session = currentImportSession();
  // Checked before the bridge, so without a project the user reads about that first.
  if (!session) throw new Error("No project selected");
  if (!desktopBridge()?.audioImport) throw new Error(MEDIA_ERROR_MESSAGES.picker_unavailable);
  return session;
}

/**
 * Finds room for the whole clip, measured in beats at the current tempo: at 120 BPM a file of 3
 * seconds needs 6 beats.
 */
function freeStartOn(trackId: string, { durationSeconds }: AudioImportResult): number {
  const view = getAppView();
  return findFreeClipStart({
    lengthBeats: durationSecondsToBeats(durationSeconds, clampTempoBpm(view.activeCompositionSettings.tempo)),
    existingClips: listTrackClips(view, trackId),
  });
}
