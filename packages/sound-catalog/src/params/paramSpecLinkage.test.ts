/*
 * Pins how many parameters each area of the studio has and which families they belong to, then
 * checks how a linkage treats the list it is built from. A parameter added to the catalogue or
 * taken from it changes the counts here.
 */
import { expect, test } from "vitest";
import { paramSpecFamilyForTargetId } from "./paramSpecFamily.ts";
import {
  AUTOMATION_PARAM_LINKAGE,
  DEVICE_PARAM_LINKAGE,
  EFFECT_CHAIN_PARAM_LINKAGE,
  EFFECT_PARAM_LINKAGE,
  EMPTY_PARAM_LINKAGE,
  INSTRUMENT_PARAM_LINKAGE,
  linkageFromTargetIds,
  MIXER_PARAM_LINKAGE,
} from "./paramSpecLinkage.ts";

test("each area has its parameters and families", () => {
  const sizes = [
    EMPTY_PARAM_LINKAGE,
    MIXER_PARAM_LINKAGE,
    AUTOMATION_PARAM_LINKAGE,
    INSTRUMENT_PARAM_LINKAGE,
    DEVICE_PARAM_LINKAGE,
    EFFECT_PARAM_LINKAGE,
    EFFECT_CHAIN_PARAM_LINKAGE,
  ].map(({ targetIds, families }) => [targetIds.length, families.join(" ")]);
  // The families are joined in order, so this also pins which family the ids name first.
  expect(sizes).toEqual([
    [0, ""],
    [2, "mixer"],
    [73, "mixer master effect instrument.sampler instrument.synth midi"],
    [7, "instrument.sampler instrument.synth"],
    [53, "instrument.sampler instrument.drums instrument.synth"],
    [19, "effect"],
    [19, "effect"],
  ]);
});

test("automation writes neither send levels nor drum macros", () => {
  const { targetIds } = AUTOMATION_PARAM_LINKAGE;
  expect(targetIds.filter((id) => id.endsWith(".sendLevel") || id.startsWith("instrument.drums."))).toEqual([]);
});

test("a linkage keeps its own copy of the ids, names each family once and refuses what it doesn't know", () => {
  const targetIds = ["track.volume", "master.gain", "track.pan", "track.pan"];
  const linkage = linkageFromTargetIds(targetIds);
  // Shortens the caller's array after the linkage was built; the four ids expected below show that
  // it holds a copy.
  targetIds.pop();
  expect(linkage).toEqual({
    families: ["mixer", "master"],
    targetIds: ["track.volume", "master.gain", "track.pan", "track.pan"],
  });
  // The cast gets past the readonly type, so that the frozen array itself has to refuse.
  expect(() => (linkage.targetIds as string[]).push("x")).toThrow(TypeError);
  expect(() => linkageFromTargetIds(["track.width"])).toThrow(
    "paramSpecFamiliesForTargetIds: unknown targetId track.width",
  );
  // The prefix alone would give "master", but the id has no spec.
  expect(paramSpecFamilyForTargetId("master.volume")).toBeUndefined();
});
