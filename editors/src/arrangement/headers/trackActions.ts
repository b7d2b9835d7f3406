import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { deleteTrack, duplicateTrack } from "@corvane/page/project/edit";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useMemo } from "react";
import { loadExportAudioSettings } from "../../media/export/exportAndTell.ts";
import { runTrackBounceExport } from "../../media/export/exportAudio.ts";
import { exportTrackMidi } from "../../media/export/exportMidi.ts";
import { notifyExportResult } from "../../media/export/notifyExportResult.ts";

/** What both menus of a track offer. Nobody waits for them: the user is told when one fails. */
export interface TrackActions {
  duplicate(trackId: string): void;
  remove(trackId: string): void;
  downloadMidi(trackId: string, trackName: string): void;
  bounce(trackId: string): void;
}

export function useTrackActions(): TrackActions {
  const { notify } = usePlatformAdapter();
  return useMemo(() => {
    const warnOnFailure = (action: Promise<unknown>, failure: string) =>
      void action.catch((error) => {
        pageLogger.error(`${failure}:`, error);
        notify("warn", errorMessageOf(error, failure));
      });
    const reportFailure = (action: Promise<unknown>, logged: string, failure: string) =>
      void action.catch((error) => {
        pageLogger.error(`[TrackItem] ${logged}:`, error);
        notify("error", errorMessageOf(error, failure));
      });
    async function bounce(trackId: string) {
      const outcome = await runTrackBounceExport(trackId, await loadExportAudioSettings());
      notifyExportResult(notify, outcome, "Bounce exported to");
    }
    return {
      duplicate: (trackId) => warnOnFailure(duplicateTrack(trackId), "Failed to duplicate track"),
      remove: (trackId) => warnOnFailure(deleteTrack(trackId), "Failed to delete track"),
      downloadMidi(trackId, trackName) {
        const written = exportTrackMidi({ state: getWorkingAppView(), trackId, trackName });
        reportFailure(written, "Failed to export MIDI", "Failed to export track MIDI");
      },
      bounce: (trackId) => reportFailure(bounce(trackId), "Failed to bounce track", "Bounce failed"),
    };
  }, [notify]);
}
