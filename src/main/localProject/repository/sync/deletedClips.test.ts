/*
 * Checks that work done on one device survives when another device deletes, replaces, moves or
 * cuts the same clips and tracks. Many tests drive a single store: edit adds a pending local
 * entry, catchUp brings in operations of others beneath it, and the resulting clips are compared
 * by name and notes. Others let two devices exchange edits through one service until they are in
 * step, which also covers undo and redo. Where the pending work can't be applied, a conflict stays
 * open until resolveConflict is asked to keep the local side.
 */
import {
  confirmedRevision,
  type EngineProjectSnapshot,
  entityVersion,
  type ProjectOperation,
} from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { HostedService } from "../../testing/hostedService.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { catchUp, edit, present, sentTypes } from "../../testing/otherDevice.ts";
import { PROJECT_ID, TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { bringInStep, connectDevices, SyncedDevice } from "../../testing/syncedDevice.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { seedProjectState } from "../projectSeed.ts";
import type { LocalProjectStore } from "../store.ts";
import { resolveConflict } from "./conflictResolution.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";

/**
 * One note on each of the beats 0 to 3 of the clip, so a cut at beat 2 lies between D and E. The
 * cast is needed because map yields an array of unknown length.
 */
const [C, D, E, G] = ["C4 @1:1", "D4 @1:2", "E4 @1:3", "G4 @1:4"].map((note) => `N: ${note} → 1`) as [
  string,
  string,
  string,
  string,
];
/**
 * Verse lies at beats 0 to 4 and Other at 8 to 12, so beats 4 to 8 and those from 12 are free for
 * clips that the tests move or add.
 */
const clip = testClip({ name: "Verse", ravoscript: C });
const other = testClip({ id: testId(4), name: "Other", startBeat: 8 });
const openSong = () => openSeededStore("cloud_backed", testSnapshot({ clips: [clip, other] }));

/**
 * Replaces the whole text of the clip. write(C, D) adds D only because C was there before, and
 * write() without notes empties the clip.
 */
const write = (...notes: string[]): ProjectOperation => ({
  type: "clip.update",
  clipId: clip.id,
  patch: { ravoscript: notes.join("\n") },
});
const deleteClip = { type: "clip.delete", clipId: clip.id } as const;
const deleteTrack = { type: "track.delete", trackId: TRACK_ID } as const;
/** As an undo makes it again. */
const content = { id: clip.id, trackId: TRACK_ID, name: clip.name, ravoscript: C, startBeat: 0, lengthBeats: 4 };
/**
 * Has the id of the deleted clip, so it is that clip coming back and not a new one.
 */
const createClip = { type: "clip.create", clip: content } as const;

/** Each clip's notes, in order. */
const notes = (store: LocalProjectStore) =>
  Object.fromEntries(
    present(store).clips.map(({ name, ravoscript }) => [name, ravoscript.split("\n").filter(Boolean).sort()]),
  );

describe("notes in a clip that another device has deleted", () => {
  it("bring it back, with those of the others", () => {
    const store = openSong();
    edit(store, "move", { type: "clip.move", clipId: clip.id, startBeat: 4 });
    edit(store, "D", write(C, D));
    // This text has no D, while the next one from here has the notes of both. Neither side's text
    // can simply replace the other's.
    catchUp(store, write(C, G));
    edit(store, "E", write(C, D, E, G));
    const outcome = catchUp(store, deleteClip);
    expect(outcome).toMatchObject({ returnedClips: [{ id: clip.id, name: "Verse" }] });
    expect(outcome).not.toHaveProperty("droppedOperations");
    expect(notes(store)).toEqual({ Other: [], Verse: [C, D, E, G] });
    expect(present(store).clips).toContainEqual(expect.objectContaining({ id: clip.id, startBeat: 4 }));
    // It is told once, and what others write in the meantime stays.
    expect(catchUp(store, { type: "project.update", updates: { tempo: 90 } })).not.toHaveProperty("returnedClips");
    // The further catch-up applies the pending edits once more, while the clip is still deleted
    // for the others. The notes have to come out the same.
    expect(notes(store)).toEqual({ Other: [], Verse: [C, D, E, G] });
  });

  it("bring it back as the others had it last, also when they had taken notes out of it just before", () => {
    const store = openSong();
    edit(store, "D", write(C, D));
    // Two entries of the others, at revisions 6 and 7, arrive in a single catch-up: the first
    // empties the clip, the second deletes it.
    const [before, after] = [write(), deleteClip].map((op, index) => {
      return { revision: confirmedRevision(6 + index), ops: [op], source: "http" } as const;
    });
    applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations: [before!, after!] });
    // The others took C out before they deleted the clip, so bringing it back must not revive
    // that. Only D, written here, is added to the empty text.
    expect(notes(store)).toEqual({ Other: [], Verse: [D] });
  });

  it("bring back its track as well, and no other clip of that", () => {
    const store = openSong();
    edit(store, "D", write(C, D));
    expect(catchUp(store, deleteTrack)).toMatchObject({ returnedTracks: [{ id: TRACK_ID }] });
    // Deleting the track took both clips. Verse returns for D; Other has nothing from here and
    // stays away.
    expect(notes(store)).toEqual({ Verse: [C, D] });
  });

  it("go into it when it is back by another way, too", () => {
    const store = openSong();
    edit(store, "D", write(C, D));
    catchUp(store, deleteClip);
    // The pending entry now has to make the clip before it can write in it. Once the clip is there
    // again by others' hands, the creation is left out, as the id would otherwise be made twice.
    expect(sentTypes(store, "D")).toEqual(["clip.create", "clip.update"]);
    // Its deletion was undone, or somebody else's notes have brought it back.
    expect(catchUp(store, createClip, write(C, G))).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Other: [], Verse: [C, D, G] });
    expect(sentTypes(store, "D")).toEqual(["clip.update"]);
  });

  it("keep those of the others while both go on elsewhere, and in another meter", () => {
    const store = openSong();
    const writeOther = (...texts: string[]) => ({ ...write(...texts), clipId: other.id }) as ProjectOperation;
    edit(store, "D", write(C, D));
    catchUp(store, write(C, "N: A4 @2:1 → 1"));
    catchUp(store, deleteClip);
    edit(store, "E", writeOther(E));
    catchUp(store, writeOther(G));
    catchUp(store, { type: "project.update", updates: { timeSignature: "3/4" } });
    expect(notes(store)).toEqual({ Other: [E, G], Verse: ["N: A4 @2:2 → 1", C, D] });
  });

  it("ask where to go when something else has taken its place", () => {
    const store = openSong();
    edit(store, "D", write(C, D));
    catchUp(store, write(C, E));
    // Lies at beats 0 to 4 like the deleted clip but has an id of its own, so Verse has no free
    // place to come back to.
    const inItsPlace = { ...createClip, clip: { ...content, id: testId(60), name: "New", ravoscript: G } };
    expect(catchUp(store, deleteClip, inItsPlace)).toHaveProperty("replayConflict");
    const request = { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" } as const;
    expect(resolveConflict(store, request)).not.toHaveProperty("droppedOperations");
    // Verse returns with E, which the others had written before the deletion, as well as D from
    // here. New keeps its own notes.
    expect(notes(store)).toEqual({ Other: [], New: [G], Verse: [C, D, E] });
  });

  it("don't bring back what was only moved, or was deleted here as well", () => {
    const store = openSong();
    edit(store, "move", { type: "clip.move", clipId: clip.id, startBeat: 4 });
    edit(store, "D", { ...write(C, D), clipId: other.id } as ProjectOperation);
    edit(store, "delete", { type: "clip.delete", clipId: other.id });
    // Verse was only moved here, which is no reason to bring it back. Other got notes here but was
    // then deleted here too, so both sides agree on its end.
    const outcome = catchUp(store, deleteClip, { type: "clip.delete", clipId: other.id });
    expect(outcome).not.toHaveProperty("returnedClips");
    expect(notes(store)).toEqual({});
  });

  it("are undone one by one when several went together, also again after a redo", () => {
    const song = testSnapshot({ tracks: [testTrack()], clips: [clip] });
    const [here, there] = connectDevices([openTestStore(), openTestStore()], song).devices as [
      SyncedDevice,
      SyncedDevice,
    ];
    // Compares the lines unsorted and doesn't go by name, so a second clip or a changed order of
    // the notes would fail.
    const expectNotes = (...expected: string[]) => {
      bringInStep([there, here]);
      expect(here.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript.split("\n"))).toEqual([expected]);
    };
    there.edit([write(C, D)], "latest");
    expectNotes(C, D);
    there.edit([deleteClip], "latest");
    // This device hasn't heard of the deletion yet. Its two edits add one note each, and each has
    // to stay a step of its own for undo.
    here.goOnWith([write(C, D, E)], "drawn");
    here.goOnWith([write(C, D, E, G)], "drawn");
    expectNotes(C, D, E, G);
    // Two undos take back G and then E, down to the C and D that the other device had written; the
    // clip itself must stay. After the redos the same has to work a second time, and the break
    // ends the test there.
    for (const turn of [1, 2]) {
      here.takeBack("undo");
      expectNotes(C, D, E);
      here.takeBack("undo");
      expectNotes(C, D);
      if (turn === 2) break;
      here.takeBack("redo");
      here.takeBack("redo");
      expectNotes(C, D, E, G);
    }
  });
});

describe("a recording that was moved here", () => {
  // Given to bringInStep as decide, so that the test fails where a device would have to ask the
  // user.
  const expectNoQuestion = ({ isInConflict }: SyncedDevice) => expect(isInConflict).toBe(false);
  const kind = { trackKind: "audio" } as const;
  const tracks = [testTrack(kind), testTrack({ id: testId(5), name: "Other", orderIndex: 1, ...kind })];
  const recording = testAudioClip(8);
  const asset = testAsset(8, { durationSeconds: 4 });
  // Has the sound window of the recording and begins at the same beat, so it takes the whole
  // former place. No length is given here; the tests below expect 8 beats.
  const take = {
    id: testId(60),
    trackId: TRACK_ID,
    name: "Take",
    startBeat: 0,
    asset,
    audioState: recording.audioState!,
  };

  // The first case leaves the place in time, the second stays at beat 0 but on another track. In
  // both the take and the moved recording have room beside each other.
  it.each([
    ["later", { type: "clip.move", clipId: recording.id, startBeat: 100 }, [TRACK_ID, 100]],
    ["to another track", { type: "clip.update", clipId: recording.id, patch: { trackId: testId(5) } }, [testId(5), 0]],
  ] as const)("%s is kept when another device has recorded over all of its former place", (_, move, moved) => {
    const { devices } = connectDevices(
      [openTestStore(), openTestStore()],
      testSnapshot({ tracks, clips: [recording] }),
    );
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    here.edit([move], "latest");
    // Recording over a clip is a single edit that deletes the old one and creates the take, so one
    // undo later reverses both.
    there.edit(
      [
        { type: "clip.delete", clipId: recording.id },
        { type: "clip.create", clip: take },
      ],
      "latest",
    );
    const expectPlaces = (places: Record<string, readonly unknown[]>) => {
      bringInStep([there, here]);
      for (const { state } of devices) {
        const found = state.workingSnapshot.clips.map(({ id, trackId, startBeat }) => [id, [trackId, startBeat]]);
        expect(Object.fromEntries(found)).toEqual(places);
      }
    };
    expectPlaces({ [take.id]: [TRACK_ID, 0], [recording.id]: moved });
    expect(here.news).toContainEqual(expect.objectContaining({ returnedClips: [{ id: recording.id, name: "Clip" }] }));
    // Its former place is taken.
    expect(here.takeBack("undo")).toBe(1);
    // Undoing the move would put the recording under the take, so nothing changes while that lies
    // there.
    expectPlaces({ [take.id]: [TRACK_ID, 0], [recording.id]: moved });
    there.takeBack("undo");
    // The take is gone and the recording is there just once: taking back its deletion must not add
    // it again at beat 0.
    expectPlaces({ [recording.id]: moved });
  });

  // Nudged, the recording lies at 4 to 12 and still meets the take. Cut at 2 and 5, it is in
  // pieces of 2, 3 and 3 beats of which only the first is moved; the others follow to 100 + 2 and
  // 100 + 5.
  it.each([
    ["nudged", [{ type: "clip.move", clipId: recording.id, startBeat: 4 }], { [recording.id]: [100, 8] }],
    [
      "cut",
      [
        { type: "clip.split", clipId: recording.id, splitBeat: 2, createdClipId: testId(70) },
        { type: "clip.split", clipId: testId(70), splitBeat: 5, createdClipId: testId(71) },
      ],
      // What was cut off has stayed where the take is now, and comes along.
      { [recording.id]: [100, 2], [testId(70)]: [102, 3], [testId(71)]: [105, 3] },
    ],
  ] as const)("is kept also when it was %s in its former place first", (_, first, places) => {
    const project = testSnapshot({ tracks, clips: [recording] });
    const [here, there] = connectDevices([openTestStore(), openTestStore()], project).devices as [
      SyncedDevice,
      SyncedDevice,
    ];
    // Each operation is an entry of its own, so what was done in the former place is pending apart
    // from the move to 100.
    for (const op of first) here.edit([op], "latest");
    here.edit([{ type: "clip.move", clipId: recording.id, startBeat: 100 }], "latest");
    there.edit(
      [
        { type: "clip.delete", clipId: recording.id },
        { type: "clip.create", clip: take },
      ],
      "latest",
    );
    bringInStep([there, here], { decide: expectNoQuestion });
    const found = there.state.workingSnapshot.clips.map(({ id, startBeat, lengthBeats }) => [
      id,
      [startBeat, lengthBeats],
    ]);
    expect(Object.fromEntries(found)).toEqual({ [take.id]: [0, 8], ...places });
  });

  // The recording is cut at 4 and only the listed parts are moved. Other begins at 94, so the
  // front part fits exactly at 90 to 94, where the whole recording of 8 beats would not.
  it.each([
    ["its beginning, right before another clip", [recording.id], { [recording.id]: [90, 4] }],
    ["its end", [testId(70)], { [testId(70)]: [90, 4] }],
    ["both", [recording.id, testId(70)], { [recording.id]: [90, 4], [testId(70)]: [110, 4] }],
  ] as const)("is kept in parts where only these were moved: %s", (_, moved, places) => {
    const other = testAudioClip(8, { id: testId(61), name: "Other", startBeat: 94 });
    const project = testSnapshot({ tracks, clips: [recording, other] });
    const { devices } = connectDevices([openTestStore(), openTestStore()], project);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    here.edit([{ type: "clip.split", clipId: recording.id, splitBeat: 4, createdClipId: testId(70) }], "latest");
    for (const clipId of moved) here.edit([{ type: "clip.move", clipId, startBeat: places[clipId]![0] }], "latest");
    // The same window as the take above but another asset, so its sound isn't that of the
    // recording.
    const clip = { ...take, asset: testAsset(9, { durationSeconds: 4 }) };
    const room = { type: "clip.delete", clipId: recording.id } as const;
    there.edit([room, { type: "clip.create", clip }], "latest");
    const expectPlaces = () => {
      bringInStep([there, here], { decide: expectNoQuestion });
      const { clips } = there.state.workingSnapshot;
      const found = clips.map(({ id, startBeat, lengthBeats }) => [id, [startBeat, lengthBeats]]);
      // A part that was not moved must be missing: with only the end moved, the beginning stays
      // deleted, and just the take, Other and the piece at 90 are left.
      expect(Object.fromEntries(found)).toEqual({ [take.id]: [0, 8], [other.id]: [94, 8], ...places });
    };
    expectPlaces();
    // Their former place is taken, and there is nothing that the parts could be joined to.
    while (here.nextStep("undo")) here.takeBack("undo");
    expectPlaces();
  });

  it("is kept in part where its end was cut off and moved to a new track, also when all of that is undone", () => {
    const project = testSnapshot({ tracks: [testTrack(kind)], clips: [recording] });
    const { devices } = connectDevices([openTestStore(), openTestStore()], project);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const track = { id: testId(5), name: "New", orderIndex: 1, ...kind };
    here.edit([{ type: "clip.split", clipId: recording.id, splitBeat: 4, createdClipId: testId(70) }], "latest");
    here.edit([{ type: "track.create", track }], "latest");
    here.edit([{ type: "clip.update", clipId: testId(70), patch: { trackId: track.id } }], "latest");
    there.edit(
      [
        { type: "clip.delete", clipId: recording.id },
        { type: "clip.create", clip: take },
      ],
      "latest",
    );
    bringInStep([there, here], { decide: expectNoQuestion });
    // The new track was made by this device and never deleted, so it must not be reported as
    // returned.
    expect(here.news.flatMap(({ returnedTracks = [] }) => returnedTracks)).toEqual([]);
    while (here.nextStep("undo")) here.takeBack("undo");
    bringInStep([here, there]);
    const places = there.state.workingSnapshot.clips.map(({ id, trackId }) => [id, trackId]);
    // Undoing the transfer, the new track and the cut leaves the piece where it is, and so its
    // track too. The first track has only the take.
    expect(Object.fromEntries(places)).toEqual({ [take.id]: TRACK_ID, [testId(70)]: track.id });
  });

  it("goes back place by place where it was moved several times", () => {
    const project = testSnapshot({ tracks, clips: [recording] });
    const { devices } = connectDevices([openTestStore(), openTestStore()], project);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    for (const startBeat of [4, 50, 100]) here.edit([{ type: "clip.move", clipId: recording.id, startBeat }], "latest");
    there.edit(
      [
        { type: "clip.delete", clipId: recording.id },
        { type: "clip.create", clip: take },
      ],
      "latest",
    );
    // Each round checks the place before it undoes. The first undo leads from 100 to 50; the next
    // would lead to 4, where beats 4 to 12 meet the take at 0 to 8, so the recording stays at 50.
    for (const startBeat of [100, 50, 50]) {
      bringInStep([there, here]);
      expect(there.state.workingSnapshot.clips.find(({ id }) => id === recording.id)?.startBeat).toBe(startBeat);
      here.takeBack("undo");
    }
  });

  it("stays when its move is undone together with that of another one, whose former place is free", () => {
    const other = testAudioClip(9, { id: testId(61), name: "Other", startBeat: 20 });
    const clips = [recording, other];
    const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ tracks, clips }));
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    // One edit moves both by 100 beats: the recording from 0 to 100 and Other from 20 to 120.
    const moves = clips.map(({ id: clipId, startBeat }) => ({ clipId, startBeat: startBeat + 100 }));
    here.edit(
      moves.map((move) => ({ type: "clip.move", ...move })),
      "latest",
    );
    there.edit(
      [
        { type: "clip.delete", clipId: recording.id },
        { type: "clip.create", clip: take },
      ],
      "latest",
    );
    bringInStep([there, here]);
    // Undo and redo carry out the part of the edit that is possible. Other goes to 20 and back to
    // 120, while the recording stays at 100 each time because the take has its former place.
    for (const [direction, place] of [
      ["undo", 20],
      ["redo", 120],
      ["undo", 20],
    ] as const) {
      here.takeBack(direction);
      bringInStep([here, there]);
      for (const { state } of devices) {
        const places = Object.fromEntries(state.workingSnapshot.clips.map(({ id, startBeat }) => [id, startBeat]));
        expect(places).toEqual({ [take.id]: 0, [recording.id]: 100, [other.id]: place });
      }
    }
  });
});

describe("notes that another device has written in what was deleted here", () => {
  it("keep the clip", () => {
    const store = openSong();
    edit(store, "delete", deleteClip, { type: "clip.delete", clipId: other.id });
    // The deletion here is still pending as G arrives, and it gives way for Verse only. Other,
    // deleted in the same edit, has got nothing new and stays deleted.
    expect(catchUp(store, write(C, G))).toMatchObject({ keptClips: [{ id: clip.id, name: "Verse" }] });
    expect(notes(store)).toEqual({ Verse: [C, G] });
    // A second change is merged in as well, but the user isn't told again that the clip was kept.
    expect(catchUp(store, write(C, G, E))).not.toHaveProperty("keptClips");
    expect(notes(store)).toEqual({ Verse: [C, E, G] });
  });

  it("keep the track with that clip", () => {
    const store = openSong();
    edit(store, "delete", deleteTrack);
    expect(catchUp(store, write(C, G))).toMatchObject({ keptTracks: [{ id: TRACK_ID }] });
    // The track is kept for Verse alone; Other was deleted with it and doesn't return.
    expect(notes(store)).toEqual({ Verse: [C, G] });
  });

  it("stay when the deletion has been undone by then", () => {
    const store = openSong();
    edit(store, "delete", deleteClip);
    // The clip made again has the text from before, just C. G has to reach it past the deletion
    // and the undo, both still pending.
    edit(store, "undo", createClip);
    expect(catchUp(store, write(C, G))).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Other: [], Verse: [C, G] });
  });

  it("are all that keeps it: who takes notes away, changes the meter or moves it doesn't", () => {
    const store = openSong();
    edit(store, "delete", deleteClip);
    const meter: ProjectOperation = { type: "project.update", updates: { timeSignature: "3/4" } };
    // Emptying the text, a new meter and a move change the clip without adding a note, so the
    // deletion here holds and only Other is left.
    catchUp(store, write(), meter, { type: "clip.move", clipId: clip.id, startBeat: 20 });
    expect(notes(store)).toEqual({ Other: [] });
  });

  it("aren't those that were hidden behind its end already when somebody trims it", () => {
    const hidden = { ...clip, ravoscript: `${C}\nN: D4 @2:2 → 1` };
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [hidden] }));
    edit(store, "delete", deleteClip);
    expect(catchUp(store, { type: "clip.update", clipId: clip.id, patch: { lengthBeats: 3 } })).not.toHaveProperty(
      "keptClips",
    );
    expect(notes(store)).toEqual({});
  });
});

describe("a copy stays when another device deletes", () => {
  const copyId = testId(60);
  const inCopy: ProjectOperation = { type: "clip.update", clipId: copyId, patch: { ravoscript: `${C}\n${D}` } };
  // The last element lists what is expected besides Other and the copy. A duplicate can do without
  // its source, so Verse stays deleted; with the split, the clip that was cut returns too, with
  // its C.
  it.each<[string, ProjectOperation, rest: object]>([
    ["the clip", { type: "clip.duplicate", sourceClipId: clip.id, newClipId: copyId, startBeat: 16, name: "Copy" }, {}],
    [
      "the clip that it was cut from, and brings that back",
      { type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: copyId, rightClipName: "Copy" },
      { Verse: [C] },
    ],
  ])("%s", (_, copying, rest) => {
    const store = openSong();
    edit(store, "copy", copying);
    edit(store, "write", inCopy);
    expect(catchUp(store, deleteClip)).not.toHaveProperty("droppedOperations");
    expect(notes(store)).toEqual({ Other: [], Copy: [C, D], ...rest });
  });

  it.each<[string, ProjectOperation]>([
    ["one clip of the track", deleteClip],
    ["the track", deleteTrack],
  ])("%s", (_, remote) => {
    const store = openSong();
    // Names the copy of each clip in advance, so the write that follows can address a clip which
    // the copying edit creates.
    const clipIds = { [clip.id]: copyId, [other.id]: testId(61) };
    edit(store, "copy", { type: "track.duplicate", sourceTrackId: TRACK_ID, newTrackId: testId(62), clipIds });
    edit(store, "write", inCopy);
    expect(catchUp(store, remote)).not.toHaveProperty("droppedOperations");
    const copied = present(store).clips.filter(({ trackId }) => trackId === testId(62));
    // Both copies are there although only one was written in: deleting the originals must not
    // reach into the copied track.
    expect(copied).toMatchObject([{ name: "Verse", ravoscript: `${C}\n${D}` }, { name: "Other" }]);
  });
});

it("a copied track stays as it was made when others write in its original before that is deleted here", () => {
  const store = openSong();
  const copyTrackId = testId(62);
  const clipIds = { [clip.id]: testId(60), [other.id]: testId(61) };
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: TRACK_ID, newTrackId: copyTrackId, clipIds });
  catchUp(store, write(C, G));
  edit(store, "delete", deleteTrack);
  // By this catch-up the pending edits run again on a track in which Verse has got G and New was
  // added. The copy was made before either, so it still has just the empty Other and the C of
  // Verse.
  catchUp(store, { ...createClip, clip: { ...content, id: testId(63), name: "New", startBeat: 20 } });
  const copied = present(store).clips.filter(({ trackId }) => trackId === copyTrackId);
  expect(copied.map(({ ravoscript }) => ravoscript).sort()).toEqual(["", C]);
});

it("keeps what others have written in a track that was deleted here and is back", () => {
  const store = openSong();
  const track = present(store).tracks[0]!;
  edit(store, "delete", deleteTrack);
  // One edit restores the track and both clips under their old ids, as an undo would. The texts
  // are those from before the deletion, so G has to be added to Verse.
  edit(store, "undo", { type: "track.create", track: { id: track.id, name: track.name } }, createClip, {
    type: "clip.create",
    clip: { ...content, id: other.id, name: "Other", ravoscript: "", startBeat: 8 },
  });
  catchUp(store, write(C, G));
  expect(notes(store)).toEqual({ Other: [], Verse: [C, G] });
});

interface OpenDevice {
  readonly store: LocalProjectStore;
  readonly device: SyncedDevice;
}

function openDevices(
  seed: EngineProjectSnapshot = testSnapshot({ clips: [clip, other] }),
): readonly [mine: OpenDevice, theirs: OpenDevice] {
  // Both devices use this one service but have a store each, filled from the same seed.
  const service = new HostedService(seed);
  const open = (name: string): OpenDevice => {
    const store = openTestStore();
    seedProjectState(store, seed);
    return { store, device: new SyncedDevice(name, store, service) };
  };
  return [open("mine"), open("theirs")];
}

/**
 * Handles one exchange. A device with several pending edits needs several calls, so callers repeat
 * it by count or until the device is in step.
 */
function send({ device }: OpenDevice): void {
  device.send();
  device.receive();
}

it.each([deleteTrack, deleteClip])("keeps what both devices deleted, and one took back: $type", (deletion) => {
  const [mine, theirs] = openDevices();
  for (const operation of [write(C, D), deletion]) mine.device.edit([operation], "latest");
  mine.device.takeBack("undo");
  // Their deletion is sent first, so the service has it before it learns of the edits here. The
  // undo made here still has to win over both deletions.
  theirs.device.edit([deletion], "latest");
  send(theirs);
  mine.device.catchUp();
  expect(mine.device.isInConflict).toBe(false);
  while (!mine.device.isInStep) send(mine);
  theirs.device.catchUp();
  for (const { store } of [mine, theirs]) expect(notes(store)).toEqual({ Other: [], Verse: [C, D] });
});

it.each([deleteTrack, deleteClip])("keeps what is back while its deletion waits for a decision: $type", (deletion) => {
  const [mine, theirs] = openDevices();
  // The expected version ties the deletion to an unchanged target. Their renaming therefore leads
  // to a conflict instead of a deletion, in both rounds.
  mine.device.edit([{ ...deletion, expectedVersion: entityVersion(1) }]);
  // In the first round the deletion is undone and notes are written while the question is open.
  // The second renames clip and track once more and has to find the conflict again. It ends on
  // Verse, the name under which the notes are looked up.
  for (const name of ["Theirs", "Verse"]) {
    theirs.device.edit([{ type: "clip.update", clipId: clip.id, patch: { name } }], "latest");
    theirs.device.edit([{ type: "track.update", trackId: TRACK_ID, updates: { name } }], "latest");
    for (let sent = 0; sent < 2; sent += 1) send(theirs);
    mine.device.catchUp();
    expect(mine.device.isInConflict).toBe(true);
    if (name === "Verse") continue;
    mine.device.takeBack("undo");
    mine.device.edit([write(C, D)], "latest");
  }
  expect(mine.device.keepLocal().status).toBe("resolved");
  expect(notes(mine.store)).toEqual({ Other: [], Verse: [C, D] });
});

it.each([deleteTrack, deleteClip])("keeps the notes of both devices that bring something back: $type", (deletion) => {
  const [mine, theirs] = openDevices();
  theirs.device.edit([write(C, G)], "latest");
  for (const operation of [write(C, D), deletion]) {
    mine.device.edit([operation], "latest");
    send(mine);
  }
  mine.device.takeBack("undo");
  // They learn of D and the deletion while G is still unsent, so G brings the clip back on their
  // side. The undo here, unsent too, brings it back as well, and both returns have to end in one
  // clip.
  theirs.device.catchUp();
  send(theirs);
  mine.device.catchUp();
  expect(mine.device.isInConflict).toBe(false);
  send(mine);
  theirs.device.catchUp();
  for (const { store } of [mine, theirs]) expect(notes(store)).toEqual({ Other: [], Verse: [C, D, G] });
});

it("takes the clip that two devices make of an older track's own notes for one, also when it is deleted", () => {
  const [mine, theirs] = openDevices(testSnapshot({ tracks: [testTrack({ ravoscript: C })], clips: [] }));
  // Both devices make the clip on their own, under the same id and the same label, from the C that
  // the track itself held.
  for (const { device } of [mine, theirs]) device.edit([createClip], undefined, "first clip");
  mine.device.edit([write(C, D)], "latest");
  theirs.device.edit([write(C, G)], "latest");
  const exchange = () => {
    // Each device gets two turns, so that what one sends late still reaches the other. Three
    // exchanges a turn cover the two edits that each starts with.
    for (const each of [theirs, mine, theirs, mine]) {
      for (let sent = 0; sent < 3; sent += 1) send(each);
      each.device.catchUp();
    }
    expect([mine, theirs].map(({ device }) => device.isInStep)).toEqual([true, true]);
    return [mine, theirs].map(({ store }) => notes(store));
  };
  expect(exchange()).toEqual([{ Verse: [C, D, G] }, { Verse: [C, D, G] }]);
  theirs.device.edit([deleteClip], "latest");
  // D and G had reached both sides before the deletion, so they are no reason to bring the clip
  // back.
  expect(exchange()).toEqual([{}, {}]);
  // The track's own text is empty by now, so the old C doesn't turn up there again after the clip
  // is gone.
  expect(present(mine.store).tracks[0]?.ravoscript).toBe("");
});

it("keeps the first notes of a clip that was deleted here and is back, while others write elsewhere", () => {
  const store = openSong();
  const back = { ...content, id: other.id, name: "Other", startBeat: 8, ravoscript: D };
  edit(store, "write", { ...write(D), clipId: other.id } as ProjectOperation);
  edit(store, "delete", { ...deleteClip, clipId: other.id });
  edit(store, "undo", { type: "clip.create", clip: back });
  // This entry and G concern Verse alone. Merging them must not disturb Other, whose D is known
  // only from the entries made here.
  edit(store, "beside", write(C, E));
  catchUp(store, write(C, G));
  expect(notes(store)).toEqual({ Other: [D], Verse: [C, E, G] });
});

it("doesn't take a clip that others have put in the place of the deleted one for that", () => {
  const store = openSong();
  edit(store, "write", { ...write(D), clipId: other.id } as ProjectOperation);
  // Verse now lies at beats 8 to 12, exactly where the deleted Other was. The same place doesn't
  // make it the same clip, so D must not be written into it, and the user is asked.
  const inItsPlace: ProjectOperation = { type: "clip.move", clipId: clip.id, startBeat: 8 };
  expect(catchUp(store, { ...deleteClip, clipId: other.id }, inItsPlace)).toHaveProperty("replayConflict");
  expect(notes(store)).toEqual({ Other: [D], Verse: [C] });
});

describe("a clip that two devices cut", () => {
  const [mine, theirs] = [testId(60), testId(61)];
  // The name of the right half tells who cut it off, so the expectations can say whose piece has
  // survived.
  const cut = (splitBeat: number, id: string): ProjectOperation => {
    const rightClipName = id === mine ? "Mine" : "Theirs";
    return { type: "clip.split", clipId: clip.id, splitBeat, createdClipId: id, rightClipName };
  };
  const move = (clipId: string, startBeat: number): ProjectOperation => ({ type: "clip.move", clipId, startBeat });
  const writeIn = (clipId: string, ...lines: string[]) => ({ ...write(...lines), clipId }) as ProjectOperation;
  /** Where each plays which part of the notes, without the clip beside it. */
  const parts = (store: LocalProjectStore) =>
    present(store).clips.flatMap(({ id, name, startBeat, contentOffsetBeats: from, lengthBeats }) =>
      id === other.id ? [] : [[name, startBeat, from, from + lengthBeats]],
    );
  // In the form that parts gives: name, start beat, and the beats of the notes at which the clip
  // begins and ends.
  const front = (end: number) => ["Verse", 0, 0, end];

  // Two cuts at beat 2 make the same half, so only Theirs is left and takes over the move to 40
  // that was made for Mine. With their cut at 1, the one here falls into their piece: Theirs keeps
  // beats 1 to 2 and Mine has 2 to 4.
  it.each<[string, ProjectOperation[][], ProjectOperation[], unknown[]]>([
    ["in the same place", [[cut(2, mine)]], [cut(2, theirs)], [front(2), ["Theirs", 2, 2, 4]]],
    ["there, and moved here", [[cut(2, mine)], [move(mine, 40)]], [cut(2, theirs)], [front(2), ["Theirs", 40, 2, 4]]],
    [
      "there, and moved there, with notes from here",
      [[cut(2, mine)], [writeIn(mine, C, D)]],
      [cut(2, theirs), move(theirs, 40)],
      [front(2), ["Theirs", 40, 2, 4]],
    ],
    [
      "there before that, and moved here",
      [[cut(2, mine), move(mine, 40)]],
      [cut(1, theirs)],
      [front(1), ["Theirs", 1, 1, 2], ["Mine", 40, 2, 4]],
    ],
  ])("has each of its parts once: %s", (_, here, there, expected) => {
    const store = openSong();
    for (const [index, ops] of here.entries()) edit(store, `here ${index}`, ...ops);
    const outcome = catchUp(store, ...there);
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(outcome).not.toHaveProperty("droppedOperations");
    expect(parts(store)).toEqual(expected);
    // Later news has the pending edits applied again, and the piece must not be cut off a second
    // time by that.
    catchUp(store, { type: "project.update", updates: { tempo: 90 } });
    expect(parts(store)).toEqual(expected);
  });

  it.each([false, true])(
    "has each part of its sound once when others have moved it as well (before: %s)",
    (isBefore) => {
      const voice = testTrack({ id: testId(8), name: "Voice", trackKind: "audio" });
      const take = testAudioClip(1, { id: testId(9), name: "Take", trackId: voice.id });
      const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [voice], clips: [take] }));
      const cutTake = (splitBeat: number, id: string) =>
        ({ ...cut(splitBeat, id), clipId: take.id }) as ProjectOperation;
      edit(store, "cut", cutTake(10 / 3, mine));
      // The take is moved to 61/3 and cut 10/3 behind its beginning, the same place in the sound
      // as the cut here. Thirds have no exact binary form, so the two cuts can't be relied on to
      // be equal to the last bit.
      const there = [move(take.id, 61 / 3), cutTake(61 / 3 + 10 / 3, theirs)];
      // With isBefore the move arrives in a catch-up of its own, before their cut is known.
      for (const ops of isBefore ? there.map((op) => [op]) : [there]) catchUp(store, ...ops);
      expect(present(store).clips.map(({ name }) => name)).toEqual(["Take", "Theirs"]);
    },
  );

  it.each([false, true])("has the notes that others had written in it before, also after more of theirs", (isLater) => {
    const store = openSong();
    edit(store, "cut", cut(2, mine));
    edit(store, "move", move(mine, 40));
    // G was written before they cut, so both halves carry it in their text. Mine is given up for
    // Theirs, which has to have G too and go to 40, the place chosen here.
    catchUp(store, write(C, G), cut(2, theirs));
    if (isLater) catchUp(store, { type: "project.update", updates: { tempo: 90 } }, move(other.id, 20));
    expect(parts(store)).toEqual([front(2), ["Theirs", 40, 2, 4]]);
    expect(notes(store)).toEqual({ Other: [], Verse: [C, G], Theirs: [C, G] });
  });

  // At beat 1 the cuts differ and Mine is a piece of its own; at beat 2 they are the same and
  // Theirs stands for it. Either way the piece needs the notes that were in the clip when it was
  // cut here.
  it.each([
    [1, "Mine"],
    [2, "Theirs"],
  ])("keeps the notes that were written in it here before the cut, when others cut it at beat %d", (beat, name) => {
    const store = openSong();
    edit(store, "write", write(C, G));
    edit(store, "cut", cut(2, mine));
    expect(catchUp(store, cut(beat, theirs))).not.toHaveProperty("replayConflict");
    expect(notes(store)).toMatchObject({ Verse: [C, G], [name]: [C, G] });
    catchUp(store, { type: "project.update", updates: { tempo: 90 } }, move(other.id, 20));
    expect(notes(store)).toMatchObject({ Verse: [C, G], [name]: [C, G] });
  });

  it("leaves a copy of it alone that others have it followed by, and that begins where it was cut", () => {
    const store = openSong();
    catchUp(store, { ...write(C), clipId: other.id } as ProjectOperation);
    edit(store, "cut", cut(2, mine), move(mine, 40));
    edit(store, "write", { ...write(C, D), clipId: other.id } as ProjectOperation);
    // Other now starts at 10 with offset 2 and Verse goes to 8, so the notes of both would begin
    // at beat 8 and Other follows the shortened Verse like its right half. It was never cut off
    // it, though, so Mine stays a clip of its own and D stays in Other.
    const cutCopy = { startBeat: 10, lengthBeats: 2, contentOffsetBeats: 2 };
    const outcome = catchUp(
      store,
      { type: "clip.resize", clipId: clip.id, lengthBeats: 2 },
      { type: "clip.update", clipId: other.id, patch: cutCopy },
      move(clip.id, 8),
    );
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Other: [C, D], Verse: [C], Mine: [C] });
  });

  it.each([
    [clip.id, "latest"],
    [mine, "latest"],
    [mine, undefined],
  ] as const)("keeps the notes of one that was to go where others have put something: %s, %s", (id, guardPolicy) => {
    const [placed, written] = [move(id, 40), writeIn(id, C, D)];
    // The same work once as a single entry and once with the writing in a second one: the notes
    // have to survive whether or not they share an entry with the move that has no room.
    for (const entries of [[[cut(2, mine), placed, written]], [[cut(2, mine), placed], [written]]]) {
      const store = openSong();
      for (const [index, ops] of entries.entries()) {
        applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: `edit ${index}`, ops, guardPolicy });
      }
      const taken = { ...content, id: testId(62), name: "Taken", startBeat: 40 };
      expect(catchUp(store, cut(2, theirs), { type: "clip.create", clip: taken })).toHaveProperty("replayConflict");
      const request = { projectId: PROJECT_ID, action: "keep-local" } as const;
      // The plain key still leaves the conflict open, as 40 is taken; the forced one goes through.
      // Notes written in Mine are then looked up in Theirs, since both had cut at beat 2.
      expect(resolveConflict(store, { ...request, requestKey: "key" }).status).toBe("conflict");
      resolveConflict(store, { ...request, requestKey: "key:force" });
      expect(notes(store)[id === mine ? "Theirs" : "Verse"]).toEqual([C, D]);
    }
  });

  it("puts together what both write in their half", () => {
    const store = openSong();
    edit(store, "cut", cut(2, mine));
    edit(store, "write", writeIn(mine, C, D));
    catchUp(store, cut(2, theirs));
    expect(notes(store)).toEqual({ Other: [], Verse: [C], Theirs: [C, D] });
    // E is written in Theirs under its own id, while the pending edits here still name Mine. The
    // notes of both have to meet in that half, and none of them in Verse.
    expect(catchUp(store, writeIn(theirs, C, E))).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Other: [], Verse: [C], Theirs: [C, D, E] });
  });
});

it("keeps the notes of a new clip that was to go where others have put something", () => {
  const store = openSong();
  const id = testId(62);
  edit(store, "make", { type: "clip.create", clip: { ...content, id, name: "New", startBeat: 20 } });
  // The move and the notes are in one entry. Taken will lie at 40, and the notes mustn't be lost
  // with the move that meets it.
  edit(store, "move", { type: "clip.move", clipId: id, startBeat: 40 }, {
    ...write(C, D),
    clipId: id,
  } as ProjectOperation);
  catchUp(store, { type: "clip.create", clip: { ...content, id: testId(63), name: "Taken", startBeat: 40 } });
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(notes(store)).toMatchObject({ New: [C, D] });
});

it("has a piece once that was moved away where others have put something, after the user has kept it", () => {
  const store = openSong();
  const piece = testId(60);
  const split: ProjectOperation = { type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: piece };
  const notesOfPiece = { ...write(C, D), clipId: piece } as ProjectOperation;
  edit(store, "cut", split, { type: "clip.move", clipId: piece, startBeat: 40 }, notesOfPiece);
  expect(catchUp(store, { type: "clip.move", clipId: other.id, startBeat: 40 })).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  // Other and the piece both begin at 40 after the user has insisted on it. A fourth clip would
  // mean that the piece had been made twice.
  expect(present(store).clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats])).toEqual([
    [0, 2],
    [40, 4],
    [40, 2],
  ]);
});

it("brings no half back that was deleted here, also when the user had to decide first", () => {
  const store = openSong();
  edit(store, "split", { type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: testId(60) });
  edit(store, "delete", { type: "clip.delete", clipId: testId(60) });
  edit(store, "write", write(C, D));
  edit(store, "pan", { type: "track.update", trackId: TRACK_ID, updates: { pan: 0.5 } });
  // Read after the pan, so the version fits when the strict edit is made. Only the deletion of the
  // track turns that edit into a conflict.
  const { version } = present(store).tracks[0]!;
  const ops: ProjectOperation[] = [{ type: "track.update", trackId: TRACK_ID, updates: { name: "Keys", version } }];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "strict", ops });
  expect(catchUp(store, deleteTrack)).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // Verse returns for its D, while the half that was cut off it stays deleted as it was here.
  expect(notes(store)).toEqual({ Verse: [C, D] });
});

it("keeps the notes of a clip that was joined to another one here, when its place is taken and it can't come back first", () => {
  const store = openSong();
  edit(store, "delete", deleteClip);
  edit(store, "undo", createClip);
  edit(store, "join", { type: "clip.content.replace", clipId: other.id, ravoscript: C }, deleteClip);
  const take = { ...content, id: testId(60), name: "Take", ravoscript: G };
  // Take gets beats 0 to 4, the place in which the undo here would make Verse again. That step
  // can't be done, but the joining entry has put the notes into Other and was to delete Verse
  // anyway.
  catchUp(store, { type: "clip.move", clipId: clip.id, startBeat: 20 }, { type: "clip.create", clip: take });
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(notes(store)).toEqual({ Other: [C], Take: [G] });
});

const voice = testTrack({ id: testId(6), name: "Voice", orderIndex: 1 });

// In both cases the entry gives up Other's place or its track for the sake of a target that the
// other device has deleted. Carrying out just the rest would lose Other for nothing, so the whole
// entry is dropped and reported.
it.each<[string, ProjectOperation[], ProjectOperation]>([
  [
    "make room for one",
    [
      { type: "clip.delete", clipId: other.id },
      { type: "clip.move", clipId: clip.id, startBeat: 8 },
    ],
    deleteClip,
  ],
  [
    "go on on a track",
    [{ type: "clip.transfer", clipId: other.id, trackId: voice.id }, deleteTrack],
    { type: "track.delete", trackId: voice.id },
  ],
])("leaves a clip that was only to %s which another device has deleted", (_, here, there) => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), voice], clips: [clip, other] }));
  edit(store, "here", ...here);
  expect(catchUp(store, there).droppedOperations).toMatchObject([{ clientOpId: "here" }]);
  expect(notes(store)).toHaveProperty("Other");
});

it("keeps what others had written in a clip before it was deleted here with the track that it had been moved to", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), voice], clips: [clip, other] }));
  edit(store, "move", { type: "clip.transfer", clipId: clip.id, trackId: voice.id });
  edit(store, "delete", { type: "track.delete", trackId: voice.id });
  // For the others Verse is still on the first track when they write G. Here it went to Voice and
  // was deleted with that, so Voice is the track to be kept.
  expect(catchUp(store, write(C, G))).toMatchObject({ keptTracks: [{ id: voice.id }] });
  expect(notes(store)).toEqual({ Other: [], Verse: [C, G] });
});

it("keeps notes that were joined to a clip in whose place others have put one, though they have deleted both", () => {
  const store = openSong();
  edit(store, "write", { ...write(D), clipId: other.id } as ProjectOperation);
  edit(store, "join", write(C, D), { ...deleteClip, clipId: other.id });
  // Twelve beats from 0 cover the former places of both Verse and Other, so neither has a free
  // place to return to.
  const joined = { ...content, id: testId(60), name: "Joined", lengthBeats: 12 };
  const outcome = catchUp(
    store,
    deleteClip,
    { ...deleteClip, clipId: other.id },
    { type: "clip.create", clip: joined },
  );
  expect(outcome).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(notes(store)).toEqual({ Joined: [C], Verse: [C, D] });
});

it("keeps notes written in a clip after it was dragged over another one, when another device has joined both", () => {
  const store = openSong();
  const drag: ProjectOperation = { type: "clip.update", clipId: clip.id, patch: { trackId: TRACK_ID, startBeat: 8 } };
  // Dragging is one entry: Other is deleted and Verse takes its place at beat 8. Joined later
  // covers the old and the new place, so the notes written after the drag find neither free.
  edit(store, "drag", { ...deleteClip, clipId: other.id }, drag);
  edit(store, "write", write(C, D));
  const joined = { ...content, id: testId(60), name: "Joined", lengthBeats: 12 };
  catchUp(store, deleteClip, { ...deleteClip, clipId: other.id }, { type: "clip.create", clip: joined });
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(notes(store)).toEqual({ Joined: [C], Verse: [C, D] });
});

it("cuts a clip at the same note when another device has moved it", () => {
  const store = openSong();
  edit(store, "split", { type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: testId(60) });
  // The split names beat 2 of the project but stands for the note two beats into the clip. After
  // moves to 1, 20 and 30 the piece begins at 3, 22 and 32; the shifts must not add up from round
  // to round.
  for (const startBeat of [1, 20, 30]) {
    const outcome = catchUp(store, { type: "clip.move", clipId: clip.id, startBeat });
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(present(store).clips.map((each) => each.startBeat)).toEqual([startBeat, 8, startBeat + 2]);
  }
});

it("cuts a clip at the same notes also when the new piece then got others, or was cut again", () => {
  const cuts = (...rest: ProjectOperation[]): ProjectOperation[] => [
    { type: "clip.split", clipId: clip.id, splitBeat: 1, createdClipId: testId(60) },
    ...rest,
  ];
  const places = (store: LocalProjectStore) =>
    present(store).clips.map(({ startBeat, contentOffsetBeats }) => [startBeat, contentOffsetBeats]);
  const [shown, cutAgain] = [openSong(), openSong()];
  // The piece gets offset 2 though it was cut at 1, so it no longer goes on where the clip ends.
  // That choice has to outlast the replay when G arrives.
  edit(shown, "cut", ...cuts({ type: "clip.update", clipId: testId(60), patch: { contentOffsetBeats: 2 } }));
  edit(shown, "write", write(C, D));
  catchUp(shown, write(C, G));
  expect(places(shown)).toEqual([
    [0, 0],
    [8, 0],
    [1, 2],
  ]);
  // The second split cuts the first piece. After the move to 20 both follow: to 21 with offset 1
  // and to 22 with offset 2.
  edit(cutAgain, "cut", ...cuts({ type: "clip.split", clipId: testId(60), splitBeat: 2, createdClipId: testId(61) }));
  expect(catchUp(cutAgain, { type: "clip.move", clipId: clip.id, startBeat: 20 })).not.toHaveProperty("replayConflict");
  expect(places(cutAgain)).toEqual([
    [20, 0],
    [8, 0],
    [21, 1],
    [22, 2],
  ]);
});

it.each([1, 2.5])(
  "keeps notes written in a piece that others have cut off at beat %d, and no piece that was deleted here",
  (lengthBeats) => {
    const store = openSong();
    const cut = (clipId: string, splitBeat: number, createdId: number): ProjectOperation => {
      return { type: "clip.split", clipId, splitBeat, createdClipId: testId(createdId), rightClipName: `${createdId}` };
    };
    // Piece 60 covers beats 2 to 4; 61 takes beats 3 to 4 of it, and then 60 is deleted. A clip of
    // 1 beat ends before both cuts, one of 2.5 beats only before the second. Either way 61 has to
    // be there with its notes, and 60 not.
    const ops = [cut(clip.id, 2, 60), cut(testId(60), 3, 61), { type: "clip.delete", clipId: testId(60) } as const];
    edit(store, "cut", ...ops, { ...write(C, D), clipId: testId(61) } as ProjectOperation);
    const outcome = catchUp(store, { type: "clip.resize", clipId: clip.id, lengthBeats });
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Verse: [C], Other: [], 61: [C, D] });
  },
);

it("keeps notes written in a piece that others have cut off before also when the clip was copied first", () => {
  const store = openSong();
  edit(
    store,
    "cut",
    { type: "clip.duplicate", sourceClipId: clip.id, newClipId: testId(60), startBeat: 40, name: "Copy" },
    { type: "clip.split", clipId: clip.id, splitBeat: 2, createdClipId: testId(61), rightClipName: "End" },
    { ...write(C, D), clipId: testId(61) } as ProjectOperation,
  );
  // At one beat the clip ends before the cut at 2, so End can't be split off it any more. It is
  // kept for its notes, and the copy at 40 keeps just its C.
  const outcome = catchUp(store, { type: "clip.resize", clipId: clip.id, lengthBeats: 1 });
  expect(outcome).not.toHaveProperty("replayConflict");
  expect(notes(store)).toEqual({ Verse: [C], Other: [], Copy: [C], End: [C, D] });
});

it("cuts a clip as the user has made it, also when they have to decide about that first", () => {
  const store = openSong();
  edit(store, "longer", { type: "clip.resize", clipId: clip.id, lengthBeats: 8 });
  edit(store, "cut", { type: "clip.split", clipId: clip.id, splitBeat: 6, createdClipId: testId(60) });
  // At 7 Other meets the clip that was lengthened here to 8 beats, at 20 the way is free again.
  // For the others the clip still ends at 4, so the lengthening has to come before the cut at 6.
  catchUp(store, { type: "clip.move", clipId: other.id, startBeat: 7 });
  catchUp(store, { type: "clip.move", clipId: other.id, startBeat: 20 });
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(present(store).clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats])).toEqual([
    [0, 6],
    [20, 4],
    [6, 2],
  ]);
});

it("keeps a take that went to a new track, when both devices have deleted the first one", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), voice], clips: [] }));
  edit(store, "take", { type: "clip.create", clip: { ...content, ravoscript: G } });
  const group: ProjectOperation = { type: "track.create", track: { id: testId(70), name: "Group" } };
  // The take was made here and goes to Group before the first track is deleted. The others'
  // deletion of that track must not take it along, neither now nor in the replay after their next
  // edit.
  edit(store, "group", group, { type: "clip.transfer", clipId: clip.id, trackId: testId(70) }, deleteTrack);
  for (const op of [deleteTrack, { type: "track.update", trackId: voice.id, updates: { pan: 0.5 } } as const]) {
    expect(catchUp(store, op)).not.toHaveProperty("replayConflict");
    expect(notes(store)).toEqual({ Verse: [G] });
  }
});

it("keeps a clip that replaced one with others' notes, though the track of both was then left and deleted", () => {
  const store = openSong();
  const [copyId, groupId] = [testId(70), testId(71)];
  const clipIds = { [clip.id]: testId(60), [other.id]: testId(61) };
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: TRACK_ID, newTrackId: copyId, clipIds });
  const anew = { ...content, id: testId(62), trackId: copyId, name: "Anew", ravoscript: G };
  edit(store, "anew", { type: "clip.delete", clipId: testId(60) }, { type: "clip.create", clip: anew });
  // The copy of Other and Anew leave for Group, after which the copied track is deleted. Anew has
  // then outlived both the clip it replaced and the track it was made on.
  const moves = [61, 62].map((id) => ({ type: "clip.transfer", clipId: testId(id), trackId: groupId }) as const);
  const group: ProjectOperation = { type: "track.create", track: { id: groupId, name: "Group" } };
  edit(store, "group", group, ...moves, { type: "track.delete", trackId: copyId });
  const inOther = (ravoscript: string): ProjectOperation =>
    ({ ...write(ravoscript), clipId: other.id }) as ProjectOperation;
  edit(store, "beside", inOther(E));
  expect(catchUp(store, write(C, D), inOther(D))).not.toHaveProperty("replayConflict");
  expect(notes(store)).toMatchObject({ Verse: [C, D], Anew: [G] });
  // Looked up by id, as the copy is called Other too and notes keeps one clip for each name.
  const written = present(store).clips.find(({ id }) => id === other.id);
  expect(written?.ravoscript.split("\n").sort()).toEqual([D, E]);
});

it("keeps notes in the copy of a clip that others delete while the user has to decide about a cut of it", () => {
  const store = openSong();
  const split = { type: "clip.split", clipId: clip.id, splitBeat: 2 } as const;
  // The expected version makes their own cut of the clip a conflict, although both cut at beat 2.
  const cut: ProjectOperation = { ...split, createdClipId: testId(60), expectedVersion: clip.version };
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "cut", ops: [cut] });
  // The cut comes before the copy, so the piece 60 is among the clips to be copied and needs an id
  // here too.
  const clipIds = { [clip.id]: testId(61), [other.id]: testId(62), [testId(60)]: testId(63) };
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: TRACK_ID, newTrackId: testId(70), clipIds }, {
    ...write(G),
    clipId: testId(61),
  } as ProjectOperation);
  const theirs = { ...write(C, D), clipId: testId(64) } as ProjectOperation;
  expect(catchUp(store, { ...split, createdClipId: testId(64) }, theirs)).toHaveProperty("replayConflict");
  // The original is deleted while the question is still open. G is in its copy 61, which has to be
  // made even so.
  catchUp(store, deleteClip);
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(present(store).clips.map(({ ravoscript }) => ravoscript)).toContain(G);
});

describe("a piece cut out of a clip that another device has moved", () => {
  const split = (clipId: string, splitBeat: number, createdId: number): ProjectOperation => {
    return { type: "clip.split", clipId, splitBeat, createdClipId: testId(createdId) };
  };
  const drop = (id: number): ProjectOperation => ({ type: "clip.delete", clipId: testId(id) });
  // Each way leaves beats 0 to 1 and 2 to 4 of the notes. From the left the second cut is made in
  // the first piece, from the right in the clip itself, so the last piece has a different source
  // each time. Renaming in between must not change the result.
  it.each<[string, ...ProjectOperation[]]>([
    ["from the left", split(clip.id, 1, 60), split(testId(60), 2, 61), drop(60)],
    ["from the right", split(clip.id, 2, 61), split(clip.id, 1, 60), drop(60)],
    [
      "of a clip renamed before",
      { type: "clip.update", clipId: clip.id, patch: { name: "Cut" } },
      split(clip.id, 1, 60),
      { type: "clip.update", clipId: testId(60), patch: { name: "Middle" } },
      split(testId(60), 2, 61),
      drop(60),
    ],
  ])("has the same notes, %s", (_, ...ops) => {
    const store = openSong();
    edit(store, "cut", ...ops);
    // At 1 the moved clip still overlaps its former place, at 30 it doesn't. The second part
    // begins two beats behind the first each time, at 3 and at 32.
    for (const startBeat of [1, 30]) {
      const outcome = catchUp(store, { type: "clip.move", clipId: clip.id, startBeat });
      expect(outcome).not.toHaveProperty("replayConflict");
      const pieces = present(store).clips.filter(({ id }) => id !== other.id);
      expect(pieces.map((each) => [each.startBeat, each.contentOffsetBeats, each.lengthBeats])).toEqual([
        [startBeat, 0, 1],
        [startBeat + 2, 2, 2],
      ]);
    }
  });

  it.each([60, 180])("has the same part of the sound also at another tempo: %d", (tempo) => {
    const sound = testAudioClip(1);
    const tracks = [testTrack({ trackKind: "audio" })];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [sound] }, { tempo: 120 }));
    // At 120 beats a minute beat 4 is two seconds into the sound. Two seconds are 2 beats at 60
    // and 6 beats at 180, so the cut has to follow the sound and not the beat number.
    edit(store, "cut", split(sound.id, 4, 60));
    edit(store, "move", { type: "clip.move", clipId: testId(60), startBeat: 40 });
    catchUp(store, { type: "project.update", updates: { tempo } });
    expect(present(store).clips.map(({ audioState }) => audioState)).toMatchObject([
      { sourceStartSeconds: 0, sourceDurationSeconds: 2 },
      { sourceStartSeconds: 2, sourceDurationSeconds: 2 },
    ]);
  });

  it("has the same part of the sound", () => {
    const sound = testAudioClip(1);
    const voiceTrack = testTrack({ trackKind: "audio" });
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [voiceTrack], clips: [sound] }));
    const { startBeat: from, lengthBeats } = sound;
    // For a sound of 8 beats from 0 the cuts are at 2 and 4, and the second quarter is dropped.
    const [left, right] = [from + lengthBeats / 4, from + lengthBeats / 2];
    edit(store, "cut", split(sound.id, left, 60), split(testId(60), right, 61), drop(60));
    // Measured from the first piece, so that the same list is expected wherever the clip is moved.
    const parts = () =>
      present(store).clips.map(({ startBeat, audioState }) => [
        startBeat - present(store).clips[0]!.startBeat,
        audioState,
      ]);
    const cut = parts();
    for (const startBeat of [from + 0.5, from + 100]) {
      const outcome = catchUp(store, { type: "clip.move", clipId: sound.id, startBeat });
      expect(outcome).not.toHaveProperty("replayConflict");
      expect(parts()).toEqual(cut);
    }
  });
});

it.each<[string, ProjectOperation, object]>([
  ["notes", write(C, D), { Verse: [C, D] }],
  ["a take", { type: "clip.create", clip: { ...content, id: testId(60), name: "Take", startBeat: 20 } }, { Take: [C] }],
])("keeps %s that went to another track, when both devices have deleted the first one", (_, work, kept) => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), voice], clips: [clip, other] }));
  edit(store, "work", work);
  // Read after the work, so that a new take is among the clips that move.
  const moves = present(store).clips.map(
    ({ id }) => ({ type: "clip.transfer", clipId: id, trackId: voice.id }) as const,
  );
  edit(store, "move", ...moves, deleteTrack);
  expect(catchUp(store, deleteTrack)).not.toHaveProperty("replayConflict");
  // No other clip may be left. Other was only moved and is gone, and so is Verse in the second
  // case: just what holds work from here survives the deletion.
  expect(notes(store)).toEqual(kept);
});

it("keeps a take in the middle of a clip that others have replaced, and that comes back for its notes", () => {
  const store = openSong();
  const take = { ...content, id: testId(60), name: "Take", startBeat: 2, lengthBeats: 1, ravoscript: G };
  const end = { ...content, id: testId(61), name: "End", startBeat: 3, lengthBeats: 1, contentOffsetBeats: 3 };
  const cut: ProjectOperation = { type: "clip.update", clipId: clip.id, patch: { lengthBeats: 2 } };
  // The clip is shortened to beats 0 to 2, End plays from beat 3 of the notes at beat 3, and Take
  // fills the beat between.
  edit(store, "take", cut, { type: "clip.create", clip: end }, { type: "clip.create", clip: take });
  edit(store, "write", write(C, D));
  // Other now covers beats 0 to 4, where Verse, Take and End were. Verse comes back for D, and its
  // return must not cost the take.
  catchUp(store, deleteClip, { type: "clip.move", clipId: other.id, startBeat: 0 });
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(notes(store)).toMatchObject({ Take: [G], Verse: [C, D] });
});
