/*
 * Checks both ends of the tone's bounds, and that NaN and a missing value give the defaults.
 */
import { expect, it } from "vitest";
import { clampToneFrequency, clampToneGain } from "./calibrationTone.ts";

it("holds the tone within its bounds and falls back when it has no number", () => {
  expect([5, 20_000, Number.NaN, undefined].map((value) => clampToneFrequency(value))).toEqual([20, 12_000, 440, 440]);
  expect([2, -1, Number.NaN, undefined].map((value) => clampToneGain(value))).toEqual([1, 0, 0.15, 0.15]);
});
