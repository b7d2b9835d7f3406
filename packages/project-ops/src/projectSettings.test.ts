/*
 * Pins the limits of the master volume and of the loop by calling the helpers on plain values,
 * without an engine or a snapshot.
 */
import { expect, it } from "vitest";
import { clampLoopRange, clampMasterVolumeDb, loopRangeUpdate, masterVolumeDbToGain } from "./projectSettings.ts";

it("keeps the master volume between silence and full level", () => {
  expect([Number.NaN, 3, -55, -12.5].map(clampMasterVolumeDb)).toEqual([0, 0, -40, -12.5]);
  // A missing or unusable level plays at full gain, and -20 dB gives 10 ** (-20 / 20) = 0.1.
  expect([undefined, null, Number.NaN, -40, 0, -20].map(masterVolumeDbToGain)).toEqual([1, 1, 1, 0, 1, 0.1]);
});

it("keeps a loop at least a beat long", () => {
  expect(clampLoopRange(-4, 0.5)).toEqual({ loopStart: 0, loopEnd: 1 });
  expect(clampLoopRange(8, 4)).toEqual({ loopStart: 8, loopEnd: 9 });
});

it("changes only what a loop update names", () => {
  const current = { loopStart: 4, loopEnd: 8 };
  // The kept end of 8 would lie before the new start, so it is pushed to 10 + 1 = 11.
  expect(loopRangeUpdate(current, { start: 10 })).toStrictEqual({ loopStart: 10, loopEnd: 11 });
  expect(loopRangeUpdate(current, { end: 16, enabled: false })).toStrictEqual({
    loopStart: 4,
    loopEnd: 16,
    isLooping: false,
  });
  expect(loopRangeUpdate(current, { enabled: true })).toStrictEqual({ isLooping: true });
});
