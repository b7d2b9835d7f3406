/*
 * Checks how a preset's name becomes a file name, including names of which nothing is left.
 */
import { expect, test } from "vitest";
import { userPresetExportFileName } from "./exportFileName.ts";

test.each([
  ["Soft\tKeys", "Soft Keys"],
  ["Lead / Pad", "Lead Pad"],
  ["...Pad", "Pad"],
  [" a\u0001b... ", "ab"],
  ['<>:"/\\|?*', "User preset"],
  ["x".repeat(100), "x".repeat(80)],
  // The cut falls into the middle of the emoji.
  [`${"x".repeat(79)}🎹`, "x".repeat(79)],
])("%j is exported as %j", (name, base) => {
  // The extension is added after the cut, so the 80 characters are the base's alone.
  expect(userPresetExportFileName(name)).toBe(`${base}.ravopreset`);
});
