/*
 * Applies effect operations to a snapshot with a single audio track and checks what becomes of its
 * effects and automation lanes. The small builders make operations for that one track, `run` hands
 * them to `applyProjectOperations` as one batch, and `effectsAfter` keeps only the track's effects
 * from the result. Refusals in the table are compared by code and message, so a changed text fails
 * here too.
 */
import { DEFAULT_TRACK_EFFECTS, REVERB_PRESETS, TRACK_EFFECT_KINDS, type TrackEffects } from "@corvane/sound-catalog";
import { describe, expect, it, test } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import type { OperationOf, ProjectOperation } from "./operationForms.ts";
import type { AutomationLaneRecord } from "./records.ts";
import { testLane } from "./testing/lane.ts";
import { testSnapshot, testTrack } from "./testing/project.ts";

const trackId = testTrack(1).id;
/**
 * The filter is in slot 0 and the eq in slot 1, and the eq has no settings of its own. The cases
 * on lanes and indexes below count on this order.
 */
const filterAndEq: TrackEffects = { insertOrder: ["filter", "eq"], filter: { enabled: true, q: 2 } };

function run(effects: TrackEffects, operations: ProjectOperation[], automationLanes: AutomationLaneRecord[] = []) {
  const track = testTrack(1, { trackKind: "audio", effects });
  return applyProjectOperations(testSnapshot({ tracks: [track], automationLanes }), operations);
}
const effectsAfter = (effects: TrackEffects, ...operations: ProjectOperation[]) =>
  run(effects, operations).snapshot.tracks[0]?.effects;

const add = (fields: Omit<OperationOf<"effect.add">, "type" | "trackId">) =>
  ({ type: "effect.add", trackId, ...fields }) as const;
const on = (effectInstanceId: string) => ({ trackId, effectInstanceId });
const remove = (id: string): ProjectOperation => ({ type: "effect.remove", ...on(id) });
const reorder = (...effectInstanceIds: string[]): ProjectOperation => ({
  type: "effect.reorder",
  trackId,
  effectInstanceIds,
});
const setParams = (id: string, params: object): ProjectOperation => ({
  type: "effect.setParams",
  ...on(id),
  params: { ...params },
});

describe("an added effect", () => {
  it("comes last or where it is wanted, and leaves the others alone", () => {
    // The strict comparison also fails on a key that is there but undefined, so the eq must still
    // have no entry.
    expect(effectsAfter(filterAndEq, add({ kind: "reverb" }))).toStrictEqual({
      ...filterAndEq,
      insertOrder: ["filter", "eq", "reverb"],
      reverb: { ...DEFAULT_TRACK_EFFECTS.reverb, enabled: true },
    });
    expect(effectsAfter(filterAndEq, add({ kind: "reverb", index: 0 }))?.insertOrder).toEqual([
      "reverb",
      "filter",
      "eq",
    ]);
  });

  it("is on, with the given parameters over the preset's", () => {
    // Later sources win: the defaults, the preset, then the given 0.9. The given `enabled: false`
    // loses all the same, as an added effect is switched on last.
    const params = { wet: 0.9, enabled: false };
    expect(effectsAfter({}, add({ kind: "reverb", presetId: "Plate", params }))?.reverb).toStrictEqual({
      ...DEFAULT_TRACK_EFFECTS.reverb,
      ...REVERB_PRESETS.Plate,
      wet: 0.9,
      enabled: true,
    });
  });
});

test("only an added filter has its resonance cut to what is played", () => {
  const added = add({ kind: "filter", params: { q: 20 } });
  expect(effectsAfter({}, added)?.filter?.q).toBe(12);
  // Setting 20 later stores it as it is. The undefined `mix` must neither overwrite a value nor
  // leave a key behind.
  expect(effectsAfter({}, added, setParams("filter", { q: 20, mix: undefined }))?.filter).toStrictEqual({
    ...DEFAULT_TRACK_EFFECTS.filter,
    enabled: true,
    q: 20,
  });
});

test("a removed effect leaves no settings behind", () => {
  expect(effectsAfter(filterAndEq, remove("filter"))).toStrictEqual({
    insertOrder: ["eq"],
    filter: { enabled: false },
  });
});

test("a preset changes neither route nor bypass", () => {
  const reverb = { enabled: false, route: "send", size: 0.7 } as const;
  const hall: ProjectOperation = { type: "effect.applyPreset", ...on("reverb"), presetId: "Hall" };
  const effects: TrackEffects = { insertOrder: ["reverb"], reverb };
  expect(effectsAfter(effects, hall)?.reverb).toStrictEqual({ ...reverb, ...REVERB_PRESETS.Hall, enabled: false });
  const routed: ProjectOperation[] = [
    { type: "effect.setRoute", ...on("reverb"), route: "insert" },
    { type: "effect.setBypass", ...on("reverb"), bypassed: false },
  ];
  expect(effectsAfter(effects, ...routed)?.reverb).toEqual({ ...reverb, route: "insert", enabled: true });
});

test("an order that can't be read stands for all effects", () => {
  const unreadable = { insertOrder: ["filter", "flanger"] } as unknown as TrackEffects;
  const bypass: ProjectOperation = { type: "effect.setBypass", ...on("eq"), bypassed: true };
  // "flanger" is no known kind, and the whole order is given up for it, not just that entry. The
  // eq then counts as installed, and the change writes the full order down.
  expect(effectsAfter(unreadable, bypass)).toEqual({ insertOrder: TRACK_EFFECT_KINDS, eq: { enabled: false } });
});

// Two effects are installed, so 2 is the last valid index and 3 is refused. "constructor" must not
// be found by way of an object's inherited properties. Of the two reorders, one has an id too few,
// while eq twice has the right count but lacks the filter. The compressor is refused for its kind
// although it isn't installed either, which fixes the order of those two checks.
test.each<[ProjectOperation, string, string]>([
  [add({ kind: "eq" }), "P0001", 'Effect kind "eq" already exists on track'],
  [add({ kind: "delay", index: 3 }), "22023", "Invalid effect insert index 3"],
  [
    add({ kind: "delay", effectInstanceId: "reverb" }),
    "22023",
    'effectInstanceId "reverb" must match kind "delay" under the flat unique-kind model',
  ],
  [add({ kind: "delay", presetId: "Hall" }), "22023", 'Unknown preset "Hall" for effect kind "delay"'],
  [add({ kind: "delay", params: { speed: 1 } }), "22023", "Unknown delay effect param key: speed"],
  [setParams("eq", { speed: 1, gain: 2 }), "22023", "Unknown eq effect param keys: speed, gain"],
  [setParams("constructor", { q: 1 }), "22023", 'Unknown effect instance id "constructor"'],
  [remove("delay"), "P0001", 'Effect "delay" is not installed on track'],
  [reorder("eq"), "22023", "effect.reorder must include exactly the installed effect instances"],
  [reorder("eq", "eq"), "22023", "effect.reorder must be a permutation of the current insertOrder"],
  [
    { type: "effect.setRoute", ...on("compressor"), route: "send" },
    "22023",
    "setRoute is only valid for chorus/delay/reverb (got compressor)",
  ],
  [{ type: "effect.setRoute", ...on("reverb"), route: "send" }, "P0001", 'Effect "reverb" is not installed on track'],
])("%j is refused", (operation, code, message) => {
  expect(() => run(filterAndEq, [operation])).toThrow(
    expect.objectContaining({ name: "ProjectOpError", code, message }),
  );
});

describe("the lanes of a track", () => {
  // Names its effect by position, the older way; `instanceLane` is the same lane once it names the
  // effect itself.
  const slotLane = (slot: number) => testLane("low", { kind: "effect", trackId, slot, param: "lowDb" });
  const instanceLane = testLane("low", {
    kind: "effectInstance",
    trackId,
    effectInstanceId: "eq",
    param: "lowDb",
    slot: 1,
  });

  it.each([
    ["reordered", reorder("eq", "filter")],
    ["added", add({ kind: "delay", index: 0 })],
  ])("follow their effect when effects are %s", (_, operation) => {
    const { snapshot, affectedAutomationLaneIds } = run(filterAndEq, [operation], [slotLane(1)]);
    // The lane keeps slot 1, though the eq has moved to 0 or, after a delay was put first, to 2.
    expect(snapshot.automationLanes).toEqual([instanceLane]);
    expect(affectedAutomationLaneIds).toEqual(["low"]);
  });

  it("have to go before their effect does", () => {
    // The lane gave only a slot, yet the message names the eq, for the lane is converted before
    // the check.
    expect(() => run(filterAndEq, [remove("eq")], [slotLane(1)])).toThrow(
      'Cannot update track effects: would orphan automation lane low targeting effectInstance "eq" param "lowDb"',
    );
    const deletion = { type: "automation.lane.delete", laneId: "low" } as const;
    // Order counts within a batch: with the deletion first, no lane is left to orphan.
    expect(run(filterAndEq, [deletion, remove("eq")], [slotLane(1)]).snapshot.automationLanes).toEqual([]);
  });

  it("keep the order of effects as it is when one of them names none", () => {
    const message =
      'Cannot change effect topology: orphaned or ambiguous legacy slot automation lane low targeting slot 5 param "lowDb"';
    // Slot 5 is beyond both effects, so the lane can't be converted and each change of the order
    // is refused.
    for (const operation of [add({ kind: "delay" }), remove("eq"), reorder("eq", "filter")]) {
      expect(() => run(filterAndEq, [operation], [slotLane(5)])).toThrow(message);
    }
    // Parameters leave positions alone, so the same lane is no obstacle; version 2 shows that the
    // change was stored.
    expect(run(filterAndEq, [setParams("eq", { lowDb: 1 })], [slotLane(5)]).snapshot.tracks[0]?.version).toBe(2);
  });
});
