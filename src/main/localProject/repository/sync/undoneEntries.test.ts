/*
 * Checks which waiting entries are dropped once an edit and its undo cancel out, and which still
 * have to reach the service. The tests edit a seeded store, take the edit back by an undo or an
 * agent revert, and then let a catch-up run, which is when the entries are weighed. What counts
 * afterwards is the project as shown and, in many of them, the ids left in the outbox. Claiming an
 * entry before the undo stands for one that was sent without an answer, and such an entry has to
 * stay.
 */
import { confirmedRevision, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { catchUp, edit, present } from "../../testing/otherDevice.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { revertAgentMutations } from "../agent/agentReverts.ts";
import { listCommittedReceiptReferences } from "../agent/committedAgentChanges.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmOperation } from "./confirmation.ts";
import { claimNextOutboxEntry } from "./outboxClaim.ts";
import { listOutboxEntries } from "./outboxRows.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";

const clipId = testClip().id;
const updateClip = (patch: object): ProjectOperation => ({ type: "clip.update", clipId, patch });
const updateTrack = (updates: object): ProjectOperation => ({ type: "track.update", trackId: TRACK_ID, updates });
const setTempo = (tempo: number): ProjectOperation => ({ type: "project.update", updates: { tempo } });
const setMaster = (masterVolumeDb: number): ProjectOperation => ({
  type: "project.update",
  updates: { masterVolumeDb },
});
const deleteTrack: ProjectOperation = { type: "track.delete", trackId: TRACK_ID };
const split: ProjectOperation = { type: "clip.split", clipId, splitBeat: 2, createdClipId: testId(61) };

/**
 * The undo's own id is built from that of the edit, "undo mine" for "mine", and tests look for it
 * in the outbox. `agentRevert` names the revert of the agent's work that this undo takes back.
 */
function undo(store: LocalProjectStore, edited: string, agentRevert?: string): void {
  const bases = [store.historySteps.recall(PROJECT_ID, edited)!];
  const command = { kind: "history.restore", direction: "undo", bases, agentRevert } as const;
  applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: `undo ${edited}`, command });
}

// Each row is a label, the edit that is made and undone here, and what others do with the same
// thing. Sent one after the other, edit and undo would overwrite their work: a tempo set to 90 and
// back would wipe out their 140.
it.each<[string, ProjectOperation, ProjectOperation]>([
  ["a deleted track", deleteTrack, updateTrack({ name: "Theirs", volume: 0.3 })],
  ["a deleted track with its clips", deleteTrack, updateClip({ name: "Theirs", startBeat: 20 })],
  ["a deleted clip", { type: "clip.delete", clipId }, updateClip({ startBeat: 20 })],
  ["a name", updateTrack({ name: "Mine" }), updateTrack({ name: "Theirs" })],
  ["a volume that nobody had set", updateTrack({ volume: 0.5 }), updateTrack({ volume: 0.3 })],
  ["a place", updateClip({ startBeat: 12 }), updateClip({ startBeat: 20 })],
  ["a cut", split, updateClip({ startBeat: 20, ravoscript: "N: C4 @1:1 → 1" })],
  ["a tempo", setTempo(90), setTempo(140)],
  ["a master level that nobody had set", setMaster(-3), setMaster(-6)],
])("leaves what others have made of %s that was changed and undone before it was sent", (_, mine, theirs) => {
  // With 4 beats, the cut at beat 2 falls inside the clip.
  const open = () => openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 4 })] }));
  const [store, other] = [open(), open()];
  // An edit that nobody undoes, to show that just the cancelled pair leaves the outbox.
  edit(store, "beside", { type: "track.create", track: { id: testId(5), name: "Beside" } });
  edit(store, "mine", mine);
  undo(store, "mine");
  // The second store never had the edit, so it shows the others' change alone.
  for (const each of [store, other]) catchUp(each, theirs);
  const [{ tracks, clips, project }, expected] = [present(store), present(other)];
  const settingsOf = ({ tempo, masterVolumeDb }: typeof project) => [tempo, masterVolumeDb];
  // The track made beside is filtered out, as the other store doesn't have it.
  expect([tracks.filter(({ id }) => id === TRACK_ID), clips, settingsOf(project)]).toEqual([
    expected.tracks,
    expected.clips,
    settingsOf(expected.project),
  ]);
  expect(listOutboxEntries(store, PROJECT_ID).map(({ outbox }) => outbox.clientOpId)).toEqual(["beside"]);
});

// Claiming comes before the undo and decides the outcome. Unclaimed, "mine" and "undo mine" both
// go and only "name" waits; claimed, all three stay in their order, since the service may have the
// cut and need the undo. The clip looks the same either way: whole again at 4 beats, with the
// later name.
it.each([false, true])("never sends what was undone before, unless the service may have it: %s", (isSent) => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 4 })] }));
  edit(store, "mine", split);
  if (isSent) claimNextOutboxEntry(store, PROJECT_ID);
  undo(store, "mine");
  edit(store, "name", updateClip({ name: "Mine" }));
  // Nothing has come from others, and the entries are weighed all the same.
  const { undoneClientOpIds } = applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations: [] });
  expect(undoneClientOpIds).toEqual(isSent ? undefined : ["mine", "undo mine"]);
  const waiting = listOutboxEntries(store, PROJECT_ID).map(({ outbox }) => outbox.clientOpId);
  expect(waiting).toEqual(isSent ? ["mine", "undo mine", "name"] : ["name"]);
  expect(present(store).clips).toMatchObject([{ name: "Mine", lengthBeats: 4 }]);
});

// The outer array holds the cases and the next one the arguments, so `theirs` is an empty list in
// the first case and one change of the pan in the second.
it.each([[[]], [[updateTrack({ pan: 0.5 })]]])(
  "goes on listing the agent's changes that were taken back before they were sent, when others make %j",
  (theirs) => {
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack()] }));
    playAgentTurn(store, "run", { changes: { name: [updateTrack({ name: "Mine" })] } });
    const request = { projectId: PROJECT_ID, clientOpId: "revert", canonicalReceiptReferences: ["name"] };
    revertAgentMutations(store, { ...request, mode: "guarded" });
    catchUp(store, ...theirs);
    // A function, because the lists are read again after the undo of the revert.
    const listed = () => [
      listCommittedReceiptReferences(store, PROJECT_ID, ["run-answer"]),
      [...store.agentRuns.listRevertedReceiptReferences(PROJECT_ID)],
    ];
    expect(listed()).toEqual([["name"], ["name"]]);
    expect(listOutboxEntries(store, PROJECT_ID)).toEqual([]);
    // The revert's entry has left the outbox, yet its step can still be recalled. Undoing it takes
    // "name" off the reverted list, and the change stays listed as committed.
    undo(store, "revert", "revert");
    expect(listed()).toEqual([["name"], []]);
  },
);

it("takes the agent's notes back between those that others wrote before they had them, and after", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  // Each pitch gets a beat of its own in the order given, so a single one lands on 1:1.
  const write = (...pitches: string[]) =>
    updateClip({ ravoscript: pitches.map((pitch, beat) => `N: ${pitch} @1:${beat + 1} → 1`).join("\n") });
  playAgentTurn(store, "run", { changes: { notes: [write("C4")] } });
  catchUp(store, write("D4"));
  // The entry is confirmed with the operations as they were claimed, after the others' D4 had come
  // in, and at the revision that follows the one found.
  const { operation, confirmedRevision: found } = claimNextOutboxEntry(store, PROJECT_ID)!;
  const confirmed = { clientOpId: "notes", ops: operation.ops, source: "http" } as const;
  confirmOperation(store, { ...confirmed, projectId: PROJECT_ID, remoteRevision: confirmedRevision(found + 1) });
  // Sorted, so the test doesn't depend on the order in which merged lines are written.
  const notes = () => present(store).clips[0]!.ravoscript.split("\n").sort();
  expect(notes()).toEqual(["N: C4 @1:1 → 1", "N: D4 @1:1 → 1"]);
  catchUp(store, updateClip({ ravoscript: [...notes(), "N: E4 @1:2 → 1"].join("\n") }));
  const request = { projectId: PROJECT_ID, clientOpId: "revert", canonicalReceiptReferences: ["notes"] };
  revertAgentMutations(store, { ...request, mode: "guarded" });
  // Only the agent's C4 goes. D4 was there before the others had the agent's note and E4 came
  // after, and both stay.
  expect(notes()).toEqual(["N: D4 @1:1 → 1", "N: E4 @1:2 → 1"]);
});

// One revert covers changes of a track and of a clip. As neither was sent, all three entries go
// and the others' name and place stand.
it("leaves it also where the agent's changes were taken back before they were sent", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack()], clips: [testClip()] }));
  playAgentTurn(store, "run", {
    changes: { name: [updateTrack({ name: "Mine" })], place: [updateClip({ startBeat: 12 })] },
  });
  const canonicalReceiptReferences = ["place", "name"];
  revertAgentMutations(store, {
    projectId: PROJECT_ID,
    clientOpId: "revert",
    canonicalReceiptReferences,
    mode: "guarded",
  });
  catchUp(store, updateTrack({ name: "Theirs" }), updateClip({ startBeat: 20 }));
  expect(present(store)).toMatchObject({ tracks: [{ name: "Theirs" }], clips: [{ startBeat: 20 }] });
  expect(listOutboxEntries(store, PROJECT_ID)).toEqual([]);
});

it("goes on with what was made of something after a change of it was undone", () => {
  const sound = testAudioClip(8);
  const tracks = [testTrack({ trackKind: "audio" })];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [sound] }, { tempo: 120 }));
  edit(store, "volume", updateTrack({ volume: 0.5 }));
  // Each change is undone at once, which leaves two cancelled pairs between the volume and the
  // drags.
  for (const [edited, op] of Object.entries({ name: updateClip({ name: "Mine" }), tempo: setTempo(90) })) {
    edit(store, edited, op);
    undo(store, edited);
  }
  // As a drag is sent: versions have to match.
  for (const startBeat of [20, 24]) {
    // Read anew for each drag. These versions count the undone edits as well, so what the drags
    // expect has to be adjusted once those entries are gone.
    const { version: expectedVersion } = present(store).clips[0]!;
    const ops = [updateClip({ startBeat, expectedVersion })];
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: `drag to ${startBeat}`, ops });
  }
  // The first round drops the cancelled pairs. The second shows that the drags left over still
  // replay without a conflict.
  for (const pan of [0.5, -0.5]) {
    expect(catchUp(store, updateTrack({ pan }))).not.toHaveProperty("replayConflict");
    expect(present(store)).toMatchObject({ tracks: [{ pan, volume: 0.5 }], clips: [{ startBeat: 24 }] });
  }
  const waiting = listOutboxEntries(store, PROJECT_ID).map(({ outbox }) => outbox.clientOpId);
  expect(waiting).toEqual(["volume", "drag to 20", "drag to 24"]);
});

// Edit and undo cancel out here, but others have deleted the same track. Dropping the pair would
// lose the track and its clip, so the undo has to hold.
it("sends the undo of what the service has got meanwhile", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack()], clips: [testClip()] }));
  edit(store, "mine", deleteTrack);
  undo(store, "mine");
  catchUp(store, deleteTrack);
  expect(present(store)).toMatchObject({ tracks: [{ id: TRACK_ID }], clips: [{ id: clipId }] });
});

it("sends the undo of what was sent without an answer, when the service hands out the whole project", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  edit(store, "mine", updateClip({ name: "Mine" }));
  claimNextOutboxEntry(store, PROJECT_ID);
  undo(store, "mine");
  const entityBootstrapSnapshot = testSnapshot({ revision: 8, clips: [testClip({ name: "Mine" })] });
  // A copy of the whole project comes in place of events, with the name "Mine" already in it. No
  // event tells that the edit has arrived, so the undo must not be dropped as having nothing to
  // take back.
  const operation = { revision: confirmedRevision(8), ops: [], source: "http", entityBootstrapSnapshot } as const;
  applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations: [operation] });
  expect(present(store).clips).toMatchObject([{ name: "Clip" }]);
  // A later change by others must not bring the undone name back.
  catchUp(store, updateClip({ startBeat: 20 }));
  expect(present(store).clips).toMatchObject([{ name: "Clip", startBeat: 20 }]);
});

it("asks nothing when another device shortens a clip that was cut, replaced by its piece, brought back and moved here", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 4 })] }));
  edit(store, "cut", split);
  edit(store, "name", updateClip({ name: "Mine" }));
  undo(store, "name");
  // The piece from behind the cut takes the place of the clip. The undo brings the clip back,
  // still cut to its first 2 beats.
  edit(store, "replace", { type: "clip.delete", clipId }, { type: "clip.move", clipId: testId(61), startBeat: 0 });
  undo(store, "replace");
  const { version: expectedVersion } = present(store).clips.find(({ id }) => id === clipId)!;
  const ops = [updateClip({ startBeat: 20, expectedVersion })];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "drag", ops });
  // Others shorten the clip as they know it, without the cut, to 1 beat. That ends before the cut
  // at beat 2, so the piece has nothing left to hold: the cut is reported as lost, and only the
  // dragged clip remains.
  const outcome = catchUp(store, { type: "clip.resize", clipId, lengthBeats: 1 });
  expect(outcome).not.toHaveProperty("replayConflict");
  expect(outcome).toMatchObject({ lostCuts: [{ id: clipId }] });
  expect(present(store).clips).toMatchObject([{ id: clipId, startBeat: 20, lengthBeats: 1 }]);
});
