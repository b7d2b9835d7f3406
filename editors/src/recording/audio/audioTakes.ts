// Records the sound of the input by way of the audio host, and makes a clip of it.
import type { TakeDestination } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { isAudioTrack } from "@corvane/project-ops";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { notePlaceInSong } from "../../transport/commands/placeInSong.ts";
import type { Notify } from "../notify.ts";
import type { AudioRecordingHandlers, AudioTakeStart } from "../recordingCommands.ts";
import { isCaptureDurationConsistent } from "./audioTakePlacement.ts";
import { commitAudioTake } from "./commitAudioTake.ts";
import { forgetTakeLine, keepTakeLine } from "./keptTakeLine.ts";

const UNAVAILABLE = "Audio recording is only available in Corvane Desktop";

/**
 * Begin, abort and stop share the three variables below. A take is begun once the host has
 * confirmed its capture; after that, stop makes a clip of it and abort throws it away.
 */
export function createAudioTakes(notify: Notify): AudioRecordingHandlers {
  // Raised by each begin and abort, and by a stop that has a take to end. A start compares its own
  // number with it after waiting, to learn whether it has been overtaken.
  let attempt = 0;
  // Set only after the host has started for the current attempt, so it stays null while a start is
  // under way.
  let active: TakeDestination | null = null;
  // The start under way. The next begin waits for it, or the stopCapture of an overtaken start
  // could end the new capture.
  let outstanding: Promise<unknown> | null = null;

  const requireBridge = () => {
    const bridge = desktopBridge()?.audioRecording;
    if (!bridge) throw new Error(UNAVAILABLE);
    return bridge;
  };

  async function capture({ trackId, startBeat, ...line }: AudioTakeStart, own: number): Promise<void> {
    const bridge = requireBridge();
    const { projectId } = getAppView();
    if (!projectId) throw new Error("No project selected");
    const transportStartSeconds = await readHostTransportSeconds();
    // Nothing runs at the host yet, so there is nothing to stop.
    if (own !== attempt) return;
    const destination = { projectId, trackId, startBeat, clipName: formatRecordingClipName(new Date()) };
    // Kept before the host starts, and marked as waiting: placeAudioTake treats a waiting take
    // without available timing as one that never began.
    keepTakeLine(destination, { ...line, isWaiting: true });
    const start = transportStartSeconds === null ? {} : { transportStartSeconds };
    const started = await bridge.startCapture({ ...destination, ...start });
    if (own === attempt) {
      if (!started.ok) throw new Error(started.error || "Failed to start audio input capture");
      active = destination;
    } else if (started.ok) {
      // Whoever overtook this start found no active take to stop, so the capture is ended here. An
      // error is only logged, since the attempt no longer counts.
      await bridge.stopCapture().catch((error) => {
        pageLogger.error("[useAudioRecordingController] Failed to abort stale audio capture", error);
      });
    }
  }

  return {
    isAudioRecordingTrack(trackId) {
      const track = getAppView().entities.tracks.get(trackId);
      return track !== undefined && isAudioTrack(track);
    },

    async beginAudioRecording(take) {
      if (active) throw new Error("Audio input capture is already active");
      attempt += 1;
      const own = attempt;
      // An error of the earlier start is dealt with by its own call and mustn't keep this one from
      // beginning.
      await outstanding?.catch(() => {});
      // Several calls may have waited for the same start. If attempts 2 and 3 did, 2 returns
      // quietly and 3 records.
      if (own !== attempt) return;
      const starting = capture(take, own);
      outstanding = starting;
      try {
        await starting;
      } catch (error) {
        if (own === attempt) throw error;
      } finally {
        // A newer start may have put its own promise here, which must stay.
        if (outstanding === starting) outstanding = null;
      }
    },

    // Does nothing without an active take. The given startBeat replaces the one with which the
    // capture began.
    keepTakeLine: (line, startBeat) => void (active && keepTakeLine({ ...active, startBeat }, line)),

    async abortAudioRecording() {
      attempt += 1;
      const wasActive = active !== null;
      if (active) forgetTakeLine(active);
      // Cleared before the host is asked, so a stop that fails doesn't block the next begin.
      active = null;
      // A start that is still under way stops itself.
      if (!wasActive) return;
      const stopped = await desktopBridge()?.audioRecording?.stopCapture();
      if (stopped && !stopped.ok) throw new Error(stopped.error);
    },

    // The given track is ignored: the clip belongs to the track on which the capture was started.
    async stopAudioRecording({ trackId: _, startBeat, ...line }, gesture) {
      if (!active) return null;
      const destination = { ...active, startBeat };
      // A long sound takes seconds to be saved.
      const isStillThere = notePlaceInSong();
      attempt += 1;
      // Cleared before the commit: a second stop meanwhile answers null, and a failed commit
      // leaves the way free for a new take.
      active = null;
      const committed = await requireBridge().commitClip(destination);
      if (!committed.ok) throw new Error(committed.error || "Failed to commit recorded audio clip");
      if (!committed.importResult) throw new Error("Recorded audio import did not return asset metadata");
      const { durationSeconds, transportStartSeconds, transportEndSeconds } = committed.capture;
      // More than 1 ms of difference is logged, but the take is still used. A sound of 4 s against
      // a transport that ran from 10 to 14.002 s is 2 ms off.
      if (!isCaptureDurationConsistent(durationSeconds, transportStartSeconds, transportEndSeconds)) {
        const times = { durationSeconds, transportStartSeconds, transportEndSeconds };
        pageLogger.warn("[useAudioRecordingController] Recorded duration drifted from transport clock", times);
      }
      // Needs the place noted before the commit, to tell whether the user has moved on since. The
      // import result is returned even if no clip was made because the project had been left.
      await commitAudioTake({ ...destination, ...committed, ...line }, notify, isStillThere, gesture);
      return committed.importResult;
    },
  };
}

/** "Recording 14:05:09" */
export const formatRecordingClipName = (time: Date): string => {
  const parts = [time.getHours(), time.getMinutes(), time.getSeconds()];
  return `Recording ${parts.map((part) => String(part).padStart(2, "0")).join(":")}`;
};

/**
 * Answers null for whatever goes wrong, including a missing bridge or a number that isn't finite.
 * The capture then starts without a transport time instead of failing.
 */
export async function readHostTransportSeconds(): Promise<number | null> {
  try {
    const answer = await desktopBridge()?.audioSidecar?.getDiagnostics();
    const seconds = answer?.ok ? answer.data.transportSeconds : null;
    return isFiniteNumber(seconds) ? seconds : null;
  } catch {
    return null;
  }
}
