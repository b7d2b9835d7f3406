/*
 * Tests two ways of restoring a track's effects. The first group lists the operations that
 * `buildEffectDeltaOps` gives for two states. The second applies the operations of
 * `buildExactEffectOps` to a track and compares the installed effects that result. Each of its
 * cases is one where the delta alone falls short, and that is checked as well.
 */
import { describe, expect, it } from "vitest";
import type { TrackRecord } from "../records.ts";
import { testTrack, uuid } from "../testing/project.ts";
import { installedEffects } from "./effectReading.ts";
import { buildEffectDeltaOps } from "./effectRestoreOps.ts";
import { buildExactEffectOps } from "./exactEffectOps.ts";
import { trackAfter } from "./trackAfter.ts";

type Effects = NonNullable<TrackRecord["effects"]>;
const trackId = uuid("a", 1);
const on = { enabled: true };

describe("the delta between two states of a track's effects", () => {
  const delta = (from: Effects | undefined, to: Effects | undefined) =>
    buildEffectDeltaOps(trackId, from, to).map(({ type, ...op }) => {
      // The instance id gets a place of its own in the triple. It is undefined for a reorder,
      // which names a list of ids and no single effect.
      const { trackId: _, effectInstanceId, ...rest } = op as Record<string, unknown>;
      return [type, effectInstanceId, rest];
    });

  it.each<[string, Effects | undefined, Effects, unknown[]]>([
    ["nothing for nothing", undefined, {}, []],
    [
      "a removal",
      { insertOrder: ["eq", "reverb"], eq: on, reverb: on },
      { insertOrder: ["eq"], eq: on },
      [["effect.remove", "reverb", {}]],
    ],
    [
      "a bypassed effect on its send",
      { insertOrder: [] },
      { insertOrder: ["delay"], delay: { enabled: false, route: "send", wet: 0.3 } },
      [
        ["effect.add", "delay", { kind: "delay", index: 0, params: { wet: 0.3 } }],
        ["effect.setBypass", "delay", { bypassed: true }],
        ["effect.setRoute", "delay", { route: "send" }],
      ],
    ],
    [
      "another order",
      { insertOrder: ["eq", "delay"] },
      { insertOrder: ["delay", "eq"] },
      [["effect.reorder", undefined, { effectInstanceIds: ["delay", "eq"] }]],
    ],
    [
      "no order once the number differs",
      { insertOrder: ["eq", "delay", "reverb"] },
      { insertOrder: ["reverb", "delay"] },
      [["effect.remove", "eq", {}]],
    ],
    [
      "a missing switch as off, and no setting that only the earlier state had",
      { insertOrder: ["eq"], eq: { lowDb: 3, highDb: 1 } },
      { insertOrder: ["eq"], eq: { enabled: true, lowDb: 4 } },
      [
        ["effect.setBypass", "eq", { bypassed: false }],
        ["effect.setParams", "eq", { params: { lowDb: 4 } }],
      ],
    ],
  ])("is %s", (_, from, to, operations) => {
    // In the last case `lowDb` goes from 3 to 4 and is sent, while `highDb` is only in the earlier
    // state and yields nothing. With three effects before and two after, no reorder is sent
    // although the two that stay have swapped.
    expect(delta(from, to)).toEqual(operations);
  });
});

describe("exact effect operations", () => {
  it.each<[string, Effects, Effects]>([
    [
      "the order of those that stay",
      { insertOrder: ["eq", "delay", "reverb"], eq: on, delay: on, reverb: on },
      { insertOrder: ["reverb", "delay"], delay: on, reverb: on },
    ],
    [
      "a resonance beyond the played range",
      { insertOrder: [] },
      { insertOrder: ["filter"], filter: { enabled: true, cutoffHz: 900, q: 20 } },
    ],
    [
      "a delay that no longer follows the tempo",
      { insertOrder: ["delay"], delay: { enabled: true, wet: 0.5, syncDivision: "1/8" } },
      { insertOrder: ["delay"], delay: { enabled: true, wet: 0.5 } },
    ],
    [
      "an effect that was never switched on",
      { insertOrder: [], delay: { enabled: false } },
      { insertOrder: ["delay"], delay: { wet: 0.5 } },
    ],
  ])("restore %s", (_, from, to) => {
    const track = testTrack(1, { effects: from });
    const restored = trackAfter(track, buildExactEffectOps(track, to));
    // `installedEffects` drops the records of kinds that aren't in the order, so settings left
    // behind by a removed effect don't count.
    expect(installedEffects(restored?.effects)).toEqual(to);
    // The delta alone would not.
    expect(installedEffects(trackAfter(track, buildEffectDeltaOps(trackId, from, to))?.effects)).not.toEqual(to);
  });
});
