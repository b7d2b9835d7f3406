/*
 * Checks that cutting a clip's window leaves its notes or source where they were on the timeline,
 * and that rounding can't push a piece past its bounds. Fixed examples at tempo 120, where a beat
 * lasts half a second, pin down the pieces and refusals of splitWindow. Generated clips then look
 * for overlaps, and the last tests call sliceWindow and shrinkUntil directly.
 */
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { crossfadeTo, testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { testClip } from "./testing/project.ts";
import { shrinkUntil, sliceWindow, splitWindow } from "./windowEdits.ts";

const noLimit = { minimumPieceBeats: 0 };

describe("a split", () => {
  it("gives each piece its part of the notes", () => {
    const clip = testClip(1, { startBeat: 4, contentOffsetBeats: 1 });
    expect(splitWindow(clip, 6, 120, noLimit)).toEqual({
      ok: true,
      left: { startBeat: 4, lengthBeats: 2, contentOffsetBeats: 1, audioState: null },
      right: { startBeat: 6, lengthBeats: 2, contentOffsetBeats: 3, audioState: null },
    });
  });

  it("gives each piece its part of the source, and the fades to the ends that had them", () => {
    const fades = { fadeInSeconds: 0.5, fadeOutSeconds: 1.5, ...crossfadeTo(2) };
    const pieces = (reversed: boolean) => splitWindow(testAudioClip(1, { ...fades, reversed }), 1, 120, noLimit);
    const left = testAudioState({ sourceDurationSeconds: 0.5, fadeInSeconds: 0.5 });
    const right = testAudioState({ sourceDurationSeconds: 1.5, fadeOutSeconds: 1.5, ...crossfadeTo(2) });
    expect(pieces(false)).toStrictEqual({
      ok: true,
      left: { startBeat: 0, lengthBeats: 1, contentOffsetBeats: 0, audioState: left },
      right: {
        startBeat: 1,
        lengthBeats: 3,
        contentOffsetBeats: 0,
        audioState: { ...right, sourceStartSeconds: 4.5 },
      },
    });
    // Reversed, the left piece plays the end of the source: it skips the 1.5 s that go to the
    // right piece and starts at 4 + 1.5 = 5.5, while the right one stays at 4.
    expect(pieces(true)).toMatchObject({
      left: { audioState: { ...left, reversed: true, sourceStartSeconds: 5.5 } },
      right: { audioState: { ...right, reversed: true, sourceStartSeconds: 4 } },
    });
  });

  // Both edges are refused because the bounds are strict. In the last case the source lasts 2 s,
  // and beat 5 lies 2.5 s in, although the window goes on to beat 8.
  it.each([
    ["at the clip's start", testClip(1), 0, "outside-window"],
    ["at its end", testClip(1), 4, "outside-window"],
    ["that leaves too little", testClip(1), 3.8, "piece-too-short"],
    ["behind the end of the source", testAudioClip(1, {}, { lengthBeats: 8 }), 5, "outside-source"],
  ])("%s is refused", (_place, clip, beat, rejection) => {
    expect(splitWindow(clip, beat, 120, { minimumPieceBeats: 0.25 })).toEqual({ ok: false, rejection });
  });

  it("never makes pieces that overlap or outgrow the clip", async () => {
    const midi = splitWindow(testClip(1, { startBeat: 0.1, lengthBeats: 0.7 }), 0.45, 120, noLimit);
    // Plain subtraction gives about 0.35, but 0.45 + 0.35 exceeds 0.1 + 0.7, which comes out as
    // 0.7999999999999999, so the length shrinks by a few last digits.
    expect(midi).toMatchObject({ right: { lengthBeats: 0.3499999999999999 } });

    const beats = fc.double({ min: 0, max: 500, noNaN: true });
    const seconds = fc.double({ min: 0.01, max: 9, noNaN: true });
    const share = fc.double({ min: 0.01, max: 0.99, noNaN: true });
    await fc.assert(
      fc.property(beats, seconds, share, fc.integer({ min: 30, max: 300 }), (startBeat, duration, part, tempo) => {
        const lengthBeats = (duration * tempo) / 60;
        const audio = testAudioClip(1, { sourceDurationSeconds: duration }, { startBeat, lengthBeats });
        for (const clip of [audio, testClip(1, { startBeat, lengthBeats })]) {
          // The share stays between 0.01 and 0.99, so the cut falls clearly inside the window and
          // a refusal counts as a failure.
          const splitBeat = startBeat + lengthBeats * part;
          const split = splitWindow(clip, splitBeat, tempo, noLimit);
          if (!split.ok) throw new Error(split.rejection);
          expect(split.left.startBeat + split.left.lengthBeats).toBeLessThanOrEqual(splitBeat);
          expect(split.right.startBeat + split.right.lengthBeats).toBeLessThanOrEqual(startBeat + lengthBeats);
          expect(split.left.lengthBeats + split.right.lengthBeats).toBeCloseTo(lengthBeats, 9);
        }
      }),
    );
  });
});

it("keeps the fades of a clip that only gives way to a rounding error", () => {
  const fades = { fadeInSeconds: 0.5, fadeOutSeconds: 1, ...crossfadeTo(2) };
  // Both edges move by less than the beat epsilon, so they still count as the clip's own.
  const kept = sliceWindow(testAudioClip(1, fades), { startBeats: 1e-12, endBeats: 4 - 1e-12 }, 120);
  expect(kept.audioState).toMatchObject(fades);
});

it("goes on from the reseed when a value is far too large", () => {
  // 1024 steps of the smallest size hardly move 8, so the value then drops to 1.5, which fits.
  expect(shrinkUntil(8, (value) => value <= 2, 1.5)).toBe(1.5);
  expect(shrinkUntil(0, () => false)).toBe(0);
});
