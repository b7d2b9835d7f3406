/*
 * Checks how trims and slips change an audio clip's place in the arrangement and the stretch of
 * source that it plays, and how a free place for a clip is found. The trim cases start from the
 * same clip, forward or reversed, and after() lays the first returned patch over it. Results read
 * as start beat, length in beats, first second and last second, so one array shows both sides of
 * an edit.
 */
import { type AudioClipStateV1, audioWindowLengthBeats, type ClipRecord } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testClip } from "../../core/testing/projects.ts";
import {
  nudgeAudioTrimEdge,
  setAudioSourceDurationOps,
  setAudioSourceStartOps,
  slipAudioSourceOps,
  trimAudioClipByDuration,
  trimAudioClipOps,
} from "./audioTrims.ts";
import { findFreeClipStart } from "./findFreeClipStart.ts";

/**
 * At 60 beats a minute a beat lasts one second, so beats and seconds can be compared directly.
 */
const TEMPO = 60;
const asset = { assetId: "a", contentHash: "h", byteLength: 1, mediaType: "audio/wav", durationSeconds: 10 };
/** Plays the seconds 2 to 6 of ten, from beat 8 on. */
function clipOf(reversed = false): ClipRecord {
  const audioState: AudioClipStateV1 = {
    version: 1,
    sourceStartSeconds: 2,
    sourceDurationSeconds: 4,
    gainDb: 0,
    reversed,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
  };
  const lengthBeats = audioWindowLengthBeats(audioState, TEMPO);
  return testClip(1, 1, { startBeat: 8, lengthBeats, asset, audioState });
}

/** The clip's place, and the seconds that it plays. */
function after(clip: ClipRecord, [op]: ReturnType<typeof trimAudioClipOps>) {
  // A patch without a start beat leaves the clip where it is, so the clip's own start is used.
  const { startBeat = clip.startBeat, lengthBeats, audioState } = op!.patch;
  const { sourceStartSeconds: start, sourceDurationSeconds: duration } = audioState!;
  return [startBeat, lengthBeats, start, start + duration];
}

describe("an audio clip's edge", () => {
  it("moves in the arrangement with the end of the source that sounds there", () => {
    const [forward, backward] = [clipOf(), clipOf(true)];
    expect(after(forward, trimAudioClipOps(forward, "trim-left", 3, TEMPO))).toEqual([9, 3, 3, 6]);
    expect(after(forward, trimAudioClipOps(forward, "trim-right", 5, TEMPO))).toEqual([8, 3, 2, 5]);
    // Played backwards, the clip's right edge sounds the source's start: second 2 becomes 3, beat
    // 8 stays and the length falls from 4 to 3.
    expect(after(backward, trimAudioClipOps(backward, "trim-left", 3, TEMPO))).toEqual([8, 3, 3, 6]);
    expect(after(backward, trimAudioClipOps(backward, "trim-right", 5, TEMPO))).toEqual([9, 3, 2, 5]);
    expect(after(backward, nudgeAudioTrimEdge(backward, "trim-right", 1, TEMPO))).toEqual([7, 5, 2, 7]);
    expect(after(forward, setAudioSourceDurationOps(forward, 99, TEMPO))).toEqual([8, 8, 2, 10]);
    expect(after(forward, trimAudioClipByDuration(forward, "start", 1, TEMPO))).toEqual([7, 5, 1, 6]);
    expect(after(backward, trimAudioClipByDuration(backward, "end", -1, TEMPO))).toEqual([8, 3, 3, 6]);
    expect(trimAudioClipByDuration(testClip(1, 1), "end", 1, TEMPO)).toEqual([]);
  });

  it("stays while the source slips beneath it, as far as there is any", () => {
    const clip = clipOf();
    expect(after(clip, slipAudioSourceOps(clip, 1, TEMPO))).toEqual([8, 4, 3, 7]);
    // Four of the ten seconds are played, so the latest start is 6.
    expect(after(clip, setAudioSourceStartOps(clip, 99, TEMPO))).toEqual([8, 4, 6, 10]);
    expect(() => setAudioSourceStartOps(testClip(1, 1), 0, TEMPO)).toThrow('Clip "Clip 1" is not an editable audio');
  });
});

it("a free place is the first gap that is long enough", () => {
  const place = (preferredStartBeat: number, lengthBeats: number, ...starts: number[]) =>
    findFreeClipStart({
      preferredStartBeat,
      lengthBeats,
      existingClips: starts.map((startBeat) => ({ startBeat, lengthBeats: 4 })),
    });
  // The second case fits 2 beats between 4 and 6; the third needs 3, so it goes behind the clip
  // that ends at 10.
  expect([place(1, 2, 4, 0), place(4, 2, 6, 0), place(4, 3, 6, 0), place(Number.NaN, 2)]).toEqual([8, 4, 10, 0]);
  expect(() => place(Number.MAX_SAFE_INTEGER, 2)).toThrow("Clip placement exceeds the supported beat range");
});
