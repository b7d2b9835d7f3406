/*
 * Plays edits, undos and redos on two or three devices that share a service, then looks at what
 * the service holds or what an undo reports. A step is a function of a device and reads clips as
 * that device shows them when it runs. bringInStep syncs the devices; where a test leaves it out
 * or lets one device send first, the other's edit waits and has to be carried over what came in
 * meanwhile. The expectation behind the tests is that an undo takes back a person's own change and
 * leaves the others' in place.
 */
import { idTakingBack } from "@corvane/agent";
import {
  type AudioClipStateV1,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  trimClipEndToBeat,
  trimClipStartToBeat,
} from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { revertAgentMutations } from "../agent/agentReverts.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";

// Two people work with the same clip and undo all of it: whatever came in between, it plays as at first.

const [CLIP, PIECE, LAST] = [testId(11), testId(20), testId(21)];

/**
 * The window is 8 of 24 seconds and starts at second 8, so there is sound on either side for a
 * slip to reach. At tempo 120 the 16 beats last just those 8 seconds: half a second a beat.
 */
function recording(): ClipRecord {
  const asset = testAsset(100, { durationSeconds: 24 });
  const clip = testAudioClip(11, { id: CLIP, startBeat: 0, lengthBeats: 16, asset });
  return { ...clip, audioState: { ...clip.audioState!, sourceStartSeconds: 8, sourceDurationSeconds: 8 } };
}

/**
 * The first device is here, the second there, and store is the one behind here, for tests that
 * call the repository directly.
 */
function shareRecording(people = 2) {
  const seed = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [recording()] }, { tempo: 120 });
  const stores = Array.from({ length: people }, openTestStore);
  const { service, devices } = connectDevices(stores, seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  return { seed, store: stores[0]!, service, devices, here, there };
}

type Step = (device: SyncedDevice) => unknown;

const clipOf = ({ state }: SyncedDevice, clipId: string) => findClip(state.workingSnapshot, clipId)!;
const cut =
  (clipId: string, beats: number, createdClipId: string): Step =>
  (device) => {
    // The beats count from the clip's start, not the song's: 8 beats into a clip that lies at 40
    // splits at 48.
    const splitBeat = clipOf(device, clipId).startBeat + beats;
    device.edit([{ type: "clip.split", clipId, splitBeat, createdClipId }], "latest");
  };
const move =
  (clipId: string, startBeat: number): Step =>
  (device) =>
    device.edit([{ type: "clip.move", clipId, startBeat }], "latest");
const remove =
  (clipId: string): Step =>
  (device) =>
    device.edit([{ type: "clip.delete", clipId }], "latest");
const set =
  (clipId: string, change: (state: AudioClipStateV1) => Partial<AudioClipStateV1>): Step =>
  (device) => {
    const audioState = clipOf(device, clipId).audioState!;
    // The patch carries the whole audio state, window and crossfade included, so the change is
    // laid over the state that the device has at this moment.
    const patch = { audioState: { ...audioState, ...change(audioState) } };
    device.edit([{ type: "clip.update", clipId, patch }], "latest");
  };
const turn = (clipId: string) => set(clipId, ({ reversed }) => ({ reversed: !reversed }));
/**
 * Moves the window over the sound and keeps its length: -2 lets the recording play from second 6
 * instead of 8.
 */
const slip = (clipId: string, seconds: number) =>
  set(clipId, ({ sourceStartSeconds }) => ({ sourceStartSeconds: sourceStartSeconds + seconds }));
const trim =
  (clipId: string, edge: "front" | "end", beats: number): Step =>
  (device) => {
    const clip = clipOf(device, clipId);
    // The trim helpers take a position in the song: 2 beats off the recording's front give beat 2,
    // off its end 0 + 16 - 2 = 14. The 120 has to equal the tempo of shareRecording's seed, or the
    // seconds would no longer fit the beats.
    const options = { minimumLengthBeats: 1 };
    const window =
      edge === "front"
        ? trimClipStartToBeat(clip, clip.startBeat + beats, 120, options)
        : trimClipEndToBeat(clip, clip.startBeat + clip.lengthBeats - beats, 120, options);
    const { startBeat, lengthBeats, audioState } = window!;
    device.edit(
      [{ type: "clip.update", clipId, patch: { startBeat, lengthBeats, audioState: audioState! } }],
      "latest",
    );
  };
/**
 * Expects a report of 0. Tests whose undo can't change anything call takeBack themselves.
 */
const undo: Step = (device) => expect(device.takeBack("undo")).toBe(0);
/** Before it is sent. */
const doAgain =
  (step: Step): Step =>
  (device) => {
    step(device);
    undo(device);
    device.takeBack("redo");
  };

/** Parts that lie beside each other and go on with the sound are one. */
const heardIn = ({ clips }: EngineProjectSnapshot) =>
  clips
    .flatMap(({ startBeat, lengthBeats, audioState }) => {
      // Gives one row a beat: its place, the second of the sound heard at its middle, the
      // direction and the level. Beat 0 of the recording gives 8 + 0.25 = 8.25, or 16 - 0.25 =
      // 15.75 when reversed. A piece cut off at beat 8 starts at second 12, and its first beat
      // gives 12.25, as beat 8 of the uncut clip does. A cut thus makes no difference, while
      // another window, place, direction or level does.
      const { sourceStartSeconds: start, sourceDurationSeconds: seconds, reversed, gainDb } = audioState!;
      return Array.from({ length: lengthBeats }, (_, beat) => {
        const heard = ((beat + 0.5) * seconds) / lengthBeats;
        return [startBeat + beat, reversed ? start + seconds - heard : start + heard, reversed, gainDb];
      });
    })
    .sort(([one], [other]) => Number(one) - Number(other));

// A row has the steps with the device that takes them, then the devices that undo, in that order;
// 1, 1, 0, 0 means two undos by each. Where the last list is empty, the taking back is among the
// steps and is synced step by step.
it.each<[string, readonly (readonly [device: 0 | 1, step: Step])[], readonly (0 | 1)[]]>([
  ["one cuts it, the other deletes the end", [[1, cut(CLIP, 8, PIECE)], [0, remove(PIECE)]], [0, 1]], // biome-ignore format: a row
  ["one turns it around and moves it, the other cuts it and slips the front", [[0, turn(CLIP)], [0, move(CLIP, 40)], [1, cut(CLIP, 6, PIECE)], [1, slip(CLIP, -2)]], [1, 1, 0, 0]], // biome-ignore format: a row
  ["one trims its end, the other cuts it twice and turns the last part around", [[1, trim(CLIP, "end", 2)], [0, cut(CLIP, 4, PIECE)], [0, cut(PIECE, 6, LAST)], [0, turn(LAST)]], [1, 0, 0, 0]], // biome-ignore format: a row
  ["one trims its front, the other turns it around and moves it", [[1, trim(CLIP, "front", 2)], [0, turn(CLIP)], [0, move(CLIP, 40)]], [0, 0, 1]], // biome-ignore format: a row
  ["one trims its front, the other turns it around, and both undo, the first one first", [[0, trim(CLIP, "front", 2)], [1, turn(CLIP)], [0, undo], [0, turn(CLIP)]], []], // biome-ignore format: a row
  ["one moves it, the other cuts it, undoes that and does it again, and the cut stays", [[0, move(CLIP, 40)], [1, doAgain(cut(CLIP, 4, PIECE))]], [0]], // biome-ignore format: a row
])("plays a recording as at first once all else is undone at the same time: %s", (_, steps, undos) => {
  const { seed, service, devices } = shareRecording();
  for (const [index, step] of steps) {
    step(devices[index]!);
    bringInStep(devices);
  }
  // No sync comes between these undos, so neither device knows of the other's when it makes its
  // own. They meet in the sync below, which must not end in a conflict for somebody to decide.
  for (const index of undos) undo(devices[index]!);
  bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
  // Compares what is heard rather than the clips, since in the last row the cut stays.
  expect(heardIn(service.snapshot)).toEqual(heardIn(seed));
});

/**
 * In bars of four, the notes lie at beats 0 and 11, so a cut at 4, 6 or 8 leaves one to be heard
 * in either part.
 */
const verse = testClip({ id: CLIP, name: "Verse", lengthBeats: 16, ravoscript: "N: C4 @1:1 → 1\nN: D4 @3:4 → 1" });
const write =
  (clipId: string, note: string): Step =>
  (device) => {
    const ravoscript = `${clipOf(device, clipId).ravoscript}\n${note}`;
    device.edit([{ type: "clip.content.replace", clipId, ravoscript }], "latest");
  };
const writeBehindEnd =
  (clipId: string): Step =>
  (device) => {
    const { ravoscript, lengthBeats } = clipOf(device, clipId);
    // In bars of four, 5:1 is beat 16, where the verse ends, so the same edit adds 4 beats to take
    // the note in.
    const more = { ravoscript: `${ravoscript}\nN: G4 @5:1 → 1`, lengthBeats: lengthBeats + 4 };
    device.edit([{ type: "clip.content.replace", clipId, ...more }], "latest");
  };
const lengthen =
  (clipId: string, lengthBeats: number): Step =>
  (device) =>
    device.edit([{ type: "clip.resize", clipId, lengthBeats }], "latest");
const setTempo: Step = (device) => device.edit([{ type: "project.update", updates: { tempo: 90 } }], "latest");

// The text at the end of a row is what has to be left besides the verse: a note that another
// person wrote and nobody undid. Without it, the verse alone may remain.
it.each<[string, readonly (readonly [device: 0 | 1, step: Step])[], readonly (0 | 1)[], string?]>([
  ["one cuts it, the other deletes the end", [[1, cut(CLIP, 8, PIECE)], [0, remove(PIECE)]], [0, 1]], // biome-ignore format: a row
  ["one cuts it, the other moves the front, deletes the end and moves the front again", [[0, cut(CLIP, 6, PIECE)], [1, move(CLIP, 40)], [1, remove(PIECE)], [1, move(CLIP, 64)]], [0, 1, 1, 1]], // biome-ignore format: a row
  ["one cuts it, the other writes in the end, and that stays", [[0, cut(CLIP, 8, PIECE)], [1, write(PIECE, "N: G4 @4:1 → 1")]], [0], "\nN: G4 @4:1 → 1"], // biome-ignore format: a row
  ["one writes behind its end, the other cuts it, and the first one undoes first", [[1, writeBehindEnd(CLIP)], [0, cut(CLIP, 4, PIECE)], [1, undo], [0, undo]], []], // biome-ignore format: a row
  ["one cuts it, the other writes behind its end, and the first one undoes first", [[0, cut(CLIP, 4, PIECE)], [1, writeBehindEnd(PIECE)], [0, undo], [1, undo]], []], // biome-ignore format: a row
  ["one moves it, the other lengthens it and cuts it behind its former end", [[0, move(CLIP, 40)], [1, lengthen(CLIP, 20)], [1, cut(CLIP, 17, PIECE)]], [1, 1, 0]], // biome-ignore format: a row
  ["one cuts it, the other deletes the end, and the tempo is another since", [[1, cut(CLIP, 8, PIECE)], [0, remove(PIECE)], [0, undo], [0, remove(PIECE)], [1, setTempo], [1, undo]], [0, 1]], // biome-ignore format: a row
])(
  "has all notes in one clip as at first once all else is undone at the same time: %s",
  (_, steps, undos, more = "") => {
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
    for (const [index, step] of steps) {
      step(devices[index]!);
      bringInStep(devices);
    }
    for (const index of undos) undo(devices[index]!);
    // What is done since to the track, but not to its clips, makes no difference.
    devices[1]!.edit([{ type: "track.update", trackId: verse.trackId, updates: { volume: 0.5 } }], "latest");
    bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
    const { startBeat, lengthBeats, contentOffsetBeats, ravoscript } = verse;
    const expected = { startBeat, lengthBeats, contentOffsetBeats, ravoscript: ravoscript + more };
    // Matching a list of one also checks the number of clips: a part left beside the first would
    // fail here.
    expect(service.snapshot.clips).toMatchObject([expected]);
  },
);

it("brings no more of a clip's front back than fits before it where others have moved it to the song's start meanwhile", () => {
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const [here, there] = [devices[0]!, devices[1]!];
  const trimmed = { startBeat: 6, lengthBeats: 10, contentOffsetBeats: 6 };
  here.edit([{ type: "clip.update", clipId: CLIP, patch: trimmed }], "latest");
  bringInStep(devices);
  undo(here);
  move(CLIP, 4)(there);
  there.send();
  bringInStep(devices);
  // Giving back all 6 beats from where the others have put the clip would begin at 4 - 6 = -2.
  // Just 4 fit: it starts at 0, is 10 + 4 = 14 long, and 6 - 4 = 2 beats stay cut off at the
  // front.
  expect(service.snapshot.clips).toMatchObject([{ startBeat: 0, lengthBeats: 14, contentOffsetBeats: 2 }]);
});

it("takes back all of a gesture that has moved a clip and then written in it, when others have moved another one", () => {
  const stores = [openTestStore(), openTestStore()] as const;
  const other = testClip({ id: PIECE, name: "Other", startBeat: 16, lengthBeats: 16 });
  const seed = testSnapshot({ clips: [verse, other] });
  const { service, devices } = connectDevices(stores, seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  move(PIECE, 80)(there);
  bringInStep(devices);
  for (const step of [move(CLIP, 40), write(CLIP, "N: G4 @4:1 → 1")]) step(here);
  const { projectId } = seed;
  const clientOpIds = here.edits;
  // Both edits go into one command, each id with the step recorded for it, so the gesture is taken
  // back as one edit.
  const bases = clientOpIds.map((id) => stores[0].historySteps.recall(projectId, id)!);
  const command = { kind: "history.restore", direction: "undo", bases, clientOpIds } as const;
  applyResolvedCommand(stores[0], { projectId, clientOpId: "undo", command });
  bringInStep(devices);
  const { startBeat, ravoscript } = verse;
  expect(findClip(service.snapshot, CLIP)).toMatchObject({ startBeat, ravoscript });
});

it("takes a gesture back once the other person has undone theirs, if it couldn't change anything before", () => {
  const stores = [openTestStore(), openTestStore()] as const;
  const seed = testSnapshot({ clips: [verse] });
  const { service, devices } = connectDevices(stores, seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  for (const step of [move(CLIP, 40), move(CLIP, 60)]) step(here);
  bringInStep(devices);
  move(CLIP, 80)(there);
  bringInStep(devices);
  const { projectId } = seed;
  const clientOpIds = here.edits;
  const bases = clientOpIds.map((id) => stores[0].historySteps.recall(projectId, id)!);
  const command = { kind: "history.restore", direction: "undo", bases, clientOpIds } as const;
  // For an edit made elsewhere, rememberEdit reads from its id what it takes back. The id
  // therefore has to be made from the ids of the gesture's edits.
  applyResolvedCommand(stores[0], { projectId, clientOpId: idTakingBack("undo", clientOpIds), command });
  bringInStep(devices);
  // The gesture's undo could not move the clip away from the other person's 80, but it still
  // counts. With the 80 undone, the clip must go past 60 and 40 to its first place.
  undo(there);
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.startBeat).toBe(verse.startBeat);
});

it("takes back a copy and its cut while others work in another clip", () => {
  const other = testClip({ id: LAST, name: "Other", startBeat: 16, lengthBeats: 16 });
  const seed = testSnapshot({ clips: [verse, other] });
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  const copyId = testId(22);
  const copy: Step = (device) =>
    device.edit([{ type: "clip.duplicate", sourceClipId: CLIP, newClipId: copyId, startBeat: 40 }], "latest");
  for (const step of [copy, cut(copyId, 8, PIECE)]) {
    step(here);
    bringInStep(devices);
  }
  // The first undo joins the copy's parts, the second removes the copy. Both still wait when the
  // move of the other clip is sent, and that must not hold them up.
  undo(here);
  undo(here);
  move(LAST, 80)(there);
  there.send();
  there.receive();
  bringInStep(devices);
  expect(service.snapshot.clips.map(({ id }) => id)).toEqual([CLIP, LAST]);
});

it("brings all copies back that were deleted together, but for the one in which somebody has written apart, which is back already", () => {
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  const copyIds = [PIECE, LAST];
  const copies = copyIds.map((newClipId, index) => {
    return { type: "clip.duplicate", sourceClipId: CLIP, newClipId, startBeat: 16 * (index + 1) } as const;
  });
  here.edit(copies, "latest");
  bringInStep(devices);
  const deletions = copyIds.map((clipId) => ({ type: "clip.delete", clipId }) as const);
  here.edit(deletions, "latest");
  // The deletion is still unsent, so the note is written in a clip that is there for its writer.
  // Once both are in, the writing outweighs the deletion for PIECE, while LAST stays deleted.
  write(PIECE, "N: G4 @4:1 → 1")(there);
  here.send();
  here.receive();
  bringInStep(devices);
  expect(service.snapshot.clips.map(({ id }) => id)).toEqual([CLIP, PIECE]);
  // This takes back both deletions, but PIECE is there already and must not come a second time.
  here.takeBack("undo");
  bringInStep(devices);
  expect(service.snapshot.clips.map(({ id }) => id)).toEqual([CLIP, PIECE, LAST]);
});

// In the second row an earlier cut at the same place was undone. It had made LAST, so the undo has
// to go by the newer cut, which made PIECE.
it.each([
  ["first", []],
  ["second in that place", [cut(CLIP, 8, LAST), undo]],
])("leaves a part where others have put it when its cut, the %s, is undone apart, and says so", (_, steps) => {
  const { service, devices, here, there } = shareRecording();
  for (const step of [...steps, cut(CLIP, 8, PIECE)]) {
    step(here);
    bringInStep(devices);
  }
  undo(here);
  // The undo of the cut still waits while this move is sent. Joining the parts would take the
  // other person's move back, so PIECE stays at 40. The news must tell of the lost undo once,
  // under the id of the clip that was cut.
  move(PIECE, 40)(there);
  there.send();
  there.receive();
  bringInStep(devices);
  expect(findClip(service.snapshot, PIECE)).toMatchObject({ startBeat: 40, lengthBeats: 8 });
  expect(here.news.flatMap(({ lostUndos = [] }) => lostUndos)).toEqual([{ id: CLIP, name: recording().name }]);
});

it("says so when a move that is done again apart is left out, since others have moved the clip", () => {
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const [here, there] = [devices[0]!, devices[1]!];
  for (const step of [move(CLIP, 40), undo]) {
    step(here);
    bringInStep(devices);
  }
  here.takeBack("redo");
  move(CLIP, 80)(there);
  there.send();
  there.receive();
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)).toMatchObject({ startBeat: 80 });
  // A redo that is left out is reported among the lost undos, too.
  expect(here.news.flatMap(({ lostUndos = [] }) => lostUndos)).toEqual([{ id: CLIP, name: verse.name }]);
});

it("plays a recording as at first once the agent's turn is taken back that has turned it around, and another person's trim", () => {
  const { seed, service, devices, here, there } = shareRecording();
  turn(CLIP)(here);
  move(CLIP, 40)(here);
  bringInStep(devices);
  trim(CLIP, "front", 2)(there);
  bringInStep(devices);
  // The string has two characters, so this runs twice: once for the move, once for the turn.
  for (const _ of "12") here.revert(0, "guarded");
  undo(there);
  bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
  expect(heardIn(service.snapshot)).toEqual(heardIn(seed));
});

it("plays a recording as at first, also if another person has cut it before the taking back of the agent's turn was sent", () => {
  const { seed, service, devices, here, there } = shareRecording();
  turn(CLIP)(here);
  bringInStep(devices);
  here.revert(0, "guarded");
  // The cut is sent before the taking back of the turn, which then has to reach two parts. The
  // reversed front plays second 16 down to 12.5. Turning the parts alone would leave 12.5 to 16 in
  // front, so their windows or places have to change as well.
  cut(CLIP, 7, PIECE)(there);
  there.send();
  bringInStep(devices);
  expect(heardIn(service.snapshot)).toEqual(heardIn(seed));
});

it("undoes and redoes the taking back of the agent's turn by itself, whatever another person has done to the clip", () => {
  const { service, devices, here, there } = shareRecording();
  move(CLIP, 40)(here);
  bringInStep(devices);
  trim(CLIP, "end", 4)(there);
  bringInStep(devices);
  // The acts run in this order, each synced before the next. The start goes 0, 40, 0, 40, while
  // the length stays 16 - 4 = 12, since the trim is the other person's.
  const places = [() => here.revert(0, "guarded"), () => undo(here), () => here.takeBack("redo"), () => undo(here)].map(
    (act) => {
      act();
      bringInStep(devices);
      const { startBeat, lengthBeats } = findClip(service.snapshot, CLIP)!;
      return [startBeat, lengthBeats];
    },
  );
  expect(places).toEqual([0, 40, 0, 40].map((startBeat) => [startBeat, 12]));
});

it("takes the agent's edit of a clip and its track back as a whole, also where another person has changed the clip", () => {
  const { seed, service, devices, here, there } = shareRecording();
  const named = { type: "track.update", trackId: TRACK_ID, updates: { name: "Voice" } } as const;
  // Move and name are one edit, so the revert has to bring both back. That the clip was trimmed
  // since must not leave the track's name behind.
  here.edit([{ type: "clip.move", clipId: CLIP, startBeat: 40 }, named], "latest");
  bringInStep(devices);
  trim(CLIP, "end", 4)(there);
  bringInStep(devices);
  here.revert(0, "guarded");
  bringInStep(devices);
  expect(service.snapshot.tracks[0]!.name).toBe(seed.tracks[0]!.name);
  expect(findClip(service.snapshot, CLIP)).toMatchObject({ startBeat: 0, lengthBeats: 12 });
});

it("undoes the taking back of the agent's turn in all parts of a clip that others have cut since, also if it couldn't be sent at once", () => {
  const { service, devices, here, there } = shareRecording();
  move(CLIP, 40)(here);
  bringInStep(devices);
  here.revert(0, "guarded");
  here.sendInVain();
  undo(here);
  here.takeBack("redo");
  cut(CLIP, 6, PIECE)(there);
  there.send();
  bringInStep(devices);
  undo(here);
  bringInStep(devices);
  // The undo has to move both parts: the front to 40 and the one cut off 6 beats in to 46. If it
  // knew just CLIP, PIECE would be left behind.
  expect(service.snapshot.clips.map(({ startBeat }) => startBeat)).toEqual([40, 46]);
});

it.each([
  ["has changed the clip", true],
  ["changes the clip before that is sent", false],
])("takes back the rest of the agent's turn after the last of it was undone, when another person %s", (_, isBefore) => {
  const { seed, store, service, devices, here, there } = shareRecording();
  for (const place of [40, 64]) move(CLIP, place)(here);
  // Newest first, and read before the undo below, so it names the two moves and nothing else.
  const canonicalReceiptReferences = here.edits.toReversed();
  bringInStep(devices);
  if (isBefore) trim(CLIP, "end", 4)(there);
  bringInStep(devices);
  undo(here);
  bringInStep(devices);
  const request = { projectId: seed.projectId, clientOpId: testId(999), canonicalReceiptReferences };
  // The request names both moves, though the one to 64 has been undone. That must not stop the
  // other from being taken back: the clip goes from 40 to 0 and keeps the trimmed length of 12.
  expect(revertAgentMutations(store, { ...request, mode: "guarded" }).status).toBe("reverted");
  if (!isBefore) trim(CLIP, "end", 4)(there);
  there.send();
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)).toMatchObject({ startBeat: 0, lengthBeats: 12 });
});

it.each<[string, Step, Step]>([
  ["both have moved it", move(CLIP, 40), move(CLIP, 64)],
  ["both have trimmed it", trim(CLIP, "end", 2), trim(CLIP, "end", 4)],
  ["one has moved it, the other has deleted it", move(CLIP, 40), remove(CLIP)],
  ["one has moved it, the other has moved it back by hand", move(CLIP, 40), move(CLIP, 0)],
])(
  "plays a recording as at first once both have undone, though the first undo can't change anything: %s",
  (_, ...steps) => {
    for (const isSentAtOnce of [true, false]) {
      const { seed, service, devices, here, there } = shareRecording();
      for (const [index, step] of steps.entries()) {
        step(devices[index]!);
        bringInStep(devices);
      }
      const { clips } = service.snapshot;
      here.takeBack("undo");
      // The other person's step lies on top of the one that is undone, so the undo leaves the
      // clips as they are.
      expect(here.state.workingSnapshot.clips).toEqual(clips);
      if (isSentAtOnce) bringInStep(devices);
      const setVolume: Step = () =>
        there.edit([{ type: "track.update", trackId: TRACK_ID, updates: { volume: 0.5 } }], "latest");
      // A volume change and its undo come before the undo that matters, which has to find the
      // right edit behind them. In this loop here just catches up, so in the second run its own
      // undo is still waiting.
      for (const step of [setVolume, undo, () => there.takeBack("undo")]) {
        step(there);
        there.send();
        there.receive();
        here.catchUp();
      }
      bringInStep(devices);
      expect(heardIn(service.snapshot)).toEqual(heardIn(seed));
    }
  },
);

// The crossfade is kept in CLIP's audio state, so undoing an edit of PIECE has to change CLIP,
// too. In the third row CLIP is moved to 60 and ends at 68, while PIECE comes back at 8: they no
// longer touch, and the crossfade stays away.
it.each<[string, Step, Step, number | undefined]>([
  ["moved it", move(PIECE, 40), set(PIECE, () => ({ gainDb: -6 })), 1],
  ["deleted it", remove(PIECE), set(CLIP, () => ({ gainDb: -6 })), 1],
  ["deleted it, but not to where the other clip no longer is", remove(PIECE), move(CLIP, 60), undefined],
])(
  "brings a crossfade back with the clip that it led to, which others have changed, too: one has %s",
  (_, step, later, expected) => {
    const revert: Step = (device) => device.revert(0, "guarded");
    // Four runs a row: undo or revert, with the other person's later edit received before or not.
    const ways = [undo, revert].flatMap((takeBack) => [true, false].map((isKnown) => ({ takeBack, isKnown })));
    for (const { takeBack, isKnown } of ways) {
      const { service, devices, here, there } = shareRecording();
      const crossfadeToNext = { nextClipId: PIECE, durationSeconds: 1 };
      const steps: (readonly [SyncedDevice, Step])[] = [
        [here, cut(CLIP, 8, PIECE)],
        [here, set(CLIP, () => ({ crossfadeToNext }))],
        [there, set(PIECE, () => ({ gainDb: -3 }))],
        [here, step],
      ];
      for (const [device, each] of steps) {
        each(device);
        bringInStep(devices);
      }
      later(there);
      there.send();
      if (isKnown) here.catchUp();
      takeBack(here);
      bringInStep(devices);
      expect(service.snapshot.clips).toHaveLength(2);
      expect(findClip(service.snapshot, CLIP)?.audioState?.crossfadeToNext?.durationSeconds).toBe(expected);
    }
  },
);

it.each<[string, Step]>([
  ["moved", move(PIECE, 40)],
  ["deleted", remove(PIECE)],
])("brings a crossfade back that another person had made while the clip that it led to was %s here", (_, step) => {
  const { service, devices, here, there } = shareRecording();
  cut(CLIP, 8, PIECE)(there);
  bringInStep(devices);
  set(CLIP, () => ({ crossfadeToNext: { nextClipId: PIECE, durationSeconds: 1 } }))(there);
  // This step is recorded before the crossfade has come in, so its own earlier state has none. The
  // undo has to bring back what the other person made meanwhile, also after a redo.
  step(here);
  there.send();
  bringInStep(devices);
  const crossfade = () => findClip(service.snapshot, CLIP)?.audioState?.crossfadeToNext?.durationSeconds;
  expect(crossfade()).toBeUndefined();
  undo(here);
  bringInStep(devices);
  expect(crossfade()).toBe(1);
  here.takeBack("redo");
  bringInStep(devices);
  undo(here);
  bringInStep(devices);
  expect(crossfade()).toBe(1);
});

const fade = (clipId: string, nextClipId: string) =>
  set(clipId, () => ({ crossfadeToNext: { nextClipId, durationSeconds: 1 } }));

// A row ends with the clip that has to carry the crossfade afterwards. When CLIP is cut at 4, its
// rear part LAST is what touches PIECE. In the third row the crossfade is made after the move, and
// the undo has to keep it.
it.each<[string, Step, Step, string]>([
  ["made the second one louder", fade(CLIP, PIECE), set(PIECE, () => ({ gainDb: 3 })), CLIP],
  ["cut the first one", fade(CLIP, PIECE), cut(CLIP, 4, LAST), LAST],
  ["made it only then", () => undefined, fade(CLIP, PIECE), CLIP],
])(
  "keeps the crossfade of recordings that were moved together when that is undone: another person has %s",
  (...row) => {
    const [, first, step, joinedId] = row;
    for (const takeBack of [undo, (device: SyncedDevice) => device.revert(0, "guarded")]) {
      const { service, devices, here, there } = shareRecording();
      const moveBoth: Step = () => {
        // PIECE goes first, from 8 to 16, and makes room for CLIP, which follows from 0 to 8. The
        // other way round they would overlap in between.
        const places = [PIECE, CLIP].map((clipId) => [clipId, clipOf(here, clipId).startBeat + 8] as const);
        here.edit(
          places.map(([clipId, startBeat]) => ({ type: "clip.update", clipId, patch: { startBeat } })),
          "latest",
        );
      };
      const steps: (readonly [SyncedDevice, Step])[] = [
        [there, cut(CLIP, 8, PIECE)],
        [here, first],
        [here, moveBoth],
        [there, step],
        [here, takeBack],
      ];
      for (const [device, each] of steps) {
        each(device);
        bringInStep(devices);
      }
      expect(clipOf(here, CLIP).startBeat).toBe(0);
      expect(findClip(service.snapshot, joinedId)?.audioState?.crossfadeToNext?.durationSeconds).toBe(1);
    }
  },
);

it("leaves another person's cut and crossfade when the level of a part is undone", () => {
  const { service, devices, here, there } = shareRecording();
  const steps: (readonly [SyncedDevice, Step])[] = [
    [there, cut(CLIP, 8, PIECE)],
    [here, set(CLIP, () => ({ gainDb: -3 }))],
    [there, fade(CLIP, PIECE)],
    [here, undo],
  ];
  for (const [device, step] of steps) {
    step(device);
    bringInStep(devices);
  }
  // The state from before the level was changed has no crossfade. Put back as a whole, it would
  // remove the other person's; just the level may go from -3 to 0.
  const { gainDb, crossfadeToNext } = findClip(service.snapshot, CLIP)!.audioState!;
  expect([service.snapshot.clips.length, gainDb, crossfadeToNext?.nextClipId]).toEqual([2, 0, PIECE]);
});

it("brings a crossfade back with a move that is undone after another person has made one where the clip lay since", () => {
  const { service, devices, here, there } = shareRecording();
  // The cuts leave CLIP at 0 to 8, PIECE at 8 to 12 and LAST at 12 to 16. Moved to 40, CLIP ends
  // at 48, where LAST is joined to it. Back at 0 it touches PIECE again, so the former crossfade
  // has to replace the one to LAST.
  const steps: (readonly [SyncedDevice, Step])[] = [
    [there, cut(CLIP, 8, PIECE)],
    [there, cut(PIECE, 4, LAST)],
    [here, fade(CLIP, PIECE)],
    [here, move(CLIP, 40)],
    [there, move(LAST, 48)],
    [there, fade(CLIP, LAST)],
    [here, undo],
  ];
  for (const [device, step] of steps) {
    step(device);
    bringInStep(devices);
  }
  expect(findClip(service.snapshot, CLIP)?.audioState?.crossfadeToNext?.nextClipId).toBe(PIECE);
});

it("leaves out a crossfade that was taken away after the last of the agent's turn was undone, when the rest is", () => {
  const { seed, store, service, devices, here, there } = shareRecording();
  const setCrossfade = (crossfadeToNext?: AudioClipStateV1["crossfadeToNext"]) =>
    set(CLIP, () => ({ crossfadeToNext }));
  const steps: (readonly [SyncedDevice, Step])[] = [
    [here, cut(CLIP, 8, PIECE)],
    [here, setCrossfade({ nextClipId: PIECE, durationSeconds: 1 })],
    [there, set(PIECE, () => ({ gainDb: -3 }))],
    [here, set(CLIP, () => ({ gainDb: -6 }))],
    [here, move(PIECE, 40)],
    [here, undo],
    [here, setCrossfade()],
  ];
  for (const [device, step] of steps) {
    step(device);
    bringInStep(devices);
  }
  // The move of PIECE, undone already, and before it the level of CLIP.
  const canonicalReceiptReferences = [here.edits[3]!, here.edits[2]!];
  const request = { projectId: seed.projectId, clientOpId: testId(999), canonicalReceiptReferences };
  revertAgentMutations(store, { ...request, mode: "guarded" });
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.audioState).toMatchObject({ gainDb: 0 });
  // The state from before the level was changed still had the crossfade. It was taken away later,
  // so taking back the level must not return it.
  expect(findClip(service.snapshot, CLIP)!.audioState!.crossfadeToNext).toBeUndefined();
});

it("undoes a move to where the other person's clip had been, too, once that person has undone theirs", () => {
  const { service, devices, here, there } = shareRecording();
  // Both people move the clip to 40, so the place alone doesn't tell whose move put it there. The
  // undo here can't move it away from 64, but has to count: the last undo must lead to 0, not stop
  // at 40.
  const steps: (readonly [SyncedDevice, Step])[] = [
    [there, move(CLIP, 40)],
    [there, undo],
    [here, move(CLIP, 40)],
    [there, move(CLIP, 64)],
    [here, () => here.takeBack("undo")],
    [there, undo],
  ];
  for (const [device, step] of steps) {
    step(device);
    bringInStep(devices);
  }
  expect(findClip(service.snapshot, CLIP)!.startBeat).toBe(0);
});

it("does a move again whose undo couldn't change anything until the other person had undone, too", () => {
  const { service, devices, here, there } = shareRecording();
  move(CLIP, 40)(here);
  bringInStep(devices);
  move(CLIP, 64)(there);
  bringInStep(devices);
  for (const device of [here, there]) {
    device.takeBack("undo");
    bringInStep(devices);
  }
  // The two undos have brought the clip to 0, though the one made here moved nothing at the time.
  // Its redo still has to make the move to 40 again.
  here.takeBack("redo");
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.startBeat).toBe(40);
});

it("leaves a move that was undone and done again while neither could change anything, once the other person undoes theirs", () => {
  const { service, devices, here, there } = shareRecording();
  move(CLIP, 40)(here);
  bringInStep(devices);
  move(CLIP, 64)(there);
  // With the clip at 64, neither the undo nor the redo shows. The redo cancels the undo, so the
  // move counts again and the clip goes to 40 later, not to 0.
  for (const direction of ["undo", "redo"] as const) {
    bringInStep(devices);
    here.takeBack(direction);
  }
  bringInStep(devices);
  undo(there);
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.startBeat).toBe(40);
});

it("counts both moves as undone whose undos couldn't change anything, and waited together", () => {
  const { seed, service, devices, here, there } = shareRecording();
  for (const startBeat of [40, 64]) move(CLIP, startBeat)(here);
  bringInStep(devices);
  move(CLIP, 88)(there);
  bringInStep(devices);
  // If just one of these two counted, the clip would come to 64 or 40 once the 88 is undone.
  for (let undone = 0; undone < 2; undone += 1) here.takeBack("undo");
  bringInStep(devices);
  undo(there);
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.startBeat).toBe(seed.clips[0]!.startBeat);
});

it("leaves what the agent has done since a move whose undo can't change anything", () => {
  const { service, store, devices, here, there } = shareRecording();
  const setGain = (gainDb: number) => set(CLIP, () => ({ gainDb }));
  move(CLIP, 40)(here);
  const audioState = { ...clipOf(here, CLIP).audioState!, gainDb: -6 };
  const ops = [{ type: "clip.update", clipId: CLIP, patch: { audioState } }] as const;
  const { projectId } = service.snapshot;
  // Made through the repository as an edit of its own, after the move and on the same clip.
  // Undoing the move must not count it as taken back, so -6 has to show once the other person's -3
  // is undone.
  applyLocalMutation(store, { projectId, clientOpId: "agent", ops, guardPolicy: "latest" });
  bringInStep(devices);
  for (const step of [move(CLIP, 64), setGain(-3)]) step(there);
  bringInStep(devices);
  here.takeBack("undo");
  bringInStep(devices);
  undo(there);
  bringInStep(devices);
  expect(findClip(service.snapshot, CLIP)!.audioState!.gainDb).toBe(-6);
});

it("keeps the second person's move when the third undoes theirs, and the first one's undo couldn't change anything before", () => {
  const { seed, service, devices } = shareRecording(3);
  for (const [index, device] of devices.entries()) {
    move(CLIP, 40 + 20 * index)(device);
    bringInStep(devices);
  }
  // The moves to 40, 60 and 80 lie on top of each other. The first person's undo leaves 80, the
  // third's uncovers 60. The second's would uncover 40, but that is undone already, so the clip
  // goes to 0.
  const places = [0, 2, 1].map((index) => {
    devices[index]!.takeBack("undo");
    bringInStep(devices);
    return findClip(service.snapshot, CLIP)!.startBeat;
  });
  expect(places).toEqual([80, 60, seed.clips[0]!.startBeat]);
});

it.each([
  ["", []],
  [" and one has undone and redone it before", ["undo", "redo"]],
] as const)(
  "keeps the first person's note when the others undo theirs, though two had found the same notes%s",
  (_, before) => {
    const { service, devices } = connectDevices(
      Array.from({ length: 3 }, openTestStore),
      testSnapshot({ clips: [verse] }),
    );
    const { ravoscript } = verse;
    // The third person puts the first text back and so deletes A4; the first person then finds the
    // same notes as the second had. Once both others have undone, A4 must stay away, though its
    // deletion is undone, and F4 must stay. The order of the lines doesn't matter.
    const steps: (readonly [index: number, step: Step])[] = [
      [1, write(CLIP, "N: A4 @1:3 → 1")],
      ...before.map((direction): [number, Step] => [1, (device) => device.takeBack(direction)]),
      [2, (device) => device.edit([{ type: "clip.content.replace", clipId: CLIP, ravoscript }], "latest")],
      [0, write(CLIP, "N: F4 @2:1 → 1")],
      [1, (device) => device.takeBack("undo")],
      [2, (device) => device.takeBack("undo")],
    ];
    for (const [index, step] of steps) {
      step(devices[index]!);
      bringInStep(devices);
    }
    const notes = findClip(service.snapshot, CLIP)!.ravoscript.split("\n");
    expect(notes.toSorted()).toEqual([...ravoscript.split("\n"), "N: F4 @2:1 → 1"].toSorted());
  },
);

it("leaves the agent's note away that was deleted before its turn was undone, once the deletion is undone, too", () => {
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const { ravoscript } = verse;
  // The revert finds A4 gone already, but has to count all the same. Otherwise undoing the
  // deletion would put the note back in.
  const steps: (readonly [index: number, step: Step])[] = [
    [0, write(CLIP, "N: A4 @1:3 → 1")],
    [1, (device) => device.edit([{ type: "clip.content.replace", clipId: CLIP, ravoscript }], "latest")],
    [0, (device) => device.revert(0, "guarded")],
    [1, (device) => device.takeBack("undo")],
  ];
  for (const [index, step] of steps) {
    step(devices[index]!);
    bringInStep(devices);
  }
  expect(findClip(service.snapshot, CLIP)!.ravoscript).toBe(ravoscript);
});

it("takes the agent's notes also out of the part that another person has cut off after writing there", () => {
  const { service, devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const steps: (readonly [index: number, step: Step])[] = [
    [0, write(CLIP, "N: A4 @1:3 → 1")],
    [1, write(CLIP, "N: B4 @1:4 → 1")],
    [1, cut(CLIP, 8, PIECE)],
    [0, (device) => device.revert(0, "guarded")],
  ];
  for (const [index, step] of steps) {
    step(devices[index]!);
    bringInStep(devices);
  }
  // Both parts have the whole text after the cut, so A4 has to go out of both, and B4 stays in
  // both.
  const left = [...verse.ravoscript.split("\n"), "N: B4 @1:4 → 1"].toSorted();
  for (const id of [CLIP, PIECE]) {
    const notes = findClip(service.snapshot, id)!.ravoscript.split("\n").filter(Boolean);
    expect(notes.toSorted()).toEqual(left);
  }
  // The first undo joins the parts, the second takes B4 out. Neither may bring A4 back from the
  // text as it was when these edits were made.
  for (const _ of ["cut", "note"]) {
    devices[1]!.takeBack("undo");
    bringInStep(devices);
  }
  expect(service.snapshot.clips).toHaveLength(1);
  expect(findClip(service.snapshot, CLIP)!.ravoscript.trim()).toBe(verse.ravoscript);
});

it("tells who undoes a lane that has become part of another person's: the undo would go on to the edit before", () => {
  const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse] }));
  const target = { kind: "track", trackId: TRACK_ID, param: "volume" } as const;
  // Both devices create a lane for the same volume without a sync between, so the two meet on the
  // service.
  for (const [index, device] of devices.entries()) {
    const lane = { id: testId(70 + index), trackId: TRACK_ID, target, points: [{ timeBeats: 0, value: 0 }] };
    device.edit([{ type: "automation.lane.create", lane }]);
  }
  bringInStep(devices);
  // The first device's undo reports 0 as usual. The second's lane is part of the other by now, and
  // its undo has to report 1 instead of passing over that in silence.
  expect(devices.map((device) => device.takeBack("undo"))).toEqual([0, 1]);
});
