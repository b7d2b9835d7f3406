/*
 * Drives creating, deleting, moving and updating tracks through `applyProjectOperations` and
 * checks both the resulting snapshot and the lists of affected and deleted ids. `create` works on
 * a project of three tracks, while `update` builds one of two, with the first track adjusted for
 * each case. Most fixtures are shared constants, which works because the expectations compare
 * results with them after earlier operations have run. Versions get special attention: a track
 * that merely shifts keeps its own, and one that is changed or moved goes up by one.
 */
import { describe, expect, it, test } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { OperationOf } from "./operationForms.ts";
import type { AutomationLaneRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const [first, second, third] = [testTrack(1), testTrack(2), testTrack(3)];
const three = testSnapshot({ tracks: [first, second, third] });
const newId = uuid("a", 9);

const pads = { 36: { asset: asset("a"), label: "Kick" } };
const samplerSample = { asset: asset("b"), label: "Bell", rootMidiNote: 60 };

/**
 * The digit only varies the content hash, so the pads and the sampler sample hold different assets
 * under one asset id.
 */
function asset(digit: string) {
  return { assetId: uuid("f", 1), contentHash: digit.repeat(64), byteLength: 10 };
}

/**
 * `track` is spread after `id`, so a case can put a taken id in place of `newId`.
 */
function create(track: OperationOf<"track.create">["track"], snapshot: EngineProjectSnapshot = three) {
  return applyProjectOperations(snapshot, [{ type: "track.create", track: { id: newId, ...track } }]);
}

/**
 * The second track stays in the project as a neighbour, to clash with by name or to change places
 * with.
 */
function update(
  track: Partial<TrackRecord>,
  updates: OperationOf<"track.update">["updates"],
  automationLanes: AutomationLaneRecord[] = [],
) {
  const snapshot = testSnapshot({ tracks: [{ ...first, ...track }, second], automationLanes });
  return applyProjectOperations(snapshot, [{ type: "track.update", trackId: first.id, updates }]);
}

/**
 * Reduces each track to id, index and version, in list order, so one comparison shows the move and
 * who got a new version.
 */
const orders = ({ tracks }: EngineProjectSnapshot) =>
  tracks.map(({ id, orderIndex, version }) => [id, orderIndex, version]);

describe("a new track", () => {
  it("holds its defaults and no clip", () => {
    // The name comes back trimmed, and a text of blanks alone doesn't bring a first clip.
    const { snapshot, affectedClipIds } = create({ name: "  Drums ", ravoscript: "  " });
    // Strict equality also shows that no `deviceKind`, `presetId` or `instrumentId` key is left
    // behind as undefined.
    expect(snapshot.tracks[3]).toStrictEqual({
      id: newId,
      projectId: three.projectId,
      name: "Drums",
      ravoscript: "",
      version: 1,
      orderIndex: 3,
      recordArmed: false,
      monitorEnabled: false,
      trackKind: "midi",
      colorIndex: 0,
      effects: { insertOrder: [] },
      instrumentSource: {},
    });
    expect([snapshot.clips, affectedClipIds]).toEqual([[], []]);
  });

  it("makes room for itself without a new version of the others", () => {
    const inFront = create({ name: "Drums", orderIndex: 0 });
    expect(orders(inFront.snapshot)).toEqual([newId, first.id, second.id, third.id].map((id, index) => [id, index, 1]));
    // The tracks that were pushed back come first and the new one last.
    expect(inFront.affectedTrackIds).toEqual([first.id, second.id, third.id, newId]);
    // An index past the end is brought back to the end, so 99 becomes 3 and no other track is
    // affected.
    const pastTheEnd = create({ name: "Drums", orderIndex: 99 });
    expect(pastTheEnd.snapshot.tracks[3]).toMatchObject({ id: newId, orderIndex: 3 });
    expect(pastTheEnd.affectedTrackIds).toEqual([newId]);
  });

  // Any one of these three fields is enough to bring a clip. Two bars of 4 beats give 8, and the
  // default of four bars gives 16.
  it.each([
    [{ initialClipLengthBars: 2 }, { lengthBeats: 8, ravoscript: "" }],
    [{ initialClipId: uuid("c", 7) }, { id: uuid("c", 7), lengthBeats: 16 }],
    [{ ravoscript: "@1:1 C4 90 → 1" }, { lengthBeats: 16, ravoscript: "@1:1 C4 90 → 1" }],
  ])("with %j starts with a clip", (fields, clip) => {
    const { snapshot, affectedClipIds } = create({ name: "Drums", ...fields });
    expect(snapshot.clips).toMatchObject([{ trackId: newId, name: "Drums Clip 1", startBeat: 0, version: 1, ...clip }]);
    // Two of the three cases give no clip id, so the generated one is read back from the snapshot.
    expect(affectedClipIds).toEqual([snapshot.clips[0]!.id]);
    // The same fields on an audio track bring no clip at all.
    expect(create({ name: "Drums", trackKind: "audio", ...fields }).snapshot.clips).toEqual([]);
  });

  // All three cases send pads and a sample together. Other settings such as `tone` stay whatever
  // the device.
  it("keeps only the samples that its device plays", () => {
    const instrumentSource = { tone: 0.2, drumPads: pads, samplerSample };
    const stored = (fields: Pick<TrackRecord, "deviceKind">) =>
      create({ name: "X", instrumentSource, ...fields }).snapshot.tracks[3];
    expect(stored({ deviceKind: "synth" })?.instrumentSource).toStrictEqual({ tone: 0.2 });
    expect(stored({ deviceKind: "drums" })?.instrumentSource).toStrictEqual({ tone: 0.2, drumPads: pads });
    // A track that plays a sample has its `instrumentId` set to null, not left out.
    expect(stored({ deviceKind: "sampler" })).toMatchObject({
      instrumentId: null,
      instrumentSource: { samplerSample },
    });
  });

  it("needs a name, an id and a clip id of its own", () => {
    // Puts one clip into the project so that the last expectation has an id to clash with.
    const fault = (track: OperationOf<"track.create">["track"]) => () =>
      create(track, { ...three, clips: [testClip(1)] });
    // Names are compared without regard to case, and the suggestion keeps the spelling that was
    // asked for.
    expect(fault({ name: "track 1" })).toThrow(
      expect.objectContaining({ code: "NAME_COLLISION", suggestion: "track 1 2" }),
    );
    expect(fault({ name: " " })).toThrow(expect.objectContaining({ code: "EMPTY_NAME" }));
    expect(fault({ name: "X", id: first.id })).toThrow(`Track already exists: ${first.id}`);
    expect(fault({ name: "X", initialClipId: testClip(1).id })).toThrow(`Clip already exists: ${testClip(1).id}`);
  });
});

test("a deleted track takes its clips and lanes with it", () => {
  const master = testLane("master", { kind: "master", param: "gain" });
  const volume = (id: string, trackId: string) => testLane(id, { kind: "track", trackId, param: "volume" });
  // The clip in the middle belongs to another track, so the test would notice if removal took a
  // run of neighbours.
  const clips = [testClip(1, { trackId: second.id }), testClip(2), testClip(3, { trackId: second.id })];
  const lanes = [volume("own", second.id), master, volume("other", third.id)];
  const before = { ...three, clips, automationLanes: lanes };

  const result = applyProjectOperations(before, [{ type: "track.delete", trackId: second.id }]);
  // The third track closes the gap, from index 2 to 1, and keeps version 1.
  expect(orders(result.snapshot)).toEqual([
    [first.id, 0, 1],
    [third.id, 1, 1],
  ]);
  // The master lane belongs to no track and survives, as does the lane of the third track.
  expect(result.snapshot).toMatchObject({ clips: [clips[1]], automationLanes: [master, lanes[2]] });
  // The first track isn't reported, because its index didn't change.
  expect(result).toMatchObject({
    deletedTrackIds: [second.id],
    deletedClipIds: [clips[0]!.id, clips[2]!.id],
    deletedAutomationLaneIds: ["own"],
    affectedTrackIds: [third.id],
  });
});

test("a moved track is the only one with a new version", () => {
  const move = (toIndex: number) =>
    applyProjectOperations(three, [{ type: "track.reorder", trackId: third.id, toIndex }]);
  expect(orders(move(0).snapshot)).toEqual([
    [third.id, 0, 2],
    [first.id, 1, 1],
    [second.id, 2, 1],
  ]);
  // The ids come in the new order of the tracks, and the moved one is listed once.
  expect(move(0).affectedTrackIds).toEqual([third.id, first.id, second.id]);
  // Moving a track to the place it already has still counts as a change and raises its version.
  expect(orders(move(2).snapshot)[2]).toEqual([third.id, 2, 2]);
  // An update with `orderIndex` moves the track too, and the version goes up once, not once for
  // the move and again for the update.
  expect(orders(update({}, { orderIndex: 1 }).snapshot)).toEqual([
    [second.id, 0, 1],
    [first.id, 1, 2],
  ]);
});

// `as const` keeps each `type` literal, so the table fits the union of operations.
test.each([
  { type: "track.delete", trackId: first.id },
  { type: "track.reorder", trackId: first.id, toIndex: 1 },
  { type: "track.duplicate", sourceTrackId: first.id, newTrackId: newId, clipIds: {} },
] as const)("$type refuses another version, and a track that isn't there", (operation) => {
  // The test tracks are at version 1, so an expected 3 must be refused before anything is applied.
  const stale = { ...operation, expectedVersion: entityVersion(3) };
  expect(() => applyProjectOperations(three, [stale])).toThrow("track version conflict: expected 3, found 1.");
  expect(() => applyProjectOperations(testSnapshot({ tracks: [] }), [operation])).toThrow("Track not found");
});

describe("an update of a track", () => {
  it("replaces what it names and raises the version", () => {
    const effects = { insertOrder: ["eq"], eq: { enabled: true } } as const;
    const changes = { muted: true, pan: -1, effects, instrumentSource: { tone: 1 }, automationMode: "write" } as const;
    const track = { volume: 0.5, instrumentSource: { attack: 0.1 } };
    // `instrumentSource` is replaced as a whole: `attack` is gone and only `tone` remains. The
    // volume wasn't named, so it stays at 0.5.
    expect(update(track, changes).snapshot.tracks[0]).toStrictEqual({ ...first, ...track, ...changes, version: 2 });
    // An update that names nothing still raises the version.
    expect(update({}, {}).snapshot.tracks[0]).toStrictEqual({ ...first, version: 2 });
    // A field given as undefined means the same as one left out; it doesn't erase the stored
    // value.
    expect(update(track, { volume: undefined, name: undefined }).snapshot.tracks[0]).toMatchObject(track);
    // `version` among the updates is the version the caller expects to find, not a value to store.
    expect(() => update({}, { version: entityVersion(2) })).toThrow("track version conflict: expected 2, found 1.");
  });

  it("can change the case of a name, but not take another's", () => {
    // The track's own name doesn't count as taken, otherwise a change of case would collide with
    // itself.
    expect(update({}, { name: "TRACK 1" }).snapshot.tracks[0]?.name).toBe("TRACK 1");
    expect(() => update({}, { name: "TRACK 2" })).toThrow(expect.objectContaining({ code: "NAME_COLLISION" }));
  });

  it("can't change the kind", () => {
    // Naming the kind the track already has is accepted and changes nothing but the version.
    expect(update({}, { trackKind: "midi" }).snapshot.tracks[0]).toStrictEqual({ ...first, version: 2 });
    expect(() => update({ trackKind: "audio" }, { trackKind: "midi" })).toThrow("Cannot change track kind");
  });

  // A null preset removes the field, while a null instrument is stored as null. A preset alone
  // also fills in the instrument. Naming an instrument ends a sampler sample, and naming another
  // kit drops the pads of the old one. A mere change of colour keeps the sample.
  it.each<[Partial<TrackRecord>, OperationOf<"track.update">["updates"], Partial<TrackRecord>]>([
    [{}, { presetId: "P" }, { presetId: "P", instrumentId: "P" }],
    [{ presetId: "P", instrumentId: "I" }, { presetId: null }, { instrumentId: "I" }],
    [{ presetId: "P", instrumentId: "I" }, { instrumentId: null }, { presetId: "P", instrumentId: null }],
    [
      { instrumentSource: { samplerSample } },
      { colorIndex: 3 },
      { colorIndex: 3, instrumentId: null, instrumentSource: { samplerSample } },
    ],
    [
      { instrumentSource: { samplerSample } },
      { instrumentId: "Piano" },
      { instrumentId: "Piano", instrumentSource: {} },
    ],
    [
      { instrumentId: "RockKit", instrumentSource: { drumPads: pads } },
      { instrumentId: "JazzKit" },
      { instrumentId: "JazzKit", instrumentSource: {} },
    ],
  ])("of %j with %j settles the instrument", (track, updates, expected) => {
    expect(update(track, updates).snapshot.tracks[0]).toStrictEqual({ ...first, ...expected, version: 2 });
  });

  const trackId = first.id;
  const wet = testLane("wet", { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "wet" });
  // With the order `eq`, `delay`, slot 1 is the delay, so this lane and `wet` mean the same
  // parameter in two ways.
  const slot = testLane("slot", { kind: "effect", trackId, slot: 1, param: "wet" });
  const cutoff = testLane("cutoff", { kind: "instrument", trackId, param: "filter.cutoffHz" });
  const wheel = testLane("wheel", { kind: "midi", trackId, controller: 1 });
  const twoEffects = { deviceKind: "synth", effects: { insertOrder: ["eq", "delay"] } } as const;

  // The slot lane fails with a message about `effectInstance "delay"`, which shows that it was
  // rewritten before the new effects were checked.
  it.each<[AutomationLaneRecord, OperationOf<"track.update">["updates"], string]>([
    [
      wet,
      { effects: { insertOrder: ["eq"] } },
      'effects: would orphan automation lane wet targeting effectInstance "delay" param "wet"',
    ],
    [slot, { effects: {} }, 'effects: would orphan automation lane slot targeting effectInstance "delay" param "wet"'],
    [
      cutoff,
      { deviceKind: "sampler" },
      'deviceKind: would orphan automation lane cutoff targeting instrument param "filter.cutoffHz"',
    ],
    [wheel, { deviceKind: "drums" }, "deviceKind: would orphan automation lane wheel targeting MIDI CC 1"],
  ])("leaves no lane behind: %j", (lane, updates, message) => {
    expect(() => update(twoEffects, updates, [lane])).toThrow(
      expect.objectContaining({ code: "P0001", message: `Cannot update track ${message}` }),
    );
  });

  it("lets a lane follow its effect to another place", () => {
    const reordered = update(twoEffects, { effects: { insertOrder: ["delay", "eq"] } }, [slot, wheel]);
    // The target now names the delay, which has moved to place 0. The old `slot: 1` is still in
    // the record beside the instance id.
    expect(reordered.snapshot.automationLanes).toEqual([{ ...slot, target: { ...wet.target, slot: 1 } }, wheel]);
    expect(reordered.affectedAutomationLaneIds).toEqual(["slot"]);
    // A sampler also takes controller 1, so the same device change that strands the cutoff lane is
    // fine for this one.
    expect(update(twoEffects, { deviceKind: "sampler" }, [wheel]).snapshot.tracks[0]?.deviceKind).toBe("sampler");
  });
});
