/*
 * Pins down how any value becomes a stable id, and how rates and gains of sampler layers are
 * clamped.
 */
import { expect, it } from "vitest";
import { clampLayerGain, clampPlaybackRate, playbackRateWithinPlanBounds } from "./ranges.ts";
import { isStableId, sanitizePlanId } from "./stableId.ts";

it.each([
  ["clip_1-a", "clip_1-a"],
  ["abc ", "abc__"],
  ["my clip!", "my_clip__"],
  ["_x", "x_"],
  ["音楽", "clip_"],
  ["", "clip_"],
  [undefined, "clip_"],
  ["x".repeat(129), `${"x".repeat(120)}_`],
])("makes a stable id of %j", (text, start) => {
  const id = sanitizePlanId(text, "clip");
  expect(id.startsWith(start)).toBe(true);
  expect(isStableId(id)).toBe(true);
  // `start` ends with the underscore, so just the seven characters of the hash remain. The longest
  // case gives 120 + 1 + 7 = 128, the most the pattern allows.
  expect(id.length - start.length).toBe(id === text ? 0 : 7);
});

it("tells texts apart that are cleaned to the same", () => {
  expect(sanitizePlanId("a b", "clip")).not.toBe(sanitizePlanId("a!b", "clip"));
  // Empty text is hashed as the fallback, and a short hash is padded with zeros.
  expect(sanitizePlanId("", "abc")).toBe("abc_07aigaz");
});

it("holds rates and gains of sampler layers in their bounds", () => {
  expect([0, 100, 1.5, Number.NaN].map(clampPlaybackRate)).toEqual([1 / 32, 8, 1.5, 1]);
  expect([1 / 64, 64, 65, Number.NaN].map(playbackRateWithinPlanBounds)).toEqual([1 / 64, 64, undefined, undefined]);
  expect([-1, 2, 20, Number.POSITIVE_INFINITY].map(clampLayerGain)).toEqual([0, 2, 10 ** (24 / 20), 0]);
});
