/*
 * Checks how a clip's window into its source is brought into range, read from beats and measured
 * against the asset. The cases rest on a fixture asset 10 seconds long and a fixture state that
 * starts at 4 seconds and lasts 2, of which they override a few fields.
 */
import { expect, it } from "vitest";
import {
  audioSourceHandles,
  audioStateFromLegacyWindow,
  clampAudioClipState,
  createAudioClipState,
  migrateLegacyAudioClipState,
  rescaleAudioWindowForTempo,
} from "./audioSourceWindow.ts";
import { crossfadeTo, testAsset, testAudioState } from "./testing/audioClips.ts";

// The start is settled first and the stretch gets what is left: from 4 seconds, a stretch of 8
// becomes 10 - 4 = 6. A number that isn't finite takes a fallback and not the nearest limit, so
// Infinity gives the shortest stretch.
it.each([
  ["a start after the asset's end", { sourceStartSeconds: 12 }, [9.999999, 0.000001]],
  ["a stretch past the asset's end", { sourceDurationSeconds: 8 }, [4, 6]],
  ["no stretch", { sourceDurationSeconds: 0 }, [4, 0.000001]],
  ["numbers that are none", { sourceStartSeconds: Number.NaN, sourceDurationSeconds: Infinity }, [0, 0.000001]],
])("brings %s into the asset", (_fault, fields, [start, duration]) => {
  const state = clampAudioClipState(testAudioState(fields), testAsset);
  expect(state.sourceStartSeconds).toBe(start);
  // The stretch can be the result of 10 - 9.999999, which floating point needn't make exactly
  // 0.000001.
  expect(state.sourceDurationSeconds).toBeCloseTo(duration!, 12);
});

it("brings sound and fades into their ranges, and drops a crossfade of no length", () => {
  const wrong = testAudioState({ gainDb: 30, fadeInSeconds: 7, fadeOutSeconds: -1, ...crossfadeTo(2, 0) });
  // Strict equality also fails on a crossfadeToNext key that is present but undefined.
  expect(clampAudioClipState(wrong, testAsset)).toStrictEqual(testAudioState({ gainDb: 24, fadeInSeconds: 2 }));
  expect(clampAudioClipState(testAudioState({ gainDb: Number.NaN, ...crossfadeTo(2) }), testAsset)).toStrictEqual(
    testAudioState(crossfadeTo(2)),
  );
});

it.each([undefined, 0, Infinity])("takes an asset that is %s seconds long to have no end", (durationSeconds) => {
  const state = testAudioState({ sourceStartSeconds: 5000, sourceDurationSeconds: 900 });
  expect(clampAudioClipState(state, { durationSeconds })).toEqual(state);
  expect(() => createAudioClipState({ durationSeconds })).toThrow(
    "A new audio clip requires a known positive asset duration",
  );
});

it("reads a window in beats", () => {
  const window = { contentOffsetBeats: 2, lengthBeats: 4 };
  const state = testAudioState({ sourceStartSeconds: 1 });
  expect(migrateLegacyAudioClipState({ ...window, asset: testAsset }, 120)).toEqual(state);
  expect(migrateLegacyAudioClipState({ ...window, asset: null }, 120)).toBeUndefined();

  const base = testAudioState({ gainDb: 3, ...crossfadeTo(2) });
  // Without a field in beats the crossfade stays. The 6 beats below, 3 seconds at tempo 120, drop
  // it.
  expect(audioStateFromLegacyWindow(base, {}, 120, testAsset)).toEqual(base);
  expect(audioStateFromLegacyWindow(base, { lengthBeats: 6 }, 120, testAsset)).toStrictEqual(
    testAudioState({ gainDb: 3, sourceDurationSeconds: 3 }),
  );
  expect(rescaleAudioWindowForTempo(state, testAsset, 120, 60)).toEqual(
    testAudioState({ sourceStartSeconds: 2, sourceDurationSeconds: 4 }),
  );
});

it("tells the source that a clip hides, in the direction of the timeline", () => {
  const clip = { asset: testAsset, audioState: testAudioState({ sourceStartSeconds: 0.5 }) };
  expect(audioSourceHandles(clip)).toEqual({ beforeSeconds: 0.5, afterSeconds: 7.5 });
  const reversed = { ...clip, audioState: { ...clip.audioState, reversed: true } };
  expect(audioSourceHandles(reversed)).toEqual({ beforeSeconds: 7.5, afterSeconds: 0.5 });
  // Without a known duration the asset is taken to end where the window ends, so nothing is hidden
  // after it.
  expect(audioSourceHandles({ ...clip, asset: {} })).toEqual({ beforeSeconds: 0.5, afterSeconds: 0 });
});
