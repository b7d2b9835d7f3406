/*
 * Runs automation operations through the whole engine against a small project and checks the
 * resulting lanes, the ids reported as affected or deleted, and the refusals. The project has one
 * synth track with a filter and a reverb and one track that states only a preset. Two kinds of
 * failure are kept apart: the engine's own ProjectOpError with a code, and the errors of the
 * catalogue, which are of another type. Lanes and operations come from small builders, so that a
 * case shows just what differs.
 */
import { AUTOMATION_MAX_POINTS_PER_LANE, type AutomationPoint } from "@corvane/sound-catalog";
import { describe, expect, it, test } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import { ProjectOpError } from "./errors.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { AutomationLaneRecord } from "./records.ts";
import { testLane } from "./testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * The insert order makes the filter slot 0 and the reverb slot 1, which the slot cases below rely
 * on.
 */
const synth = testTrack(1, { deviceKind: "synth", effects: { insertOrder: ["filter", "reverb"] } });
/**
 * Names a preset but states no deviceKind. Instrument automation goes by the stated kind, so this
 * track is refused it.
 */
const bare = testTrack(2, { presetId: "Saw Wave" });
const missing = uuid("a", 9);

function run(automationLanes: AutomationLaneRecord[] | undefined, ...operations: ProjectOperation[]) {
  return applyProjectOperations(testSnapshot({ tracks: [synth, bare], automationLanes }), operations);
}
const create = (lane: AutomationLaneRecord): ProjectOperation => ({ type: "automation.lane.create", lane });

const trackId = synth.id;
const master = testLane("master", { kind: "master", param: "gain" }, -3);
/**
 * The values stand at beats 0, 1 and 2, as the point cases below spell out.
 */
const volume = testLane("volume", { kind: "track", trackId, param: "volume" }, -6, 0, -3);
/**
 * The extra fields come last, so a case can replace the effect instance or add a slot to the
 * target.
 */
const onReverb = (param: string, fields: { effectInstanceId?: string; slot?: number; trackId?: string } = {}) =>
  testLane("reverb", { kind: "effectInstance", trackId, effectInstanceId: "reverb", param, ...fields });
const slotLane = (slot: number) => testLane("slot", { kind: "effect", trackId, slot, param: "wet" }, 0.5);

describe("a new lane", () => {
  it("comes last and is listed with its track, which keeps its version", () => {
    // The stray field must not reach the snapshot: creation stores what the parser returns, not
    // what was passed in. The project starts without a list of lanes, so the first creation also
    // has to make one.
    const result = run(undefined, create(master), create({ ...volume, stray: 1 } as AutomationLaneRecord));
    expect(result.snapshot.automationLanes).toStrictEqual([master, volume]);
    // The very same object: a new lane doesn't rewrite its track, although the track is listed as
    // affected.
    expect(result.snapshot.tracks[0]).toBe(synth);
    // The master lane belongs to no track, so two lanes list only one track.
    expect(result).toMatchObject({ affectedAutomationLaneIds: ["master", "volume"], affectedTrackIds: [trackId] });
  });

  it("keeps to its effect, wherever that stood", () => {
    // The slot given is 0 while the reverb stands at 1. The instance id decides, and the slot is
    // dropped from the stored target.
    expect(run([], create(onReverb("wet", { slot: 0 }))).snapshot.automationLanes).toEqual([onReverb("wet")]);
  });

  // The lane that names slot 1 is stored with its slot: creation passes no tracks to
  // withLastingTarget, so nothing turns the slot into an instance.
  it.each([
    onReverb("wet"),
    slotLane(1),
    testLane("cutoff", { kind: "instrument", trackId, param: "filter.cutoffHz" }, 800),
    testLane("wheel", { kind: "midi", trackId, controller: 1 }, 127),
  ])("may move what its track has: $target", (lane) => {
    expect(run([], create(lane)).snapshot.automationLanes).toEqual([lane]);
  });

  const notWritable = 'Automation target "effect.reverb.sendLevel" is not automation-writable';
  const noInstrument = "Instrument automation requires a synth or sampler track";
  // The midi lane on a missing track gets the instrument message and not "Track not found",
  // because the check for a synth or sampler runs first.
  it.each<[AutomationLaneRecord, string]>([
    [testLane("x", { kind: "instrument", trackId: bare.id, param: "filter.cutoffHz" }), noInstrument],
    [testLane("x", { kind: "midi", trackId: missing, controller: 1 }), noInstrument],
    [
      testLane("x", { kind: "track", trackId: missing, param: "pan" }),
      `Track not found for automation lane: ${missing}`,
    ],
    [onReverb("wet", { effectInstanceId: "delay" }), 'EffectInstance "delay" is not installed on track'],
    [onReverb("sendLevel"), notWritable],
    [{ ...slotLane(1), target: { kind: "effect", trackId, slot: 1, param: "sendLevel" } }, notWritable],
  ])("may not move anything else: %j", (lane, message) => {
    expect(() => run([], create(lane))).toThrow(
      expect.objectContaining({ name: "ProjectOpError", code: "P0001", message }),
    );
  });

  it("is the only one with its id and its target", () => {
    const fault = (existing: AutomationLaneRecord, lane: AutomationLaneRecord) => () => run([existing], create(lane));
    const refusal = (message: string) => expect.objectContaining({ code: "22023", message });
    // This lane has the id of one lane and the target of none, so only the id can be the reason.
    // The next case is the reverse.
    expect(fault(volume, { ...master, id: "volume" })).toThrow(refusal("Automation lane already exists: volume"));
    expect(fault(master, { ...master, id: "other" })).toThrow(refusal("Duplicate automation target for track"));
    // Slot 1 holds the reverb, so both lanes move the same parameter and yield the same key.
    expect(fault(slotLane(1), onReverb("wet"))).toThrow(refusal("Duplicate automation target for track"));
  });
});

/** Whoever applies an undo tells these from the engine's refusals by their type. */
test.each<[ProjectOperation, string]>([
  [
    create(testLane("x", { kind: "midi", trackId, controller: 2 })),
    "automation target is outside the ParamSpec allowlist",
  ],
  [create(slotLane(5)), "automation target is outside the ParamSpec allowlist"],
  [
    create({ ...master, points: [{ timeBeats: 0, value: 7 }] }),
    "automation lane point values are out of ParamSpec bounds",
  ],
  [
    { type: "automation.point.add", laneId: "volume", point: { timeBeats: 0, value: 7 } },
    "automation lane point values are out of ParamSpec bounds",
  ],
])("what the catalogue refuses fails with its error: %j", (operation, message) => {
  const failure = catchError(() => run([volume], operation));
  expect(failure).toMatchObject({ message });
  // Matching the message alone wouldn't show which side refused, and callers depend on the type.
  expect(failure).not.toBeInstanceOf(ProjectOpError);
});

function catchError(action: () => unknown): unknown {
  try {
    return action();
  } catch (error) {
    // Hands the error back as a value so that several things can be asserted of it. If nothing is
    // thrown, the action's result comes back and the check of the message fails.
    return error;
  }
}

describe("the points of a lane", () => {
  const laneId = volume.id;
  // Looks at the first lane only, and reduces points to pairs so that their order is easy to
  // compare.
  const pointsAfter = (...operations: ProjectOperation[]) =>
    run([volume], ...operations).snapshot.automationLanes?.[0]?.points.map(({ timeBeats, value }) => [
      timeBeats,
      value,
    ]);
  const add = (timeBeats: number, value: number) =>
    ({ type: "automation.point.add", laneId, point: { timeBeats, value } }) as const;
  const move = (timeBeats: number, patch: Partial<AutomationPoint>) =>
    ({ type: "automation.point.move", laneId, timeBeats, patch }) as const;
  const remove = (timeBeats: number) => ({ type: "automation.point.delete", laneId, timeBeats }) as const;

  it("are kept in time, those at one beat in the order in which they came", () => {
    const jump = [
      [0, -6],
      [1, 0],
      [1, -9],
      [2, -3],
    ];
    // The new point goes behind the one already at beat 1, giving a jump from 0 to -9.
    expect(pointsAfter(add(1, -9))).toEqual(jump);
    // Only the first point at beat 1, with value 0, moves to 5; -9 stays.
    expect(pointsAfter(add(1, -9), move(1, { timeBeats: 5 }))).toEqual([
      [0, -6],
      [1, -9],
      [2, -3],
      [5, 0],
    ]);
    expect(pointsAfter(add(1, -9), remove(1))).toEqual([
      [0, -6],
      [2, -3],
    ]);
    const points = jump.map(([timeBeats, value]) => ({ timeBeats: timeBeats!, value: value! }));
    // Reversed input puts -9 before 0 at beat 1, and sorting by time leaves that pair as given.
    expect(pointsAfter({ type: "automation.points.replace", laneId, points: points.toReversed() })).toEqual([
      [0, -6],
      [1, -9],
      [1, 0],
      [2, -3],
    ]);
  });

  it("keep what a move doesn't name", () => {
    const steps = { ...volume, points: [{ timeBeats: 0, value: 0, curveToNext: "step" }] } as const;
    // An undefined timeBeats in the patch counts as not named, so the point stays at beat 0 and
    // keeps its curve.
    const moved = run([steps], move(0, { value: -1, timeBeats: undefined })).snapshot.automationLanes?.[0]?.points;
    expect(moved).toEqual([{ timeBeats: 0, value: -1, curveToNext: "step" }]);
  });

  it("are at most 512", () => {
    const points = Array.from({ length: AUTOMATION_MAX_POINTS_PER_LANE }, (_, timeBeats) => ({ timeBeats, value: 0 }));
    const replace = { type: "automation.points.replace", laneId, points } as const;
    expect(pointsAfter(replace)).toHaveLength(512);
    const refusal = expect.objectContaining({ code: "22023", message: "Automation lane exceeds max points" });
    // Exactly 512 points pass, and the 513th is refused even at a beat that is already taken.
    expect(() => pointsAfter(replace, add(0, 0))).toThrow(refusal);
    expect(() => pointsAfter({ ...replace, points: [...points, ...points] })).toThrow(refusal);
  });

  // Beat 0.5 lies between two points; neither the nearest nor an interpolated one stands in for
  // it.
  it.each([move(0.5, { value: 0 }), remove(0.5)])("are found by their exact beat: $type", (operation) => {
    expect(() => pointsAfter(operation)).toThrow("Automation point not found at beat 0.5");
  });
});

test("a lane is switched off and deleted, the track's mode set", () => {
  const off = run([master, volume], { type: "automation.lane.setEnabled", laneId: "master", enabled: false });
  expect(off.snapshot.automationLanes).toEqual([{ ...master, enabled: false }, volume]);
  // The master lane has no track to list.
  expect(off.affectedTrackIds).toEqual([]);
  const deletion = { type: "automation.lane.delete", laneId: "volume" } as const;
  // A deleted lane is reported both as deleted and as affected.
  expect(run([master, volume], deletion)).toMatchObject({
    snapshot: { automationLanes: [master], tracks: [synth, bare] },
    affectedTrackIds: [trackId],
    affectedAutomationLaneIds: ["volume"],
    deletedAutomationLaneIds: ["volume"],
  });
  expect(() => run([master], deletion)).toThrow("Automation lane not found: volume");
  const mode = run([], { type: "automation.mode.set", trackId, mode: "touch" }).snapshot.tracks[0];
  // Unlike a change to a lane, setting the mode changes the track itself and so raises its
  // version.
  expect(mode).toEqual({ ...synth, automationMode: "touch", version: 2 });
});
