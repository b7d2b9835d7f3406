/*
 * Runs two connected devices over real test stores and compares where parts of a cut clip end up,
 * whatever order the edits, undos and exchanges come in. Edits stay on their device until
 * `bringInStep` exchanges them, so leaving that call out between two steps makes them concurrent.
 * Many expectations come from a third run, `plain`, which cuts a clip that nobody has changed. The
 * others are lists of start beats in project time.
 */
import type { AudioClipStateV1, ClipRecord, ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { revertAgentMutations } from "../agent/agentReverts.ts";

// One device changes all of a clip, the other cuts that in three and deletes a part, and both undo. The clip has eight beats, and a
// recording plays the seconds 1 to 5 of six.

const sound = testAudioClip(1, { startBeat: 0, asset: testAsset(1, { durationSeconds: 6 }) });
const take: ClipRecord = { ...sound, audioState: { ...sound.audioState!, sourceStartSeconds: 1 } };
const verse = testClip({ id: take.id, startBeat: 0, lengthBeats: 8, ravoscript: "N: C4 @1:1 → 1, E4 @2:2 → 1" });
const [MIDDLE, END, OTHER_TRACK] = [testId(300), testId(301), testId(302)];

const move = (startBeat: number, clipId = take.id): ProjectOperation => ({ type: "clip.move", clipId, startBeat });
/**
 * The patch holds the whole audio state of the original `take` with the settings on top, so it
 * also resets whatever else had been changed in it.
 */
const set = (settings: Partial<AudioClipStateV1>): ProjectOperation => {
  return { type: "clip.update", clipId: take.id, patch: { audioState: { ...take.audioState!, ...settings } } };
};

/** Of what is cut off at the second beat. */
const setMiddle = (settings: Partial<AudioClipStateV1>): ProjectOperation => {
  // Eight beats last four seconds, so a cut at beat 2 lies one second in: the rest starts at
  // second 2 and lasts 3. With these values only the given settings differ from what the cut made.
  const audioState = { ...take.audioState!, sourceStartSeconds: 2, sourceDurationSeconds: 3, ...settings };
  return { type: "clip.update", clipId: MIDDLE, patch: { audioState } };
};

/** Each time with another project in the same stores. */
function connector(clip: ClipRecord): () => readonly [SyncedDevice, SyncedDevice] {
  const stores = [openTestStore(), openTestStore()];
  const trackKind = clip.asset ? "audio" : "midi";
  const tracks = [testTrack({ trackKind }), testTrack({ id: OTHER_TRACK, name: "Other", trackKind })];
  // The number goes up before use, so the first project is 401. Its own id keeps each run apart
  // from the earlier ones in the shared stores.
  let projects = 400;
  return () => {
    const song = testSnapshot({ projectId: testId(++projects), tracks, clips: [clip] });
    return connectDevices(stores, song).devices as [SyncedDevice, SyncedDevice];
  };
}

/**
 * Split beats count from the start of the project, so a moved clip needs its own start here: from
 * 4, the cuts are at 6 and 9. The second cut has to name MIDDLE, because the first clip ends at
 * the first cut by then. The parts last 2, 3 and 3 beats.
 */
function cutInThree(device: SyncedDevice, start = 0) {
  device.edit([{ type: "clip.split", clipId: take.id, splitBeat: start + 2, createdClipId: MIDDLE }], "latest");
  device.edit([{ type: "clip.split", clipId: MIDDLE, splitBeat: start + 5, createdClipId: END }], "latest");
}

/**
 * Notes are left out, so equal parts mean equal place, length and sound, not equal text. Sorting
 * by start makes the result independent of the order in which a device holds its clips.
 */
const partsOf = ({ state }: SyncedDevice) =>
  state.workingSnapshot.clips
    .map(({ id, trackId, startBeat, lengthBeats, contentOffsetBeats, audioState }) => {
      return { id, trackId, startBeat, lengthBeats, contentOffsetBeats, audioState: audioState ?? null };
    })
    .sort((one, other) => one.startBeat - other.startBeat);

it.each<[string, ClipRecord, ProjectOperation]>([
  ["moved", take, move(4)],
  ["moved, with notes", verse, move(40)],
  ["put on another track", take, { type: "clip.transfer", clipId: take.id, trackId: OTHER_TRACK, startBeat: 3 }],
  ["slipped", take, set({ sourceStartSeconds: 1.5 })],
  ["made quieter", take, set({ gainDb: -6 })],
  ["turned around", take, set({ reversed: true })],
])(
  "brings a deleted part back to the others after what was done to all of the clip is undone: %s",
  (_, clip, change) => {
    const connectTwo = connector(clip);
    const [plain] = connectTwo();
    cutInThree(plain);
    // The first part keeps the id of the whole clip, which the change itself names. MIDDLE has an
    // id that didn't exist when the change was made, so it has to be traced back through the cuts.
    for (const deleted of [take.id, MIDDLE]) {
      for (const order of ["in turn", "at once", "at once, the part first"]) {
        const devices = connectTwo();
        const [here, there] = devices;
        here.edit([change], "latest");
        bringInStep(devices);
        cutInThree(there, partsOf(there)[0]!.startBeat);
        // Taken after the cuts but before the deletion, since the redo has to reach all three
        // parts, with the returned one among them.
        const changed = partsOf(there);
        there.edit([{ type: "clip.delete", clipId: deleted }], "latest");
        bringInStep(devices);
        here.takeBack("undo");
        // Only here does the other device know of the first undo before it brings the part back.
        // In the other two orders, both undo without knowing of each other.
        if (order === "in turn") bringInStep(devices);
        expect(there.takeBack("undo")).toBe(0);
        bringInStep(order === "at once, the part first" ? devices.toReversed() : devices);
        expect(partsOf(here)).toEqual(partsOf(plain));
        here.takeBack("redo");
        expect(partsOf(here)).toEqual(changed);
      }
      const devices = connectTwo();
      const [here, agent] = devices;
      here.edit([change], "latest");
      bringInStep(devices);
      cutInThree(agent, partsOf(agent)[0]!.startBeat);
      agent.edit([{ type: "clip.delete", clipId: deleted }], "latest");
      bringInStep(devices);
      here.takeBack("undo");
      bringInStep(devices);
      // This takes back the deletion alone. The two cuts stay, or the result couldn't equal the
      // three parts of `plain`.
      agent.revert(0, "guarded");
      expect(partsOf(agent)).toEqual(partsOf(plain));
    }
  },
);

// The parts start at 0, 2 and 5. The move names only MIDDLE, so the first part comes back at 0
// while MIDDLE is at 20, although both were cut from one clip.
it("leaves a deleted part where it was after others have moved only the rest", () => {
  const devices = connector(take)();
  const [here, there] = devices;
  const startsAfter = (step: () => unknown) => {
    step();
    bringInStep(devices);
    return partsOf(here).map(({ startBeat }) => startBeat);
  };
  cutInThree(there);
  startsAfter(() => there.edit([{ type: "clip.delete", clipId: take.id }], "latest"));
  startsAfter(() => here.edit([move(20, MIDDLE)], "latest"));
  expect(startsAfter(() => there.takeBack("undo"))).toEqual([0, 5, 20]);
  startsAfter(() => there.takeBack("redo"));
  startsAfter(() => here.takeBack("undo"));
  expect(startsAfter(() => there.takeBack("undo"))).toEqual([0, 2, 5]);
  expect(startsAfter(() => here.takeBack("redo"))).toEqual([0, 5, 20]);
});

// The move names only the first part, which the cut at 2 had already shortened. Doing it again
// puts that at 20, while MIDDLE stays at 2 and END, cut off it after the move, stays at 5.
it("leaves parts as they are beside which only one was moved, when that is done again while they are cut, or deleted and back", () => {
  const connectTwo = connector(take);
  for (const isDeleted of [false, true]) {
    const devices = connectTwo();
    const [here, there] = devices;
    there.edit([{ type: "clip.split", clipId: take.id, splitBeat: 2, createdClipId: MIDDLE }], "latest");
    bringInStep(devices);
    here.edit([move(20)], "latest");
    bringInStep(devices);
    here.takeBack("undo");
    if (isDeleted) {
      bringInStep(devices);
      there.edit([{ type: "clip.delete", clipId: MIDDLE }], "latest");
    } else there.edit([{ type: "clip.split", clipId: MIDDLE, splitBeat: 5, createdClipId: END }], "latest");
    bringInStep(devices);
    here.takeBack("redo");
    bringInStep(devices);
    if (isDeleted) there.takeBack("undo");
    bringInStep(devices);
    expect(partsOf(here).map(({ startBeat }) => startBeat)).toEqual(isDeleted ? [2, 20] : [2, 5, 20]);
  }
});

it.each([
  ["a recording", take],
  ["notes", verse],
])("takes a part of %s along whose cut was undone at the moment of the move, and done again since", (_, clip) => {
  const devices = connector(clip)();
  const [here, there] = devices;
  const startsAfter = (step: () => unknown) => {
    step();
    bringInStep(devices.toReversed());
    return partsOf(here).map(({ startBeat }) => startBeat);
  };
  startsAfter(() =>
    there.edit([{ type: "clip.split", clipId: take.id, splitBeat: 2, createdClipId: MIDDLE }], "latest"),
  );
  here.edit([move(20)], "latest");
  // The move was made beside the cut, but the devices are brought in step in reverse, with the
  // undo of the cut first. The move then meets the whole clip, so the part that the redo cuts off
  // belongs at 22, not at 2.
  startsAfter(() => there.takeBack("undo"));
  expect(startsAfter(() => there.takeBack("redo"))).toEqual([20, 22]);
  expect(startsAfter(() => here.takeBack("undo"))).toEqual([0, 2]);
  expect(startsAfter(() => here.takeBack("redo"))).toEqual([20, 22]);
});

it.each<[string, ClipRecord, ProjectOperation, ProjectOperation]>([
  ["moved", take, move(20), move(50, MIDDLE)],
  ["moved, with notes", verse, move(20), move(50, MIDDLE)],
  ["made quieter", take, set({ gainDb: -6 }), setMiddle({ gainDb: -3 })],
])(
  "takes a changed part back to the others after what was done to all of the clip is undone: %s",
  (_, clip, ofAll, ofPart) => {
    const connectTwo = connector(clip);
    const [plain] = connectTwo();
    plain.edit([{ type: "clip.split", clipId: take.id, splitBeat: 2, createdClipId: MIDDLE }], "latest");
    for (const isAgent of [false, true]) {
      const devices = connectTwo();
      const [here, there] = devices;
      here.edit([ofAll], "latest");
      bringInStep(devices);
      // The cut is two beats into the clip wherever the change has put it: at 22 after the move to
      // 20, and at 2 where only the gain changed.
      const splitBeat = partsOf(there)[0]!.startBeat + 2;
      there.edit([{ type: "clip.split", clipId: take.id, splitBeat, createdClipId: MIDDLE }], "latest");
      there.edit([ofPart], "latest");
      bringInStep(devices);
      here.takeBack("undo");
      bringInStep(devices);
      // By now the whole clip is taken back but the part still has its own change, such as a start
      // at 50 beside 0. The undo must lead to 2, not to the 22 where the part was cut off, and the
      // redo to 50 again.
      const changed = partsOf(there);
      if (isAgent) there.revert(0, "guarded");
      else expect(there.takeBack("undo")).toBe(0);
      expect(partsOf(there)).toEqual(partsOf(plain));
      if (isAgent) continue;
      there.takeBack("redo");
      expect(partsOf(there)).toEqual(changed);
    }
  },
);

it.each<[string, ProjectOperation]>([
  ["made quieter", setMiddle({ gainDb: -3 })],
  ["moved again", move(60, MIDDLE)],
  ["deleted", { type: "clip.delete", clipId: MIDDLE }],
])("takes a part back to the others that one turn of the agent has moved and then %s", (_, change) => {
  const stores = [openTestStore(), openTestStore()] as const;
  const song = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [take] });
  const devices = connectDevices(stores, song).devices as [SyncedDevice, SyncedDevice];
  const [here, agent] = devices;
  here.edit([move(20)], "latest");
  bringInStep(devices);
  agent.edit([{ type: "clip.split", clipId: take.id, splitBeat: 22, createdClipId: MIDDLE }], "latest");
  agent.edit([move(50, MIDDLE)], "latest");
  agent.edit([change], "latest");
  bringInStep(devices);
  here.takeBack("undo");
  bringInStep(devices);
  // The last two edits are the move to 50 and what came after it, put latest first. The cut isn't
  // among them, so two parts remain, and MIDDLE goes to 2 though it was at 22 before the turn
  // moved it.
  const turn = { projectId: song.projectId, canonicalReceiptReferences: agent.edits.slice(-2).reverse() };
  revertAgentMutations(stores[1], { ...turn, clientOpId: testId(303), mode: "guarded" });
  expect(partsOf(agent).map(({ startBeat }) => startBeat)).toEqual([0, 2]);
});

it("moves the parts of neighbouring clips back one after the other, each into a free place", () => {
  const next = testClip({ id: testId(310), startBeat: 8, lengthBeats: 8, ravoscript: "N: G4 @1:1 → 1, A4 @2:2 → 1" });
  const stores = [openTestStore(), openTestStore()];
  const { devices } = connectDevices(stores, testSnapshot({ clips: [verse, next] }));
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  // The later clip has to go first: it fills beats 8 to 16, which the earlier one needs.
  here.edit([move(16, next.id), move(8)], "latest");
  bringInStep(devices);
  const cut = (clipId: string, splitBeat: number, createdClipId: string): ProjectOperation => {
    return { type: "clip.split", clipId, splitBeat, createdClipId };
  };
  // The clips now start at 8 and 16, so each is halved: MIDDLE gets beats 12 to 16 and END 20 to
  // 24.
  there.edit([cut(take.id, 12, MIDDLE), cut(next.id, 20, END)], "latest");
  there.edit(
    [MIDDLE, END].map((clipId): ProjectOperation => ({ type: "clip.delete", clipId })),
    "latest",
  );
  bringInStep(devices);
  here.takeBack("undo");
  there.takeBack("undo");
  // The parts come back first, at 12 and 20, and then follow their clips to 4 and 12. MIDDLE has
  // to leave 12 before END can go there, or the two would collide.
  bringInStep(devices.toReversed());
  // The starts alone would also match if MIDDLE and END had changed places, so the ids are
  // compared as well.
  expect(partsOf(here).map(({ id }) => id)).toEqual([take.id, MIDDLE, next.id, END]);
  expect(partsOf(here).map(({ startBeat }) => startBeat)).toEqual([0, 4, 8, 12]);
});
