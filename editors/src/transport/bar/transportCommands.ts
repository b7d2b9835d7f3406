import type { AppCommand } from "@corvane/agent";
import { giveKeysToEditor } from "@corvane/page/keyboard";
import { getPlaybackControls } from "@corvane/playback/host";
import {
  getRecordingCommands,
  isTakeRunning,
  type RecordingCommands,
  type RecordingStatus,
  recordingStore,
} from "../../recording/index.ts";

/** Ends a take together with the transport; without one, or while one is only being saved, plays or stops. */
export function togglePlayOrStopRecording({
  recording,
  recordingStatus,
}: {
  readonly recording: Pick<RecordingCommands, "stopRecording"> | null;
  readonly recordingStatus: RecordingStatus;
}): void {
  if (isTakeRunning(recordingStatus)) recording?.stopRecording({ stopTransport: true });
  else void getPlaybackControls()?.togglePlay();
}

// Both ask for what is bound at the moment of the press: it comes and goes with projects and the engine.

export const playOrStop = (): void =>
  togglePlayOrStopRecording({
    recording: getRecordingCommands(),
    recordingStatus: recordingStore.getState().recordingStatus,
  });

export const toggleRecording = (): void => getRecordingCommands()?.toggleRecording();

/** For the registry of commands. */
export const transportCommandBehaviours = {
  "transport.play-stop": { run: () => void playOrStop() },
  "transport.record": {
    run() {
      toggleRecording();
      // The next Space ends the take. On the Arm button, reached by keyboard, it would disarm the track meanwhile.
      giveKeysToEditor();
    },
  },
} as const satisfies Readonly<Record<string, Pick<AppCommand, "run">>>;
