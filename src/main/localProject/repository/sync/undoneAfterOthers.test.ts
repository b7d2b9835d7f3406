/*
 * Checks that taking back an edit leads to what others have made meanwhile, and not to the project
 * as it was when the edit was made. A typical test opens a seeded song, makes an edit under a
 * client operation id, lets a change of another device come in and then undoes the edit, or
 * reverts it when the agent made it. The tests that run over the table hold the outcome against a
 * second store that got just the other device's change. An undo finds its step by the id of the
 * edit, so the edit has to come first.
 */
import { dirname } from "node:path";
import type { HistoryDirection } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  confirmedRevision,
  type EngineProjectSnapshot,
  type ProjectOperation,
  swapStepSides,
} from "@corvane/project-ops";
import { expect, it } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { catchUp, edit, present } from "../../testing/otherDevice.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { revertAgentMutations } from "../agent/agentReverts.ts";
import { listAgentMutationTurns } from "../agent/agentRuns.ts";
import { applyCoalescedLocalMutation } from "../edits/coalescedMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { close } from "../openStore.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmOperation } from "./confirmation.ts";
import { resolveConflict } from "./conflictResolution.ts";
import { getOutboxEntry } from "./outboxRows.ts";

const trackId = TRACK_ID;
const clipId = testClip().id;
const target = { kind: "track", trackId, param: "volume" } as const;
const lane: AutomationLaneRecord = { id: testId(70), trackId, target, points: [{ timeBeats: 0, value: 0 }] };
const [audioTrackId, audioClipId] = [testId(20), testId(21)];

/**
 * Each call seeds a new store with the same song, so the contents of two of them can be compared.
 * Instrument, volume and effects are written out, which gives an undo a known value to return to:
 * 0.5 for the volume, 0.1 for the delay's `wet`. Three tracks leave room for a change of order.
 */
function openSong(): LocalProjectStore {
  const effects = { insertOrder: ["delay", "reverb"], delay: { wet: 0.1 }, reverb: { wet: 0.1 } };
  const synth = { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth", colorIndex: 1, volume: 0.5 };
  const tracks = [
    testTrack({ ...synth, effects } as never),
    testTrack({ id: audioTrackId, name: "Audio", trackKind: "audio", orderIndex: 1 }),
    testTrack({ id: testId(22), name: "Third", orderIndex: 2 }),
  ];
  const clips = [
    testClip({ name: "Verse", ravoscript: "N: C4 @1:1 → 1" }),
    testAudioClip(8, { id: audioClipId, trackId: audioTrackId } as never),
  ];
  return openSeededStore("cloud_backed", testSnapshot({ tracks, clips, automationLanes: [lane] }));
}

/** Without what only counts or tells the time, and whether or not a default is written out. */
function contentOf({ project, tracks, clips, automationLanes = [] }: EngineProjectSnapshot) {
  const plain = (entity: object) => {
    // The entity is spread last, so its own values win over the defaults: a track without `muted`
    // equals one with `muted: false`, while `muted: true` still shows.
    const { version, revision, projectId, createdAt, updatedAt, ...content } = { ...DEFAULTS, ...entity } as Fields;
    // Null and undefined count as missing; false, 0 and an empty string stay.
    return Object.fromEntries(Object.entries(content).filter(([, value]) => value != null));
  };
  // Keyed by id, so the order within the arrays isn't compared. A track's place still shows by its
  // `orderIndex`.
  const byId = (entities: readonly { readonly id: string }[]) =>
    Object.fromEntries(entities.map((entity) => [entity.id, plain(entity)]));
  return { project: plain(project), tracks: byId(tracks), clips: byId(clips), lanes: byId(automationLanes) };
}

type Fields = Record<string, unknown>;
/**
 * Goes under every entity, the project included. Both sides of a comparison get the same
 * additions, so these make no difference.
 */
const DEFAULTS = { muted: false, instrumentSource: {}, trackKind: "midi", enabled: true };

/**
 * The casts let a case give just the fields it changes. The compiler won't notice a misspelt one
 * here.
 */
const track = (updates: object) => ({ type: "track.update", trackId, updates }) as ProjectOperation;
const clip = (patch: object) => ({ type: "clip.update", clipId, patch }) as ProjectOperation;
const project = (updates: object) => ({ type: "project.update", updates }) as ProjectOperation;
const notes = (ravoscript: string): ProjectOperation => ({ type: "clip.content.replace", clipId, ravoscript });
const wet = (value: number): ProjectOperation => {
  return { type: "effect.setParams", trackId, effectInstanceId: "delay", params: { wet: value } };
};
const draw = (value: number): ProjectOperation => {
  return { type: "automation.points.replace", laneId: lane.id, points: [{ timeBeats: 0, value }] };
};
const turn = (value: number): ProjectOperation => {
  return { type: "device.setParam", trackId, path: "instrument.synth.oscA.level", value };
};
/**
 * The patch carries a whole `audioState`, so it starts from the state that the song's audio clip
 * is built with, and differs from it in the gain alone.
 */
const sound = (gainDb: number): ProjectOperation => {
  const { audioState } = testAudioClip(8);
  return { type: "clip.update", clipId: audioClipId, patch: { audioState: { ...audioState!, gainDb } } };
};

/**
 * Each row is a label, the edit made here and the change of another device. Often both write the
 * same field. Elsewhere they only overlap: `muted` and `pan` are set here but just `pan` there, so
 * an undo has to clear the mute and leave pan at 0.2. The last rows delete here what others go on
 * changing, and the undo has to bring it back with their change in it, such as a clip named
 * "Theirs".
 */
const CASES: [string, ProjectOperation, ProjectOperation][] = [
  ["a clip's name", clip({ name: "Mine" }), clip({ name: "Theirs" })],
  ["a clip's place", { type: "clip.move", clipId, startBeat: 8 }, { type: "clip.move", clipId, startBeat: 16 }],
  ["a clip's length", { type: "clip.resize", clipId, lengthBeats: 2 }, { type: "clip.resize", clipId, lengthBeats: 3 }],
  ["a note", notes("N: C4 @1:1 → 2"), notes("N: C4 @1:1 → 3")],
  ["a sound's level", sound(-3), sound(-6)],
  ["a track's name", track({ name: "Mine" }), track({ name: "Theirs" })],
  ["a track's colour", track({ colorIndex: 2 }), track({ colorIndex: 3 })],
  ["a track's level", track({ volume: 0.6 }), track({ volume: 0.7 })],
  ["a track's mute", track({ muted: true, pan: 0.1 }), track({ pan: 0.2 })],
  [
    "a track's place",
    { type: "track.reorder", trackId, toIndex: 1 },
    { type: "track.reorder", trackId: audioTrackId, toIndex: 2 },
  ],
  ["an effect's setting", wet(0.2), wet(0.3)],
  ["a synth's knob", turn(0.2), turn(0.3)],
  [
    "an instrument",
    { type: "device.assign", trackId, presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" },
    { type: "device.assign", trackId, presetId: "Square Wave", instrumentId: "Square Wave", deviceKind: "synth" },
  ],
  ["a point of automation", draw(-1), draw(-2)],
  ["whether a lane is on", { type: "automation.lane.setEnabled", laneId: lane.id, enabled: false }, draw(-2)],
  ["the tempo", project({ tempo: 90 }), project({ tempo: 100 })],
  ["the meter", project({ timeSignature: "3/4" }), project({ timeSignature: "6/8" })],
  ["the key", project({ key: "D", scale: "minor" }), project({ key: "E", scale: "major" })],
  ["the project's name", project({ name: "Mine" }), project({ name: "Theirs" })],
  ["the loop", project({ loopStart: 0, loopEnd: 4 }), project({ loopStart: 4, loopEnd: 8 })],
  ["the master's level", project({ masterVolumeDb: -3 }), project({ masterVolumeDb: -6 })],
  ["a deleted clip's name", { type: "clip.delete", clipId }, clip({ name: "Theirs" })],
  ["a deleted track's name", { type: "track.delete", trackId }, track({ name: "Theirs" })],
  ["a deleted track's clip", { type: "track.delete", trackId }, clip({ name: "Theirs" })],
  [
    "whether a deleted lane is on",
    { type: "automation.lane.delete", laneId: lane.id },
    { type: "automation.lane.setEnabled", laneId: lane.id, enabled: false },
  ],
  ["a removed effect's setting", { type: "effect.remove", trackId, effectInstanceId: "delay" }, wet(0.3)],
];

/**
 * Shared by all tests of the file, so that no two commands get the same id: "undo 1", then "redo
 * 2".
 */
let requests = 0;
/**
 * Undoes or redoes one edit, or several in a single command. The answer includes the id of the
 * request, which can be passed in as `edited` in turn: that is how an undo is redone.
 */
function takeBack(store: LocalProjectStore, edited: string | readonly string[], direction: HistoryDirection) {
  const clientOpIds = [edited].flat();
  // Recalled when the edit is taken back, after others' work has come in. The `!` only quiets the
  // compiler: every id must belong to an edit that left a step.
  const steps = clientOpIds.map((id) => store.historySteps.recall(PROJECT_ID, id)!);
  const bases = direction === "undo" ? steps : steps.map(swapStepSides);
  const command = { kind: "history.restore", direction, bases, clientOpIds } as const;
  const request = `${direction} ${++requests}`;
  return { ...applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: request, command }), request };
}

it.each(CASES)("leads back to what others had made before the edit was sent: %s", (_, mine, theirs) => {
  // This store never has the edit, so it shows what the undo has to lead to.
  const alone = openSong();
  catchUp(alone, theirs);
  const store = openSong();
  edit(store, "mine", mine);
  const outcome = catchUp(store, theirs);
  // Both changes have to merge without a question, as the rest of the test builds on the merged
  // project.
  expect(outcome).not.toHaveProperty("replayConflict");
  // Taken after the catch-up: the redo has to lead to the edit on top of the others' change, and
  // not to the edit alone.
  const edited = contentOf(present(store));
  const { request } = takeBack(store, "mine", "undo");
  expect(contentOf(present(store))).toEqual(contentOf(present(alone)));
  takeBack(store, request, "redo");
  expect(contentOf(present(store))).toEqual(edited);
});

// The edit shortens a clip to 2 beats and puts a new one at beat 2. Its undo has two parts:
// lengthening the one and deleting the other. Once others have deleted the first clip there is
// nothing to lengthen, but the new one still has to go, so that only the audio clip remains.
it("takes a clip away for good though another device deletes the one that had made room for it", () => {
  const made = { id: testId(60), trackId, name: "Take", startBeat: 2, lengthBeats: 2, ravoscript: "N: G4 @1:1 → 1" };
  const ops = [clip({ lengthBeats: 2 }), { type: "clip.create", clip: made } as const];
  const remoteRevision = confirmedRevision(6);
  const sent = { projectId: PROJECT_ID, clientOpId: "take", remoteRevision, ops: [], source: "http" } as const;
  const [undone, reverted] = [openSong(), openSong()];
  edit(undone, "take", ...ops);
  // Confirmed before the undo, so the service has the new clip and only the undo can take it away.
  confirmOperation(undone, sent);
  takeBack(undone, "take", "undo");
  catchUp(undone, { type: "clip.delete", clipId });
  expect(present(undone).clips.map(({ id }) => id)).toEqual([audioClipId]);

  // The same edit as a change of the agent's. Here the local side is kept by `resolveConflict`
  // before the clips are compared.
  playAgentTurn(reverted, "run", { changes: { take: ops } });
  confirmOperation(reverted, sent);
  revert(reverted, "take");
  catchUp(reverted, { type: "clip.delete", clipId });
  resolveConflict(reverted, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(present(reverted).clips.map(({ id }) => id)).toEqual([audioClipId]);
});

// The undo would lengthen the clip over beat 2 again, where the others' new clip now stands. The
// clip made here is at beat 20, out of the way, so deleting it doesn't depend on what happens at
// beat 2.
it("takes a clip away for good though others have put something where the clip was that it had cut", () => {
  const store = openSong();
  const content = { trackId, lengthBeats: 2, ravoscript: "N: G4 @1:1 → 1" };
  const [mine, theirs] = [
    { ...content, id: testId(60), name: "Mine", startBeat: 20 },
    { ...content, id: testId(61), name: "Theirs", startBeat: 2 },
  ];
  edit(store, "mine", clip({ lengthBeats: 2 }), { type: "clip.create", clip: mine });
  const remoteRevision = confirmedRevision(6);
  confirmOperation(store, { projectId: PROJECT_ID, clientOpId: "mine", remoteRevision, ops: [], source: "http" });
  takeBack(store, "mine", "undo");
  expect(catchUp(store, { type: "clip.create", clip: theirs })).toHaveProperty("replayConflict");
  const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // Exactly one thing is dropped, and it concerns a clip. The rest of the undo still applies: the
  // clip at beat 20 is gone and the others' clip stays.
  expect(forced).toMatchObject({ droppedOperations: [{ entityKinds: ["clip"] }] });
  expect(present(store).clips.map(({ id }) => id)).toEqual([clipId, audioClipId, theirs.id]);
});

// A rollback has to cover the steps of earlier edits, too. Had these kept the name "Theirs" or the
// level 0.3, the two undos at the end would bring in work that the project never got.
it("leaves nothing of others' work in an undo when taking it in fails at the end", () => {
  const store = openSong();
  const sine = { presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" } as const;
  edit(store, "mine", track({ name: "Mine" }));
  edit(store, "choose", { type: "device.assign", trackId, ...sine });
  const before = contentOf(present(store));
  // Throws after the catch-up has gone through, so there is a finished change to roll back.
  // Looking for "full" in the message keeps an error of the catch-up itself from passing for this
  // one.
  const failLate = () => {
    catchUp(store, track({ name: "Theirs" }), turn(0.3));
    throw new Error("The disk is full");
  };
  expect(() => inTransaction(store, failLate)).toThrow("full");
  expect(contentOf(present(store))).toEqual(before);
  takeBack(store, "choose", "undo");
  takeBack(store, "mine", "undo");
  expect(contentOf(present(store))).toEqual(contentOf(present(openSong())));
});

/**
 * The ids are those of the agent's changes, and callers name the latest first. The request has a
 * fixed id, which is enough as long as a test reverts once per store.
 */
const revert = (store: LocalProjectStore, ...canonicalReceiptReferences: string[]) =>
  revertAgentMutations(store, {
    projectId: PROJECT_ID,
    clientOpId: "revert",
    canonicalReceiptReferences,
    mode: "guarded",
  });

/**
 * Starts a new session on the same directory, so only what was stored carries over. The store
 * passed in is closed by then; callers have to go on with the returned one.
 */
function reopened(store: LocalProjectStore): LocalProjectStore {
  close(store);
  return openTestStore(dirname(store.db.name));
}

// Runs the rows through the agent and two restarts, one before the change is confirmed and one
// before it is reverted. What the revert needs to know of the others' change therefore has to come
// from the database, not from the memory of the session that took it in.
it.each(CASES)(
  "leads the agent's changes back to it in a later session, when they were sent: %s",
  (_, mine, theirs) => {
    const alone = openSong();
    catchUp(alone, theirs);
    let store = openSong();
    playAgentTurn(store, "run", { changes: { mine: [mine] } });
    catchUp(store, theirs);
    store = reopened(store);
    // The revision right after the one that the project has reached, so the confirmation follows
    // on without a gap.
    const remoteRevision = confirmedRevision(present(store).revision + 1);
    confirmOperation(store, { projectId: PROJECT_ID, clientOpId: "mine", remoteRevision, ops: [], source: "http" });
    store = reopened(store);
    expect(revert(store, "mine")).toMatchObject({ status: "reverted" });
    expect(contentOf(present(store))).toEqual(contentOf(present(alone)));
  },
);

// Others rename the same track and rewrite the same notes while both changes wait. The list then
// has to show the chain as it stands now: "Theirs" to "First", then "First" to "Second", without
// the seeded name.
it("takes a whole turn of the agent back to it, and shows each change on top of it", () => {
  const store = openSong();
  const changes = { first: [track({ name: "First" })], second: [track({ name: "Second" }), notes("N: C4 @1:1 → 2")] };
  playAgentTurn(store, "run", { changes });
  catchUp(store, track({ name: "Theirs" }), notes("N: C4 @1:1 → 3"));
  const [turn] = listAgentMutationTurns(store, PROJECT_ID);
  const path = `tracks.${trackId}.name`;
  expect(turn?.mutations).toMatchObject([
    { revertStatus: "available", changes: expect.arrayContaining([{ path, before: "Theirs", after: "First" }]) },
    {
      revertStatus: "available",
      changes: expect.arrayContaining([{ path, before: "First", after: "Second" }]),
      clipPreviews: [{ beforeRavoscript: "N: C4 @1:1 → 3", afterRavoscript: "N: C4 @1:1 → 2" }],
    },
  ]);
  // The latest goes first, since "second" was made on what "first" had left.
  expect(revert(store, "second", "first")).toMatchObject({ status: "reverted" });
  const { tracks, clips } = present(store);
  expect([tracks[0]?.name, clips[0]?.ravoscript]).toEqual(["Theirs", "N: C4 @1:1 → 3"]);
  // The waiting entry stays the agent's own change. The others' name belongs to what is shown and
  // must not be sent as a part of it.
  const sent = JSON.stringify(getOutboxEntry(store, "first"));
  expect(sent).toContain("First");
  expect(sent).not.toContain("Theirs");
});

// The waiting changes bring the clip back in spite of the deletion. Reverting both then gives it
// its seeded name and notes, and doesn't delete it again.
it("takes back each of the agent's changes of what others had deleted and these have brought back", () => {
  const store = openSong();
  const changes = { notes: [notes("N: C4 @1:1 → 2")], name: [clip({ name: "Chorus" })] };
  playAgentTurn(store, "run", { changes });
  expect(catchUp(store, { type: "clip.delete", clipId })).toMatchObject({ returnedClips: [{ id: clipId }] });
  expect(revert(store, "name", "notes")).toMatchObject({ status: "reverted" });
  expect(present(store).clips).toContainEqual(
    expect.objectContaining({ id: clipId, name: "Verse", ravoscript: "N: C4 @1:1 → 1" }),
  );
});

it("leaves what others' work has kept or brought back, and says so", () => {
  const kept = openSong();
  edit(kept, "mine", { type: "clip.delete", clipId });
  const written = notes("N: C4 @1:1 → 3");
  expect(catchUp(kept, written)).toMatchObject({ keptClips: [{ id: clipId }] });
  // The others' notes have kept the clip from being deleted, so the undo finds it there already:
  // nothing is applied, and one is counted as skipped.
  expect(takeBack(kept, "mine", "undo")).toMatchObject({ applied: null, skipped: 1 });

  // The other way round: notes are written here while others delete the whole track. The undo
  // takes back the notes, and the clip that returned with its track stays.
  const broughtBack = openSong();
  edit(broughtBack, "mine", written);
  expect(catchUp(broughtBack, { type: "track.delete", trackId })).toMatchObject({ returnedTracks: [{ id: trackId }] });
  takeBack(broughtBack, "mine", "undo");
  expect(present(broughtBack).clips).toContainEqual(
    expect.objectContaining({ id: clipId, ravoscript: "N: C4 @1:1 → 1" }),
  );
});

// "Audio" was at index 1, between "Track" and "Third". With "Theirs" on top, index 1 would put it
// above "Track", so its place has to be found by its neighbours and comes out as 2.
it("brings a track back between the same two as before when others have put one above them", () => {
  const store = openSong();
  edit(store, "mine", { type: "track.delete", trackId: audioTrackId });
  const remoteRevision = confirmedRevision(6);
  confirmOperation(store, { projectId: PROJECT_ID, clientOpId: "mine", remoteRevision, ops: [], source: "http" });
  takeBack(store, "mine", "undo");
  catchUp(store, { type: "track.create", track: { id: testId(50), name: "Theirs", orderIndex: 0 } });
  expect(present(store).tracks.map(({ name }) => name)).toEqual(["Theirs", "Track", "Audio", "Third"]);
});

// The new track asks for index 0, which was that of the deleted one. Taken literally after the
// others' track has come in, it would end up above "Theirs"; it has to move down to 1 with the
// place it fills.
it("puts a track in the place of the one that it replaces when others have put one above them", () => {
  const store = openSong();
  const track = { id: testId(51), name: "New", orderIndex: 0 };
  edit(store, "mine", { type: "track.delete", trackId }, { type: "track.create", track });
  catchUp(store, { type: "track.create", track: { id: testId(50), name: "Theirs", orderIndex: 0 } });
  expect(present(store).tracks.map(({ name }) => name)).toEqual(["Theirs", "New", "Audio", "Third"]);
});

it("undoes each change of a track that others had deleted and these have brought back", () => {
  const store = openSong();
  edit(store, "notes", notes("N: C4 @1:1 → 2"));
  edit(store, "name", track({ name: "Mine" }));
  expect(catchUp(store, { type: "track.delete", trackId })).toMatchObject({ returnedTracks: [{ id: trackId }] });
  // The latest edit first. Neither undo may remove the track: each takes back its own value, and
  // all three tracks remain.
  for (const edited of ["name", "notes"]) takeBack(store, edited, "undo");
  const { tracks, clips } = present(store);
  expect(tracks.map(({ name }) => name)).toEqual(["Track", "Audio", "Third"]);
  expect(clips).toContainEqual(expect.objectContaining({ id: clipId, ravoscript: "N: C4 @1:1 → 1" }));
});

it("leads back to it also over a gesture that went on after their work came in", () => {
  const store = openSong();
  // One coalesce key makes the calls a single gesture, though each has an id and a step of its
  // own.
  const turnTo = (clientOpId: string, volume: number) => {
    const gesture = { projectId: PROJECT_ID, coalesceKey: "fader", guardPolicy: "latest" } as const;
    applyCoalescedLocalMutation(store, { ...gesture, clientOpId, ops: [track({ volume })] });
  };
  turnTo("first", 0.6);
  turnTo("second", 0.7);
  // Comes in halfway through the gesture. From here on the way back ends at 0.1, and no longer at
  // the seeded 0.5.
  catchUp(store, track({ volume: 0.1, pan: 0.3 }));
  turnTo("third", 0.8);
  turnTo("fourth", 0.9);
  // All four steps go into one command, two from before the others' change and two from after it.
  // The pan was never touched here, so it has to stay at 0.3.
  takeBack(store, ["first", "second", "third", "fourth"], "undo");
  expect(present(store).tracks[0]).toMatchObject({ volume: 0.1, pan: 0.3 });
});
