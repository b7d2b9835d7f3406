/*
 * Checks the two ways that device preferences are read: stored records are repaired, while changes
 * with a wrong value are refused.
 */
import { expect, it } from "vitest";
import {
  DEFAULT_AUDIO_IO_PREFERENCES,
  parseAudioIoPreferencePatch,
  resolveAudioIoPreferences,
} from "./audioIoPreferences.ts";

it("reads any stored record as a valid one", () => {
  // Each field shows one repair: an id is trimmed, a blank id becomes null, 5000 is clamped to
  // 1000, and 1024 frames and 22050 Hz give way to the defaults.
  expect(
    resolveAudioIoPreferences({
      outputDeviceId: " speakers ",
      inputDeviceId: "  ",
      recordingOffsetMs: 5000,
      bufferFrames: 1024,
      sampleRate: 22050,
      other: 1,
    }),
  ).toEqual({
    outputDeviceId: "speakers",
    inputDeviceId: null,
    recordingOffsetMs: 1000,
    bufferFrames: 256,
    sampleRate: null,
  });
  for (const stored of [[], null, undefined, 5]) {
    expect(resolveAudioIoPreferences(stored)).toEqual(DEFAULT_AUDIO_IO_PREFERENCES);
  }
  // The check above would also accept the frozen defaults themselves; callers must get a copy of
  // their own.
  expect(resolveAudioIoPreferences(null)).not.toBe(DEFAULT_AUDIO_IO_PREFERENCES);
});

it("takes from a change only what it names", () => {
  expect(parseAudioIoPreferencePatch(undefined)).toEqual({});
  expect(parseAudioIoPreferencePatch({ outputDeviceId: " ", recordingOffsetMs: -2500, other: 1 })).toEqual({
    outputDeviceId: null,
    recordingOffsetMs: -1000,
  });
  // Null is a value here, not an absence, so it must stay in the result.
  expect(parseAudioIoPreferencePatch({ sampleRate: null, bufferFrames: 512 })).toEqual({
    sampleRate: null,
    bufferFrames: 512,
  });
});

it.each([
  [null, "Audio I/O preference patch must be an object"],
  [[], "Audio I/O preference patch must be an object"],
  [{ recordingOffsetMs: "5" }, "recordingOffsetMs must be finite"],
  [{ bufferFrames: 1024 }, "bufferFrames must be one of 128, 256, or 512"],
  [{ sampleRate: 22050 }, "sampleRate must be null or one of 44100, 48000, 88200, or 96000"],
])("refuses the change %j", (patch, message) => {
  expect(() => parseAudioIoPreferencePatch(patch)).toThrow(message);
});
