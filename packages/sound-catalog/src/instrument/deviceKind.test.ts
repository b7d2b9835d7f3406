/*
 * Runs inferDeviceKindFromAssignment over pairs of preset and instrument ids.
 */
import { expect, test } from "vitest";
import { inferDeviceKindFromAssignment } from "./deviceKind.ts";

// Case counts, so "sine wave" goes to the sampler. ":Synth" has nothing before its colon, so the
// whole id is looked up and matches no name.
test.each([
  [" ", "RockKit", "drums"],
  [null, "Tr808:anything", "drums"],
  [" Sine Wave ", "RockKit", "synth"],
  ["ravo.synth.factory.fx.02", undefined, "synth"],
  ["3f2504e0-4f89-41d3-9a0c-0305e82c3301", undefined, "synth"],
  [undefined, "Piano:default", "sampler"],
  ["sine wave", undefined, "sampler"],
  [":Synth", undefined, "sampler"],
  [undefined, "", undefined],
])("preset %j with instrument %j is played by %j", (presetId, instrumentId, kind) => {
  expect(inferDeviceKindFromAssignment({ presetId, instrumentId })).toBe(kind);
});
