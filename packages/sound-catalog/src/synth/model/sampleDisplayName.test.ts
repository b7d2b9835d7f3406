/*
 * Tests that whitespace is collapsed before length and content are judged, and that a UUID is
 * refused only when it is the whole name.
 */
import { expect, test } from "vitest";
import { normalizeSynthSampleDisplayName } from "./sampleDisplayName.ts";

const uuid = "0A1b2c3d-0000-9999-abcd-0123456789ab";

test.each([
  ["  Soft \t\n Kick ", "Soft Kick"],
  ["a".repeat(64), "a".repeat(64)],
  [`${uuid} kick`, `${uuid} kick`],
  ["a".repeat(65), undefined],
  [" \u00a0 ", undefined],
  ["", undefined],
  [` ${uuid} `, undefined],
  [7, undefined],
])("%j is shown as %j", (name, shown) => {
  expect(normalizeSynthSampleDisplayName(name)).toBe(shown);
});
