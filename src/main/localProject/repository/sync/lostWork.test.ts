/*
 * Plays out edits made apart on simulated devices, and checks who is told that their work was
 * replaced. Each test lets devices edit without exchanging, moves a faked clock, and then syncs
 * them one by one. The order of the calls to exchange decides whose edit reaches the service first
 * and whose counts as the later one. What a device reports is read from the lostWork of its news,
 * where the maker of the replaced work should find it and the others nothing.
 */
import { findClip, type ProjectOperation } from "@corvane/project-ops";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot, testTrack, TRACK_ID as trackId } from "../../testing/projects.ts";
import { connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

// One device is without a connection while another one works on the same.

const laneId = testId(50);
const reverb = { trackId, effectInstanceId: "reverb" };
/**
 * Puts one note on each beat from the first, so a pitch's place in the list is its beat: against
 * the seed's C4, D4, E4, write("C4", "G4", "E4") changes the second note alone. Without pitches
 * the text is empty, which deletes all notes.
 */
const write = (...pitches: string[]) => {
  const ravoscript = pitches.map((pitch, index) => `N: ${pitch} @1:${index + 1} → 1`).join("\n");
  return { type: "clip.content.replace", clipId: testId(3), ravoscript } as const;
};
/**
 * The index is the beat: pointsOf(0, 0.1, 0.2).slice(1) therefore leaves points at beats 1 and 2,
 * and none at 0.
 */
const pointsOf = (...values: number[]) => values.map((value, timeBeats) => ({ timeBeats, value }));
const draw = (...values: number[]): ProjectOperation => {
  return { type: "automation.points.replace", laneId, points: pointsOf(...values) };
};
/**
 * Both devices can make a lane for the same volume under different ids, which is why tellLostWork
 * has to look for the other one by its target.
 */
const newLane = (number: number, ...values: number[]): ProjectOperation => {
  const target = { kind: "track", trackId, param: "volume" } as const;
  const lane = { id: testId(number), trackId, target, enabled: true, points: pointsOf(...values) };
  return { type: "automation.lane.create", lane };
};
/**
 * This lane belongs to a parameter of the instrument, so it can go when another instrument is
 * chosen, though nobody has drawn over it.
 */
const automateFilter = (...values: number[]): ProjectOperation => {
  const target = { kind: "instrument", trackId, param: "filter.cutoffHz" } as const;
  return { type: "automation.lane.create", lane: { id: testId(53), trackId, target, points: pointsOf(...values) } };
};
const violin = { presetId: "Violin", instrumentId: "Violin", deviceKind: "sampler" } as const;
const chooseViolin: ProjectOperation = { type: "device.assign", trackId, ...violin };
/**
 * The id is the same on both devices, so their delays meet as one effect and differ in nothing but
 * the settings.
 */
const addDelay = (timeSeconds = 0.25, feedback = 0.25): ProjectOperation => {
  const params = { timeSeconds, feedback };
  return { type: "effect.add", trackId, kind: "delay", effectInstanceId: "delay", index: 1, params };
};
const set = (updates: object): ProjectOperation => ({ type: "project.update", updates });
const turn: ProjectOperation = { type: "effect.setParams", ...reverb, params: { wet: 0.7 } };
/**
 * Two settings, because tellLostWork takes a single replaced one for a knob that both have turned.
 * Against wet 0.1 and size 0.5 both are lost and it tells; against wet 0.1 and width 0.5 only wet
 * is, and it stays silent.
 */
const setUp: ProjectOperation = { type: "effect.setParams", ...reverb, params: { wet: 0.7, size: 1.2 } };
const remove: ProjectOperation = { type: "effect.remove", ...reverb };

/**
 * Has no part in the work under test: both devices move it to bring about a conflict.
 */
const disputed = testClip({ id: testId(77), name: "Bridge", startBeat: 100 });

/**
 * All devices start from the same seed. Its reverb has wet at 0.3, so that 0.7 is a change, and
 * its lane holds one point of 0 at beat 0, so that draw(0, 0.1, 0.2) adds two points to a known
 * one.
 */
function openDevices(count = 2) {
  const effects = { insertOrder: ["reverb"], reverb: { enabled: true, wet: 0.3 } } as const;
  const track = testTrack({ deviceKind: "synth", effects });
  const clip = testClip({ name: "Verse", ravoscript: "N: C4 @1:1 → 1\nN: D4 @1:2 → 1\nN: E4 @1:3 → 1" });
  const target = { kind: "track", trackId, param: "pan" } as const;
  const lane = { id: laneId, trackId, target, enabled: true, points: [{ timeBeats: 0, value: 0 }] };
  const seed = testSnapshot({ tracks: [track], clips: [clip, disputed], automationLanes: [lane] });
  const stores = Array.from({ length: count }, openTestStore);
  return connectDevices(stores, seed).devices as [SyncedDevice, SyncedDevice, ...SyncedDevice[]];
}

/**
 * Brings each device into step before the next has its turn. One named early doesn't see what
 * later ones send, unless it is named again.
 */
function exchange(...devices: readonly SyncedDevice[]) {
  for (const device of devices) {
    do {
      device.catchUp();
      device.send();
      device.receive();
    } while (!device.isInStep);
  }
}

// Only Date is faked: the clock stands still until a test sets it, so edits in a row are made at
// the same moment.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

const toldOf = ({ news }: SyncedDevice) => news.flatMap(({ lostWork = [] }) => lostWork);

// Each row has the edit made here, those made there, and the kind and name that here is told;
// without the last, nobody is to be told. Drawing 0, 0.8, 0.9 over 0, 0.1, 0.2 loses the two
// points that the seed didn't have, so that row expects word.
it.each<[string, ProjectOperation, ProjectOperation[], string?]>([
  ["a note that others replace with all of them", write("C4", "G4", "E4"), [write("A5", "F3", "B4")], "notes Verse"],
  [
    "a note that others delete after an edit that changes nothing of it",
    write("C4", "G4", "E4"),
    [write("C4", "D4", "E4", "A4"), write()],
    "notes Verse",
  ],
  ["no note where others have changed another one", write("C4", "G4", "E4"), [write("C4", "D4", "B4")]],
  ["no notes that others have transposed beside that", write("C4", "G4", "E4"), [write("C5", "D5", "E5")]],
  [
    "no notes in a clip that was trimmed, and that others make longer with theirs",
    { type: "clip.resize", clipId: testId(3), lengthBeats: 6 },
    [{ ...write("C4", "D4", "E4", "G4"), lengthBeats: 12 }],
  ],
  ["an effect that others remove", turn, [remove], "effect Track"],
  ["no knob that others have turned as well", turn, [{ ...turn, params: { wet: 0.1 } }]],
  [
    "an effect for which others choose a preset",
    setUp,
    [{ ...setUp, params: { wet: 0.1, size: 0.5 } }],
    "effect Track",
  ],
  ["no knob beside a preset that leaves it", setUp, [{ ...setUp, params: { wet: 0.1, width: 0.5 } }]],
  ["points that others have drawn over", draw(0, 0.1, 0.2), [draw(0, 0.8), draw(0, 0.8, 0.9)], "automation Track"],
  ["no points beside which others have drawn", draw(0, 0.1, 0.2), [draw(0.5)]],
  [
    "points that were recorded over one that others have moved",
    { type: "automation.points.replace", laneId, points: pointsOf(0, 0.1, 0.2).slice(1) },
    [draw(0.5)],
    "automation Track",
  ],
  [
    "points that were recorded over one that others have moved to another beat",
    { type: "automation.points.replace", laneId, points: pointsOf(0, 0.1, 0.2).slice(1) },
    [{ type: "automation.points.replace", laneId, points: [{ timeBeats: 1.5, value: 0.5 }] }],
    "automation Track",
  ],
  [
    "new automation where others have drawn theirs as well",
    newLane(51, -3, -10, -5),
    [newLane(52, 0), { type: "automation.points.replace", laneId: testId(52), points: pointsOf(0, -20, -30) }],
    "automation Track",
  ],
  ["automation of an instrument that others replace", automateFilter(500, 900), [chooseViolin], "automation Track"],
  ["no new automation that others have only opened as well", newLane(51, -3, -10, -5), [newLane(52, 0)]],
  ["a new effect that others have added with other settings", addDelay(1, 0.5), [addDelay(0.1, 0.2)], "effect Track"],
  ["no new effect that others have added as it comes", addDelay(1, 0.5), [addDelay()]],
  ["a tempo", set({ tempo: 100 }), [set({ tempo: 140 })], "tempo 100 BPM"],
  ["no tempo that others have set as well", set({ tempo: 100 }), [set({ tempo: 100 })]],
  ["a time signature", set({ timeSignature: "3/4" }), [set({ timeSignature: "6/8" })], "timeSignature 3/4"],
])("tells whoever has changed %s", (_, mine, theirs, lost) => {
  const tellAfter = (isConflict: boolean) => {
    const [here, there] = openDevices();
    here.edit([mine], "latest");
    for (const op of theirs) there.edit([op], "latest");
    // A minute is well over the 5000 ms within which two are taken to work at once, so the waiting
    // edits count as made apart.
    vi.setSystemTime(Date.now() + 60_000);
    exchange(here);
    if (isConflict) there.edit([{ type: "clip.move", clipId: disputed.id, startBeat: 110 }], "latest");
    exchange(there);
    if (isConflict) {
      // Read before the other device's move has arrived, so the expected version is out of date by
      // the time of catchUp, and the conflict is certain.
      const { version } = findClip(here.state.workingSnapshot, disputed.id)!;
      here.edit([{ type: "clip.move", clipId: disputed.id, startBeat: 120, expectedVersion: version }]);
      here.catchUp();
      expect(here.isInConflict).toBe(true);
      here.keepLocal();
    }
    exchange(here, there);
    return [toldOf(here).map(({ kind, name }) => `${kind} ${name}`), toldOf(there)];
  };
  // The second list is for the device whose edit came later: it has lost nothing and must hear
  // nothing.
  const told = [lost ? [lost] : [], []];
  expect([false, true].map(tellAfter)).toEqual([told, told]);
});

it("tells of an edit that was made right before the connection came back, too", () => {
  const [here, there] = openDevices();
  here.edit([set({ tempo: 100 })], "latest");
  exchange(here);
  vi.setSystemTime(Date.now() + 60_000);
  // Sent in the moment it is made, so its own age doesn't show that it was made apart. What does
  // is the other tempo: a minute older, and not yet received here.
  there.edit([set({ tempo: 140 })], "latest");
  exchange(there, here);
  expect(toldOf(here).map(({ name }) => name)).toEqual(["100 BPM"]);
});

it("tells nobody of what others have seen before, or do at the same moment", () => {
  const [here, there] = openDevices();
  here.edit([write("C4", "G4", "E4"), turn, set({ tempo: 100 })], "latest");
  exchange(here, there);
  there.edit([write("A5", "F3"), remove, set({ tempo: 140 })], "latest");
  // This wait alone would make the edits count as apart. There is still no word, because what they
  // replaced was already in their snapshots from before.
  vi.setSystemTime(Date.now() + 60_000);
  exchange(there, here);
  for (const [device, tempo] of [
    [here, 90],
    [there, 95],
  ] as const)
    device.edit([set({ tempo })], "latest");
  // The first device has its turn again at the end, or it would never receive the second one's
  // tempo and its silence would prove nothing.
  exchange(here, there, here);
  expect([here, there].flatMap(toldOf)).toEqual([]);
});

it("tells whose work it was, and not who has done something else in the same place since", () => {
  const [here, there, beside] = openDevices(3) as [SyncedDevice, SyncedDevice, SyncedDevice];
  there.edit([write("A5", "F3", "B4")], "latest");
  there.edit([remove], "latest");
  here.edit([write("C4", "G4", "E4")], "latest");
  here.edit([turn], "latest");
  exchange(here, beside);
  // A later edit of the same clip that doesn't write its notes. Were it taken for the latest work
  // on them, this device would be told in place of the one that wrote them.
  beside.edit([{ type: "clip.resize", clipId: testId(3), lengthBeats: 8 }], "latest");
  vi.setSystemTime(Date.now() + 60_000);
  exchange(beside, there, here, beside);
  expect([here, there, beside].map((device) => toldOf(device).map(({ kind }) => kind))).toEqual([
    ["notes", "effect"],
    [],
    [],
  ]);
});

it("gets into nobody's way who insists on having seen the latest of the same track", () => {
  const [here, there] = openDevices();
  const rename = (name: string) => {
    // Read anew for each rename, so that the second expects the version that the first has left.
    const { version } = here.state.workingSnapshot.tracks[0]!;
    here.edit([{ type: "track.update", trackId, updates: { name, version } }]);
  };
  here.edit([write("C4", "G4", "E4")], "latest");
  there.edit([write("A5", "F3", "B4")], "latest");
  vi.setSystemTime(Date.now() + 60_000);
  exchange(here);
  // The first changes nothing but the version, for the second one as well.
  for (const name of ["Track", "Lead"]) rename(name);
  exchange(there);
  here.catchUp();
  // Checked while the renames still wait: the word for others comes as operations on this same
  // track, and must not make the version they expect out of date.
  expect([here.isInConflict, toldOf(here).length]).toEqual([false, 1]);
  exchange(here, there);
  expect(there.state.workingSnapshot.tracks[0]!.name).toBe("Lead");
});
