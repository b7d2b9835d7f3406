/*
 * Gathers what the transport's buttons need into one object: handlers for recording, playing,
 * going back and looping, and flags derived from the recording status. The object is memoized, so
 * it keeps its identity until the settings updater, the status or the stop behaviour changes.
 */
import { useProjectSettingsUpdater } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { getPlaybackControls, transportStore } from "@corvane/playback/host";
import { useMemo } from "react";
import { scrollArrangementTo } from "../../arrangement/scroll/saveScroll.ts";
import { recordingStore } from "../../recording/index.ts";
import { playOrStop, toggleRecording } from "./transportCommands.ts";

export interface TransportBarControls {
  readonly handleToggleRecord: () => void;
  readonly handleTogglePlay: () => void;
  readonly handleBackToStart: () => void;
  readonly handleToggleLoop: () => void;
  readonly isRecording: boolean;
  /** The take has ended, and is on its way into the project. */
  readonly isSaving: boolean;
  readonly isCountIn: boolean;
  readonly isStarting: boolean;
  readonly returnPlayheadOnStop: boolean;
}

export function useTransportBarControls(): TransportBarControls {
  const settings = useProjectSettingsUpdater(sessionStore.use.projectId());
  const status = recordingStore.use.recordingStatus();
  const returnPlayheadOnStop = transportStore.use.returnPlayheadOnStop();
  return useMemo(
    () => ({
      handleToggleRecord: toggleRecording,
      handleTogglePlay: playOrStop,
      handleBackToStart() {
        // Without bound controls the seek is skipped, but the arrangement still scrolls to its
        // start.
        void getPlaybackControls()?.seek(0);
        scrollArrangementTo(0);
      },
      // `isLooping` is read at the press, so the memo needn't depend on it and a stale value is
      // never inverted. Without an updater nothing happens.
      handleToggleLoop: () => settings?.queueLoopEnabledUpdate(!transportStore.getState().isLooping),
      isRecording: status === "recording",
      isSaving: status === "committing",
      isCountIn: status === "count-in",
      isStarting: status === "starting",
      returnPlayheadOnStop,
    }),
    [settings, status, returnPlayheadOnStop],
  );
}
