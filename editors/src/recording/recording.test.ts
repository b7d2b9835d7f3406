/*
 * Tests the recording store and stopRecordingAndWait without a studio page. The slice is bound
 * anew for each test; afterwards the commands are reset and the real timers restored, so that a
 * test which fails halfway leaves no fake clock to the next.
 */
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { recordingCommands, stopRecordingAndWait } from "./recordingCommands.ts";
import { type RecordingPreviewNote, recordingSlice, recordingStore } from "./recordingSlice.ts";

let unbind: () => void;
beforeEach(() => {
  unbind = composeStoreSlices(recordingSlice).bind();
});
afterEach(() => {
  unbind();
  recordingCommands.reset();
  vi.useRealTimers();
});

const note: RecordingPreviewNote = {
  id: "n",
  pitch: 60,
  startBeats: 0,
  durationBeats: 1,
  velocity: 90,
  track: 1,
  sourceLineIndex: -1,
  isPreview: false,
  previewType: null,
};

test("a preview that says the same draws nothing anew", () => {
  const { setRecordingPreviewNotes, clearRecordingPreviewNotes } = recordingStore.getState();
  const changed = vi.fn();
  recordingStore.subscribe(changed);
  setRecordingPreviewNotes("t", [note], "c");
  setRecordingPreviewNotes("t", [{ ...note }], "c");
  clearRecordingPreviewNotes("other");
  expect(changed).toHaveBeenCalledTimes(1);
  setRecordingPreviewNotes("t", [{ ...note, durationBeats: 1.5 }], "c");
  clearRecordingPreviewNotes("t");
  // Three changes: the first preview, the longer note and the clearing of its own track. The equal
  // copy and the clearing of another track add none.
  expect(changed).toHaveBeenCalledTimes(3);
  expect(recordingStore.getState()).toMatchObject({ recordingPreviewNotes: [], recordingPreviewTrackId: null });
});

test("the octave stays within reach", () => {
  const { shiftTypingOctave, setTypingOctaveOffset } = recordingStore.getState();
  for (let press = 0; press < 5; press += 1) shiftTypingOctave(-1);
  expect(recordingStore.getState().typingOctaveOffset).toBe(-3);
  // Limiting with Math.min and Math.max would let NaN through, so it needs a rule of its own.
  setTypingOctaveOffset(Number.NaN);
  expect(recordingStore.getState().typingOctaveOffset).toBe(0);
});

test("whoever ends the studio waits for the take to be saved, but not for ever", async () => {
  vi.useFakeTimers();
  const { setRecordingStatus } = recordingStore.getState();
  // Nothing is being recorded, so this answers although no commands are bound.
  expect(await stopRecordingAndWait()).toBe(true);
  // Saving counts as busy as well, so the wait goes on until the status is idle.
  const stopRecording = vi.fn(() => setRecordingStatus("committing"));
  recordingCommands.bind({ startRecording: () => {}, stopRecording, toggleRecording: () => {} });
  setRecordingStatus("recording");
  const saved = stopRecordingAndWait();
  expect(stopRecording).toHaveBeenCalledWith({ stopTransport: true });
  setRecordingStatus("idle");
  expect(await saved).toBe(true);
  setRecordingStatus("recording");
  const unsaved = stopRecordingAndWait();
  // The default limit. The status is still "committing" by then, hence false.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await unsaved).toBe(false);
});
