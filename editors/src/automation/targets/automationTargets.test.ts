/*
 * Checks how targets get their keys, what a track offers for automation, which value stands where
 * no lane plays, and which lane a control follows. Tracks and lanes come from the shared test
 * builders, and the view at the end is a plain object with just the maps that the listing reads.
 * The lane lookups go through the shared recorder, but no test here starts a recording, so a
 * lane's own points and its switch decide the outcome.
 */
import type { AppView } from "@corvane/page/appState";
import type { TrackRecord } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import type { AutomationTarget, TrackEffects } from "@corvane/sound-catalog";
import { describe, expect, test } from "vitest";
import {
  automationTargetKey,
  effectInstanceAutomationTarget,
  instrumentAutomationTarget,
} from "./automationTargetKey.ts";
import { automationTargetStaticValue } from "./automationTargetStaticValue.ts";
import {
  automationLaneFaderPosition,
  automationLaneValueOr,
  findEffectAutomationLane,
  findInstrumentAutomationLane,
  findLaneForTargetOption,
} from "./findLanes.ts";
import { listAutomationLanes, summarizeAutomationLane } from "./laneListings.ts";
import { listAutomationTargets } from "./listAutomationTargets.ts";

const trackId = "t1";
const track = (effects?: TrackEffects) => testTrack(1, { id: trackId, effects });
const volume: AutomationTarget = { kind: "track", trackId, param: "volume" };

test.each<[AutomationTarget, string]>([
  [{ kind: "master", param: "gain" }, "master:gain"],
  [volume, "track:t1:volume"],
  [{ kind: "effectInstance", trackId, effectInstanceId: "eq", param: "lowDb", slot: 4 }, "effectInstance:t1:eq:lowDb"],
  [{ kind: "instrument", trackId, param: "tone" }, "instrument:t1:unknown:tone"],
  [{ kind: "midi", trackId, controller: 7 }, "midi:t1:cc7"],
])("%j has the key %s", (target, key) => {
  // No context is given, so the instrument's key says "unknown". The slot of 4 leaves no trace in
  // the key of an effect instance, which therefore survives a change of order.
  expect(automationTargetKey(target)).toBe(key);
});

test("a control has a target only where it can be automated", () => {
  expect(effectInstanceAutomationTarget(trackId, ["eq", "filter"], "filter", "q")).toMatchObject({ slot: 1 });
  expect(effectInstanceAutomationTarget(trackId, ["eq"], "filter", "q")).toBeNull();
  // The EQ is in the chain here. It is the parameter that has no spec.
  expect(effectInstanceAutomationTarget(trackId, ["eq"], "eq", "enabled")).toBeNull();
  expect(instrumentAutomationTarget(trackId, "drums", "tone")).toBeNull();
});

test("a track offers its mixer, its effects in their order, and its instrument", () => {
  const effects: TrackEffects = {
    insertOrder: ["limiter", "delay", "eq"],
    delay: { route: "send", timeMode: "tape", feedback: 0.4 },
    eq: { midDb: 3 },
  };
  // The limiter comes first in the order and yet offers nothing, so the delay follows the mixer
  // directly.
  const offered = listAutomationTargets(track(effects), "synth");
  expect(offered.map(({ group, label }) => `${group}: ${label}`)).toEqual([
    ...["Mixer: Track Volume", "Mixer: Track Pan", "Delay: Delay Feedback", "Delay: Delay Time Mode"],
    ...["EQ: EQ Low", "EQ: EQ Mid", "EQ: EQ High"],
    ...["Instrument: Osc A Level", "Instrument: Filter Cutoff", "Instrument: LFO1 Rate"],
  ]);
  // In the order of the labels above: volume at 0 dB, pan 0, feedback 0.4, then "tape" as 1, since
  // a choice is held as a number. Of the EQ only the mid band was set, to 3.
  expect(offered.map(({ staticValue }) => staticValue).slice(0, 7)).toEqual([0, 0, 0.4, 1, 0, 3, 0]);
  expect(offered.at(-1)?.key).toBe("instrument:t1:synth:lfo1.rateHz");
  // Without effects, and with drums that offer no instrument parameters, two entries are left.
  expect(listAutomationTargets(track(), "drums")).toHaveLength(2);
});

test("all that an effect can have a lane for stands where the track has it", () => {
  const effects: TrackEffects = {
    insertOrder: ["reverb", "limiter"],
    reverb: { decaySeconds: 4 },
    limiter: { ceilingDb: -2 },
  };
  // The target carries no slot: the effect's kind is read from the instance id alone.
  const valueAt = (effectInstanceId: string, param: string) =>
    automationTargetStaticValue({ kind: "effectInstance", trackId, effectInstanceId, param }, track(effects));
  // The limiter is missing from the offered targets, but a lane for it still needs a value to
  // start from.
  expect([valueAt("reverb", "decaySeconds"), valueAt("limiter", "ceilingDb")]).toEqual([4, -2]);
});

test("all that an instrument can have a lane for stands where the track has it", () => {
  const valueAt = (param: string, instrument: Partial<TrackRecord>) =>
    automationTargetStaticValue({ kind: "instrument", trackId, param }, { ...track(), ...instrument });
  // A source that plays a sample has no waveform position, which makes the path below end in
  // nothing.
  const oscA = { source: { mode: "sample" } } as const;
  const synth = { deviceKind: "synth", instrumentSource: { synthPatch: { oscA, filter: { q: 3 } } } } as const;
  const heard = ["masterLevel", "filter.q", "amp.envelope.releaseMs", "oscA.source.waveformPosition"];
  // Only the 3 is written in this track's patch, found by walking "filter" and then "q". The 0.2
  // and 150 have to be filled in, and the last one falls back to the default of its spec, 0.
  expect(heard.map((param) => valueAt(param, synth))).toEqual([0.2, 3, 150, 0]);
  // An older track doesn't say what it plays: its preset does.
  expect(valueAt("filter.q", { ...synth, deviceKind: undefined, presetId: "Saw Wave" })).toBe(3);
  // A sampler's value is read from the instrument source itself, with no synth patch resolved.
  expect(valueAt("dynamics", { deviceKind: "sampler", instrumentSource: { dynamics: 0.9 } })).toBe(0.9);
});

test("without a value of its own, a parameter stands where it has no effect on the sound", () => {
  const values = [volume, { kind: "midi", trackId, controller: 10 }, { kind: "master", param: "gain" }] as const;
  // Controller 10 rests at 127, as controller 7 does. Any other controller would give 0.
  expect(values.map((target) => automationTargetStaticValue(target, track()))).toEqual([0, 127, 0]);
  const mix: AutomationTarget = { kind: "effect", trackId, slot: 0, param: "sendLevel" };
  // The effects in the third argument replace the track's own. Slot 0 is the reverb in their
  // order, and its send level is read from the field "wet", hence 0.3.
  expect(automationTargetStaticValue(mix, track(), { insertOrder: ["reverb"], reverb: { wet: 0.3 } })).toBe(0.3);
});

describe("the lane behind a control", () => {
  // Slot 1 means the filter only as long as the order is EQ, filter. The number after the target
  // becomes a point, so this lane isn't empty.
  const bySlot = testLane("old", { kind: "effect", trackId, slot: 1, param: "q" }, 1);
  const byEffect = testLane("new", { kind: "effectInstance", trackId, effectInstanceId: "filter", param: "q" }, 1);
  const [option] = listAutomationTargets(track({ insertOrder: ["eq", "filter"] })).filter(
    ({ label }) => label === "Filter Q",
  );

  test.each([[bySlot], [byEffect]])("is found however it names its effect: $target.kind", (lane) => {
    const disabled = { ...lane, enabled: false };
    // The two lanes have different keys, so at most one can match the option's key. The other is
    // found by comparing slot or effect kind. Being switched off doesn't matter here.
    expect(findLaneForTargetOption([disabled], option!)).toBe(disabled);
    // A control does skip the disabled lane, although it comes first in the list.
    expect(findEffectAutomationLane([disabled, lane], trackId, ["eq", "filter"], "filter", "q")).toBe(lane);
    // An effect that isn't in the order has no slot, and the search ends before it looks at a
    // lane.
    expect(findEffectAutomationLane([lane], trackId, ["filter"], "eq", "q")).toBeUndefined();
  });

  test("stays the same when the effect is moved to the shared bus", () => {
    const lane = testLane("m", { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "wet" }, 1);
    // "wet" and "sendLevel" count as one field. Other names, such as the feedback below, have to
    // match exactly.
    expect(findEffectAutomationLane([lane], trackId, ["delay"], "delay", "sendLevel")).toBe(lane);
    expect(findEffectAutomationLane([lane], trackId, ["delay"], "delay", "feedback")).toBeUndefined();
    // Back from there, a second lane would move the same.
    const sent = { ...lane, target: { ...lane.target, param: "sendLevel" } as AutomationTarget };
    // The delay offers its mix here, and the lane still names the send level. Exactly one option
    // may claim that lane.
    const offered = listAutomationTargets(track({ insertOrder: ["delay"] }));
    expect(offered.filter((option) => findLaneForTargetOption([sent], option)).map(({ label }) => label)).toEqual([
      "Delay Mix",
    ]);
  });

  test("moves nothing while it is empty", () => {
    const lane = testLane("v", volume);
    expect(automationLaneValueOr(lane, 4, {}, -9)).toBe(-9);
    // The fallback is a fader position already and comes back as it is. Only a value from the lane
    // is converted from decibels.
    expect(automationLaneFaderPosition(lane, 4, 0.3)).toBe(0.3);
  });

  test("of an instrument has to be switched on", () => {
    const lane = testLane("i", { kind: "instrument", trackId, param: "tone" }, 1);
    expect(findInstrumentAutomationLane([lane], trackId, "tone")).toBe(lane);
    // This differs from the lookup for a target option, which also returns lanes that are switched
    // off.
    expect(findInstrumentAutomationLane([{ ...lane, enabled: false }], trackId, "tone")).toBeUndefined();
  });
});

test("a project's lanes are listed track by track, the master's last", () => {
  // The numbers after the target are the values of the points, one beat apart from beat 0: "b" has
  // two, "a" none.
  const lanes = [
    testLane("b", volume, 0, -6),
    testLane("a", { kind: "track", trackId, param: "pan" }),
    testLane("m", { kind: "master", param: "gain" }, 0),
  ];
  // The track's list names a lane that doesn't exist and names "b" twice. The listing has to skip
  // the first and show the second once.
  const view = {
    projectId: "p",
    entities: {
      tracks: new Map([[trackId, { ...track(), name: "Keys" }]]),
      clips: new Map(),
      automationLanes: new Map(lanes.map((lane) => [lane.id, lane])),
    },
    lists: {
      tracksByProject: new Map([["p", [trackId]]]),
      clipsByTrack: new Map(),
      automationLanesByTrack: new Map([[trackId, ["b", "gone", "a", "b"]]]),
      masterAutomationLaneIds: ["m"],
    },
  } satisfies Pick<AppView, "projectId" | "entities" | "lists">;
  const ids = (filter?: { trackId?: string; trackName?: string }) =>
    listAutomationLanes(view, filter).lanes.map(({ lane }) => lane.id);
  // Lane "a" comes before "b" although the index has them the other way round. Either filter
  // leaves out the master's lane, and an unknown track gives an empty list, not an error.
  expect([ids(), ids({ trackName: "Keys" }), ids({ trackId: "other" })]).toEqual([["a", "b", "m"], ["a", "b"], []]);
  expect(summarizeAutomationLane(view, lanes[0]!)).toEqual({
    laneId: "b",
    trackId,
    trackName: "Keys",
    targetId: "track.volume",
    targetLabel: "Volume",
    unit: "dB",
    enabled: true,
    pointCount: 2,
    startBeat: 0,
    endBeat: 1,
  });
});
