/*
 * Runs lanes through plan validation and through the step that turns instance targets into slot
 * targets, and pins the exact faults both report. Plans come from one helper, which fills in the
 * fields a case leaves out, so a case states just what it is about. Lane ids follow position,
 * which is why the expected messages speak of lane-0 and lane-1. The last group joins both steps:
 * a plan that passes before resolution can be refused after it.
 */
import { describe, expect, it } from "vitest";
import { playbackAutomationTargetIdentityKey } from "./automation.ts";
import { resolveEffectInstanceAutomationLanes } from "./effectInstances.ts";
import { playbackPlanAutomationInstrumentMidiLanes, playbackPlanAutomationMixLanes } from "./fixtures.ts";
import type { PlaybackAutomationLane, PlaybackPlan } from "./playbackPlan.ts";
import { validatePlaybackPlan } from "./validation.ts";

/**
 * Cast because it carries no effect parameters; the automation checks read only `kind` from a
 * slot.
 */
const reverb = { kind: "reverb", enabled: true } as PlaybackPlan["tracks"][number]["effects"][number];

/** One synth track "synth" with a reverb in slot 4, beside an audio track "voice". */
function plan(...lanes: Partial<PlaybackAutomationLane>[]): PlaybackPlan {
  // The borrowed track is already called "synth", so the default lane below points at a track that
  // exists. Reverb goes into slots 4 and 7, which lets the tests tell the first match from a later
  // one.
  const [track] = playbackPlanAutomationInstrumentMidiLanes.tracks;
  return {
    ...playbackPlanAutomationInstrumentMidiLanes,
    tracks: [
      { ...track, effects: [null, null, null, null, reverb, null, null, reverb] },
      { ...track, trackId: "voice", engineTrackId: 2, instrument: { kind: "audio" }, eventLanes: [] },
    ],
    automationLanes: lanes.map((lane, index) => ({
      laneId: `lane-${index}`,
      trackId: "synth",
      target: { kind: "track", trackId: "synth", param: "volume" },
      points: [],
      ...lane,
    })),
  };
}

const cutoff = { kind: "instrument", trackId: "synth", param: "filter.cutoffHz" } as const;
/**
 * Slot 4 is the first reverb, so this is also the target that `wetOfInstance` must resolve to.
 */
const wet = { kind: "effect", trackId: "synth", slot: 4, param: "wet" } as const;
/**
 * Slot 6 is empty in the plan. Validation still passes and resolution still yields 4, which shows
 * that the slot written beside an instance is not relied on.
 */
const wetOfInstance = {
  kind: "effectInstance",
  trackId: "synth",
  effectInstanceId: "reverb",
  param: "wet",
  slot: 6,
} as const;
/**
 * Only the beats matter to the order check, so every point gets the value 0.
 */
const at = (...beats: number[]) => beats.map((timeBeats) => ({ timeBeats, value: 0 }));

describe("automation lanes", () => {
  it("may move what the plan has", () => {
    // Two points share beat 4 here, which is allowed and makes a jump from 20 to 18000. The `wet`
    // and `wetOfInstance` lanes also pass side by side, because before resolution they count as
    // different targets.
    const lanes = [
      {},
      { target: cutoff, points: [20, 18000].map((value) => ({ timeBeats: 4, value })) },
      { target: wet },
      { target: wetOfInstance },
      { target: { kind: "midi", trackId: "synth", controller: 7 } },
      { trackId: null, target: { kind: "master", param: "gain" } },
    ] as const;
    expect(() => validatePlaybackPlan(plan(...(lanes as readonly Partial<PlaybackAutomationLane>[])))).not.toThrow();
  });

  // Each case breaks one rule, but the message depends on which check runs first. A lane with
  // trackId null and an effect target fails in the track lookup, before the comparison of the two
  // track ids, and the message names the target's "synth".
  it.each<[string, Partial<PlaybackAutomationLane>[]]>([
    ["Duplicate automation laneId lane-0", [{}, { laneId: "lane-0" }]],
    ["Automation lane lane-0 references unknown trackId synth", [{ trackId: null, target: wet }]],
    ["Automation lane lane-0 targets empty effect slot 0", [{ target: { ...wet, slot: 0 } }]],
    [
      "Automation lane lane-0 has unknown effectInstanceId fuzz",
      [{ target: { ...wetOfInstance, effectInstanceId: "fuzz" } }],
    ],
    [
      "Automation lane lane-0 targets uninstalled effectInstance eq",
      [{ target: { ...wetOfInstance, effectInstanceId: "eq" } }],
    ],
    ["Automation lane lane-0 references unknown trackId gone", [{ target: { ...cutoff, trackId: "gone" } }]],
    [
      "Automation lane lane-0 requires synth or sampler instrument",
      [{ trackId: "voice", target: { ...cutoff, trackId: "voice" } }],
    ],
    ["Unknown automation target for lane lane-0", [{ target: { kind: "midi", trackId: "synth", controller: 11 } }]],
    ["Unknown automation target for lane lane-0", [{ target: { ...wet, param: "other" } }]],
    ["Master automation lane lane-0 requires trackId null", [{ target: { kind: "master", param: "gain" } }]],
    ["Automation lane lane-0 trackId must match target.trackId", [{ trackId: "voice" }]],
    [
      "Automation lane lane-0 references unknown trackId gone",
      [{ trackId: "gone", target: { kind: "track", trackId: "gone", param: "pan" } }],
    ],
    ["Duplicate automation target for lane lane-1", [{}, {}]],
    ["Automation lane lane-0 points must be sorted by timeBeats", [{ points: at(0, 4, 4, 2) }]],
    [
      "Automation lane lane-0 point value out of ParamSpec bounds",
      [{ target: cutoff, points: [{ timeBeats: 0, value: 19000 }] }],
    ],
    ["automationLanes contain an invalid lane", [{ target: { ...wet, slot: 8 } }]],
    [
      "automationLanes contain an invalid lane",
      [{ points: [{ timeBeats: 0, value: 0, curveToNext: "log" as "step" }] }],
    ],
  ])("are refused with: %s", (message, lanes) => {
    // An Error object makes `toThrow` compare the whole message; a plain string would accept any
    // message that contains it.
    expect(() => validatePlaybackPlan(plan(...lanes))).toThrow(new Error(message));
  });
});

it("keys a target by what it moves", () => {
  expect(playbackAutomationTargetIdentityKey({ ...wet, slot: 2 })).toBe("effect:synth:2:wet");
  expect(playbackAutomationTargetIdentityKey({ kind: "midi", trackId: "t1", controller: 1 })).toBe("midi:t1:cc1");
  expect(playbackAutomationTargetIdentityKey({ kind: "master", param: "gain" })).toBe("master:gain");
});

describe("effects named by their instance", () => {
  it("are named by their first slot for the host", () => {
    // Resolution works on a plan that was not validated. The first lane gets slot 4, the lower of
    // 4 and 7, and the second keeps its target. Tracks must stay the same object, and a plan
    // without instance lanes must come back itself.
    const before = plan({ target: wetOfInstance }, { points: at(0) });
    const after = resolveEffectInstanceAutomationLanes(before);
    expect(after.automationLanes?.map(({ target }) => target)).toEqual([wet, before.automationLanes?.[1].target]);
    expect(after.tracks).toBe(before.tracks);
    expect(resolveEffectInstanceAutomationLanes(playbackPlanAutomationMixLanes)).toBe(playbackPlanAutomationMixLanes);
  });

  it("may then meet another lane", () => {
    const resolved = resolveEffectInstanceAutomationLanes(
      validatePlaybackPlan(plan({ target: wet }, { target: wetOfInstance })),
    );
    // Both lanes now move wet in slot 4, so the second one, lane-1, is the duplicate.
    expect(() => validatePlaybackPlan(resolved)).toThrow("Duplicate automation target for lane lane-1");
  });

  // Resolution has its own messages, since it can't count on validation having run. "eq" is a
  // known kind that no slot holds, while "fuzz" is no kind at all.
  it.each([
    ["Unknown trackId gone for effectInstance automation", { trackId: "gone" }],
    ["Unknown effectInstanceId fuzz", { effectInstanceId: "fuzz" }],
    ["effectInstance eq is not installed on track synth", { effectInstanceId: "eq" }],
  ])("fail with: %s", (message, fields) => {
    expect(() => resolveEffectInstanceAutomationLanes(plan({ target: { ...wetOfInstance, ...fields } }))).toThrow(
      message,
    );
  });
});
