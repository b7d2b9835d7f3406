/*
 * Gives both menus of a track the same actions to duplicate, delete, export and bounce it. An
 * action starts its work and returns at once, and its promise goes to one shared handler that logs
 * a failure and notifies the user. Waiting clip edits, recorded lanes and unsettled notes are
 * turned to first, before the track is copied, deleted or exported.
 */
import { messageOf, pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { deleteTrack, duplicateTrack } from "@corvane/page/project/edit";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useMemo } from "react";
import { saveRecordedLanes } from "../../automation/index.ts";
import { bounceAndTell, notifySavedMidi } from "../../media/export/exportAndTell.ts";
import { exportTrackMidi } from "../../media/export/exportMidi.ts";
import { settleNotes } from "../../media/export/settleProject.ts";
import { runWaitingAudioClipEdits } from "../clips/AudioClipEditQueue.ts";
import { takeKeys } from "../takeKeys.ts";

/** What both menus of a track offer: its own and the track list's. Nobody waits: the user is told when one fails. */
export interface TrackActions {
  duplicate(trackId: string): void;
  remove(trackId: string): void;
  downloadMidi(trackId: string, trackName: string): void;
  bounce(trackId: string): void;
}

export function useTrackActions(menu: "TrackItem" | "DawWorkspace"): TrackActions {
  const { notify } = usePlatformAdapter();
  return useMemo(() => {
    // The log repeats the user's text unless a fourth argument is given, as the exports do to name
    // the menu.
    const tellOfFailure = (action: Promise<unknown>, level: "warn" | "error", failure: string, logged = failure) =>
      void action.catch((error) => {
        pageLogger.error(`${logged}:`, error);
        notify(level, messageOf(error, failure));
      });
    return {
      duplicate(trackId) {
        takeKeys("tracks");
        // Has to come before duplicateTrack, or the copy would be requested while edits still wait
        // in the queue.
        runWaitingAudioClipEdits();
        tellOfFailure(duplicateTrack(trackId), "warn", "Failed to duplicate track");
      },
      remove(trackId) {
        takeKeys("tracks");
        saveRecordedLanes((lane) => lane.trackId === trackId);
        tellOfFailure(deleteTrack(trackId), "warn", "Failed to delete track");
      },
      downloadMidi(trackId, trackName) {
        // The view is read inside then, so the export gets the state after the notes have settled,
        // not the one at the click.
        const written = settleNotes()
          .then(() => exportTrackMidi({ state: getWorkingAppView(), trackId, trackName }))
          .then((saved) => notifySavedMidi(notify, saved));
        const level = menu === "TrackItem" ? "error" : "warn";
        tellOfFailure(written, level, "Failed to export track MIDI", `[${menu}] Failed to export MIDI`);
      },
      bounce: (trackId) =>
        tellOfFailure(bounceAndTell(notify, trackId), "error", "Bounce failed", `[${menu}] Failed to bounce track`),
    };
  }, [menu, notify]);
}
