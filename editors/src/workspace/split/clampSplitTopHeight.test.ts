/*
 * Holds a wanted height against bounds where the lower pane needs 200 pixels and the handle 8: of
 * 600 that leaves 392.
 */
import { expect, it } from "vitest";
import { clampSplitTopHeight } from "./clampSplitTopHeight.ts";

it.each([
  { wanted: 500, height: 600, minTopPixels: 0, top: 392 },
  { wanted: 100, height: 600, minTopPixels: 400, top: 400 },
  { wanted: Number.NaN, height: 600, minTopPixels: 50, top: 50 },
  { wanted: 300, height: 600, minTopPixels: 0, maxTopPixels: 250, top: 250 },
  { wanted: 900, height: 0, minTopPixels: 0, top: 900 },
])("gives the upper pane $top pixels", ({ wanted, height, top, ...bounds }) => {
  // Without a measured container, even 900 passes.
  expect(clampSplitTopHeight(wanted, height, { ...bounds, minBottomPixels: 200, handlePixels: 8 })).toBe(top);
});
