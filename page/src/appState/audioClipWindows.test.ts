/*
 * Checks the timing that is played, the room left in the source, the seam between split pieces,
 * and the way from a beat back to a second of the source. The helpers build a window on a
 * 10-second source at 44,100 frames per second, placed at 120 beats per minute, where one second
 * is two beats.
 */
import { testAudioClip, testAudioState } from "@corvane/project-ops/testing/audioClips.ts";
import { expect, it } from "vitest";
import {
  areAudioWindowsContiguous,
  audioSourceWindowMetrics,
  resolveAudioClipTiming,
  sourceSecondsAtBeat,
} from "./audioClipWindows.ts";

const asset = { ...testAudioClip(1).asset!, sampleRate: 44_100, durationSeconds: 10 };
const window = (sourceStartSeconds: number, sourceDurationSeconds: number, reversed = false) => ({
  ...testAudioState(),
  sourceStartSeconds,
  sourceDurationSeconds,
  reversed,
});
const timing = (audio: ReturnType<typeof window>, startBeat = 0, source: Partial<typeof asset> | null = asset) =>
  resolveAudioClipTiming({ audio, asset: source && { ...asset, ...source }, startBeat, tempo: 120 });

it("plays whole frames, and knows what the source has left on either side", () => {
  // The end at frame 44,200.4 is rounded up to 44,201 and the start is 44,100, which leaves 101
  // frames.
  expect(timing(window(1, 100.4 / 44_100)).frameCount).toBe(101);
  // Starting half a frame before the source ends still plays its last frame, 440,999 to 441,000.
  expect(timing(window(10 - 0.5 / 44_100, 1))).toMatchObject({ frameCount: 1, endFrame: 441_000 });
  // Without a known rate or length, 48,000 frames per second apply and nothing limits the end: 100
  // × 48,000.
  const open = timing(window(99, 1), 0, { sampleRate: undefined, durationSeconds: undefined });
  expect(open.endFrame).toBe(4_800_000);
  expect(timing(window(1, 2), 4)).toMatchObject({
    lengthBeats: 4,
    endBeat: 8,
    timelineStartSeconds: 2,
    handleBeforeSeconds: 1,
    handleAfterSeconds: 7,
  });
  // Played backwards, the 7 seconds after the window in the source come before it on the timeline.
  expect(timing(window(1, 2, true))).toMatchObject({ handleBeforeSeconds: 7, handleAfterSeconds: 1 });
  expect(audioSourceWindowMetrics(window(1, 2), 10)).toMatchObject({
    centerSeconds: 2,
    latestStartSeconds: 8,
    longestDurationSeconds: 9,
  });
});

it("hears no seam between the pieces of a split, also between two frames", () => {
  // Falls at frame 44,100.441, so the rounded pieces overlap by a frame. The seam is therefore
  // judged by the unrounded windows.
  const cut = 1.000_01;
  const rightBeat = cut * 2;
  const pieces = [timing(window(0, cut)), timing(window(cut, 1), rightBeat)] as const;
  expect(areAudioWindowsContiguous(...pieces)).toBe(true);
  expect(areAudioWindowsContiguous(pieces[0], timing(window(cut, 1), rightBeat + 1))).toBe(false);
  // In a reversed split the left piece holds the later part of the source: it starts at second 1,
  // where the right one ends.
  const reversed = [timing(window(1, cut, true)), timing(window(0, 1, true), rightBeat)] as const;
  expect(areAudioWindowsContiguous(...reversed)).toBe(true);
  expect(areAudioWindowsContiguous(reversed[1], reversed[0])).toBe(false);
});

it("finds the source's second at a beat, up to the very end", () => {
  for (const tempo of [120, 93, 111.7]) {
    const audio = window(1, 2.3);
    const end = 4 + (2.3 * tempo) / 60;
    expect(sourceSecondsAtBeat({ audio, startBeat: 4, tempo }, end)).toBeCloseTo(3.3);
    expect(sourceSecondsAtBeat({ audio: { ...audio, reversed: true }, startBeat: 4, tempo }, end)).toBeCloseTo(1);
    // Not a number is neither before nor after the clip, so comparisons alone would let it
    // through.
    for (const outside of [3.9, end + 1, Number.NaN]) {
      expect(sourceSecondsAtBeat({ audio, startBeat: 4, tempo }, outside)).toBeNull();
    }
  }
});
