/*
 * Checks the operations that edits of an audio clip's sound produce, without applying them. Each
 * builder reads the clip, works out a complete new audio state and wraps it in a single update, or
 * gives no operation when there is nothing to do. Clips that can't be edited make the builder
 * throw.
 */
import { describe, expect, it } from "vitest";
import {
  buildAudioClipFadeOps,
  buildAudioClipGainOps,
  buildAudioClipResetSourceOps,
  buildAudioClipReverseOps,
  normalizeAudioClipGain,
  setAudioClipCrossfade,
} from "./audioClipEdits.ts";
import { crossfadeTo, testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { testClip } from "./testing/project.ts";

/**
 * Has both a fade and a crossfade, so that the expected states show which of them an edit keeps.
 */
const clip = testAudioClip(1, { fadeInSeconds: 1, ...crossfadeTo(2) });
const next = testAudioClip(2);

describe("an edit", () => {
  it("is one guarded update of the clip's window", () => {
    // At tempo 60 the source's 10 seconds are 10 beats. The fade stays, but the crossfade goes.
    expect(buildAudioClipResetSourceOps(clip, 60)).toEqual([
      {
        type: "clip.update",
        clipId: clip.id,
        patch: {
          expectedVersion: 1,
          lengthBeats: 10,
          contentOffsetBeats: 0,
          audioState: testAudioState({ sourceStartSeconds: 0, sourceDurationSeconds: 10, fadeInSeconds: 1 }),
        },
      },
    ]);
  });

  // A gain of 99 stops at 24, NaN leaves the old fade in place, and a fade of 5 seconds is cut to
  // the 2 that are heard. Changing the direction drops the crossfade; gain and fades keep it.
  it.each([
    ["gain", buildAudioClipGainOps(clip, 99, 120), { ...clip.audioState, gainDb: 24 }],
    ["direction", buildAudioClipReverseOps(clip, true, 120), testAudioState({ fadeInSeconds: 1, reversed: true })],
    [
      "fades",
      buildAudioClipFadeOps(clip, { fadeInSeconds: Number.NaN, fadeOutSeconds: 5 }, 120),
      { ...clip.audioState, fadeOutSeconds: 2 },
    ],
    ["a long crossfade", setAudioClipCrossfade(clip, next, 10, 120), { ...clip.audioState, ...crossfadeTo(2, 4) }],
    ["no crossfade", setAudioClipCrossfade(clip, next, 0, 120), testAudioState({ fadeInSeconds: 1 })],
  ])("sets %s", (_what, [operation], audioState) => {
    expect(operation?.patch.audioState).toStrictEqual(audioState);
  });

  // The gain is -1 minus the peak: -1 + 13 = 12. For -70 that would be 69, which is held at 24.
  it.each([
    [-13, 12],
    [-70, 24],
    [3, -4],
  ])("brings a peak of %d dB to -1 dB with a gain of %d dB", (peak, gainDb) => {
    expect(normalizeAudioClipGain(clip, peak, 120)[0]?.patch.audioState?.gainDb).toBe(gainDb);
  });

  it("leaves silence alone", () => {
    expect(normalizeAudioClipGain(clip, Number.NEGATIVE_INFINITY, 120)).toEqual([]);
    expect(normalizeAudioClipGain(clip, undefined, 120)).toEqual([]);
  });

  it("refuses what it can't be made to", () => {
    const midi = testClip(2);
    expect(() => buildAudioClipGainOps(midi, 0, 120)).toThrow('Clip "Clip 2" is not an editable audio clip');
    expect(() => setAudioClipCrossfade(clip, midi, 1, 120)).toThrow('Clip "Clip 2" is not an editable audio clip');
    // The third clip is a proper audio clip but doesn't begin where the first one ends.
    expect(() => setAudioClipCrossfade(clip, testAudioClip(3), 1, 120)).toThrow(
      "Crossfade requires adjacent audio clips on the same track",
    );
  });
});
