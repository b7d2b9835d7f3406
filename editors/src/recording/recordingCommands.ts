import type { HistoryGesture } from "@corvane/page/project/core";
import type { ImportedAudio } from "@corvane/page/project/edit";
import { createCurrentValue } from "@corvane/page/store";
import type { TakeLine } from "./audio/takeLine.ts";
import { isRecordingBusy, isTakeRunning, recordingStore } from "./recordingSlice.ts";

export interface TakeEnding {
  readonly stopTransport?: boolean;
  /** Its project is about to be left, after which nothing can be undone: a sound or an empty take replaces nothing. */
  readonly isLeftBehind?: boolean;
}

export interface RecordingCommands {
  /** With "midi", never from the sound input: whoever has asked for notes may have an audio track selected. */
  startRecording(kind?: "midi"): void;
  stopRecording(options?: TakeEnding): void;
  toggleRecording(): void;
}

/** What records sound from the input. */
export interface AudioRecordingHandlers {
  isAudioRecordingTrack(trackId: string): boolean;
  beginAudioRecording(take: AudioTakeStart): Promise<void>;
  /** For when the take has begun, and whenever the song goes another way. */
  keepTakeLine(line: TakeLine, startBeat: number): void;
  abortAudioRecording(): Promise<void>;
  /** Null when nothing was being recorded. With a gesture, the take is undone with it. */
  stopAudioRecording(
    take: AudioTakeStart & Pick<TakeEnding, "isLeftBehind">,
    gesture?: HistoryGesture,
  ): Promise<ImportedAudio | null>;
}

export interface AudioTakeStart extends TakeLine {
  readonly trackId: string;
  readonly startBeat: number;
}

/** Filled by whoever runs the takes, while the studio's main page is there. */
export const recordingCommands = createCurrentValue<RecordingCommands>();
export const audioRecordingHandlers = createCurrentValue<AudioRecordingHandlers>();

export const getRecordingCommands = recordingCommands.current;
export const getAudioRecordingHandlers = audioRecordingHandlers.current;

export const RECORDING_STOP_WAIT_MS = 30_000;

/** Ends a take and waits until it is saved. False when that takes longer than the limit. */
export async function stopRecordingAndWait(
  limitMs = RECORDING_STOP_WAIT_MS,
  ending: TakeEnding = {},
): Promise<boolean> {
  const isBusy = () => isRecordingBusy(recordingStore.getState().recordingStatus);
  if (!isBusy()) return true;
  // While a take is only being saved, the song that plays isn't its own.
  if (isTakeRunning(recordingStore.getState().recordingStatus)) {
    getRecordingCommands()?.stopRecording({ ...ending, stopTransport: true });
  }
  if (!isBusy()) return true;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const stopWatching = recordingStore.subscribe(() => !isBusy() && resolve(true));
  const timeout = setTimeout(() => resolve(false), limitMs);
  try {
    return await promise;
  } finally {
    clearTimeout(timeout);
    stopWatching();
  }
}
