/*
 * Checks which audio states the schema accepts, where it reports a fault, and that a copy can be
 * made without the crossfade. Each case changes a few fields of one valid state and compares the
 * paths of the reported issues.
 */
import { describe, expect, it } from "vitest";
import { type AudioClipStateV1, audioClipStateV1Schema, cloneAudioStateWithoutCrossfade } from "./audioClipState.ts";
import { uuid } from "./testing/project.ts";

/**
 * Gain and both fades sit exactly on their upper limits, so the unchanged state proves that the
 * limits themselves are allowed.
 */
const state: AudioClipStateV1 = {
  version: 1,
  sourceStartSeconds: 0,
  sourceDurationSeconds: 2,
  gainDb: 24,
  reversed: false,
  fadeInSeconds: 2,
  fadeOutSeconds: 2,
  crossfadeToNext: { nextClipId: uuid("c", 2), durationSeconds: 0.5 },
};

describe("an audio clip's state", () => {
  it.each([
    [{}, []],
    [{ gainDb: 24.5 }, ["gainDb"]],
    [{ gainDb: Number.NEGATIVE_INFINITY }, ["gainDb"]],
    [{ sourceDurationSeconds: 0, fadeInSeconds: 0, fadeOutSeconds: 0 }, ["sourceDurationSeconds"]],
    [{ fadeInSeconds: 3, fadeOutSeconds: 3 }, ["fadeInSeconds", "fadeOutSeconds"]],
    [{ gainDb: -61, fadeInSeconds: 3, pitch: 1 }, ["gainDb", "", "fadeInSeconds"]],
    [
      { crossfadeToNext: { nextClipId: "next", durationSeconds: 0 } },
      ["crossfadeToNext.nextClipId", "crossfadeToNext.durationSeconds"],
    ],
  ])("with %j has faults at %j", (change, paths) => {
    const issues = audioClipStateV1Schema.safeParse({ ...state, ...change }).error?.issues ?? [];
    expect(issues.map(({ path }) => path.join("."))).toEqual(paths);
  });

  it("is copied without its crossfade", () => {
    const { crossfadeToNext, ...rest } = state;
    expect(cloneAudioStateWithoutCrossfade(state)).toStrictEqual(rest);
    // The copy must leave the original's crossfade in place, since the clip it came from still
    // uses that state.
    expect(state.crossfadeToNext).toBe(crossfadeToNext);
    expect(cloneAudioStateWithoutCrossfade(null)).toBeUndefined();
  });
});
