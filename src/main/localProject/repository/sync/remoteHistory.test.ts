/*
 * Runs confirmations and catch-ups against a seeded store and checks what they leave in the
 * snapshots, the log, the outbox and the conflict context. Each case opens a project at revision 5
 * with local edits waiting, lets answers or remote operations arrive, and reads the state back.
 * Edits get the ids "a", "b" and so on by their position, and the cases refer to them by these.
 * Where something must be refused or ignored, the stored rows are taken before and compared after.
 */
import type { CatalogLifecycle, RemoteCatchUpOperation } from "@corvane/agent";
import { confirmedRevision, type ProjectOperation, snapshotsEquivalent } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { readReplayBasis, setReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmOperation } from "./confirmation.ts";
import { readConflictContext } from "./conflictContext.ts";
import { getOutboxEntry, listOutboxEntries } from "./outboxRows.ts";
import { markOutboxTombstoned } from "./outboxTombstone.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";

const clipId = testClip().id;
const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
const rename = (name: string): ProjectOperation => ({ type: "clip.update", clipId, patch: { name } });
const deletion: ProjectOperation = { type: "clip.delete", clipId };

/** At revision 5, with the edits "a", "b" and so on waiting. */
function openWith(...edits: ProjectOperation[]): LocalProjectStore {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  for (const [index, edit] of edits.entries()) {
    // Character code 97 is "a", so the edit at index 2 gets the id "c".
    const clientOpId = String.fromCharCode(97 + index);
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [edit], guardPolicy: "latest" });
  }
  return store;
}

/**
 * Without `ops` the answer only names the edit, and what the log has for it is applied.
 */
const confirm = (store: LocalProjectStore, clientOpId: string, revision: number, ops: ProjectOperation[] = []) =>
  confirmOperation(store, {
    projectId: PROJECT_ID,
    clientOpId,
    remoteRevision: confirmedRevision(revision),
    ops,
    source: "http",
  });

/**
 * The fixed time keeps the entries the same from run to run. `more` adds what a case needs, such
 * as the client id of an own edit or a whole snapshot.
 */
const remote = (revision: number, ops: ProjectOperation[], more: Partial<RemoteCatchUpOperation> = {}) =>
  ({ revision: confirmedRevision(revision), ops, source: "realtime", occurredAt: 1000, ...more }) as const;
const catchUp = (store: LocalProjectStore, ...operations: RemoteCatchUpOperation[]) =>
  applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });

const stateOf = (store: LocalProjectStore) => requireProjectState(store, PROJECT_ID);
const statusOf = (store: LocalProjectStore, clientOpId: string) =>
  findOperationByClientOpId(store, PROJECT_ID, clientOpId)?.status;

describe("a confirmation", () => {
  it("moves an edit into the confirmed project and leaves the working one as it was", () => {
    const store = openWith(tempo(90), rename("B"));
    const outcome = confirm(store, "a", 6);
    // Only "a" has moved over: the confirmed clip is still called "Clip", as the renaming waits on
    // top of it. The generation is 3 after two edits and stays there, because the user sees
    // nothing new.
    expect(outcome).toMatchObject({
      duplicate: false,
      workingProjectionChanged: false,
      transition: { baseWorkingGeneration: 3, resultingWorkingGeneration: 3 },
      state: {
        confirmedRevision: 6,
        confirmedSnapshot: { revision: 6, project: { tempo: 90, revision: 6 }, clips: [{ name: "Clip" }] },
        workingSnapshot: { revision: 6, project: { tempo: 90, revision: 6 }, clips: [{ name: "B" }] },
      },
    });
    expect(findOperationByClientOpId(store, PROJECT_ID, "a")).toMatchObject({ status: "confirmed", remoteRevision: 6 });
    expect(listOutboxEntries(store, PROJECT_ID)).toHaveLength(1);

    // The same answer may come twice. The second is reported as a duplicate and must not write a
    // row.
    const before = storedRows(store);
    expect(confirm(store, "a", 6)).toMatchObject({ duplicate: true, workingProjectionChanged: false });
    expect(storedRows(store)).toEqual(before);
  });

  it("of an unknown edit is kept as history", () => {
    const store = openWith();
    // The log has no entry for this id, so the operations of the answer are all there is to apply.
    // An answer without any still moves the revision on and is logged on the base of 6.
    expect(confirm(store, "new", 6, [tempo(99)]).state.workingSnapshot.project.tempo).toBe(99);
    expect(confirm(store, "empty", 7).state.confirmedRevision).toBe(7);
    expect(findOperationByClientOpId(store, PROJECT_ID, "empty")).toMatchObject({ baseRevision: 6, ops: [] });
  });

  it("changes nothing when it can't be right", () => {
    const store = openWith(tempo(90), {
      type: "clip.create",
      clip: { id: testId(60), trackId: TRACK_ID, startBeat: 8 },
    });
    // Gives "b" a status that can't be confirmed by the next revision, while the catch-up below
    // adds an entry that was never an own one.
    markOutboxTombstoned(store, "b", { kind: "clip.create.cancelled", clipId: testId(60), tombstonedAt: 1 });
    catchUp(store, remote(6, [rename("C")], { clientOpId: "theirs" }));
    const before = storedRows(store);
    // After "theirs" the confirmed revision is 6, so 7 would be next and 8 leaves one out.
    const gap = { confirmed: 6, remote: 8, message: "Remote revision 8 is not contiguous after confirmed revision 6" };
    expect(() => confirm(store, "a", 8)).toThrow(expect.objectContaining(gap));
    for (const [id, status] of [
      ["theirs", "remote"],
      ["b", "tombstoned"],
    ] as const) {
      // Revision 7 is the right one here, so it is the status alone that refuses.
      const message = `Cannot confirm operation in status "${status}"`;
      expect(() => confirm(store, id, 7)).toThrow(expect.objectContaining({ status, message }));
    }
    expect(storedRows(store)).toEqual(before);
  });
});

describe("a whole project that has an edit whose answer is still on its way", () => {
  const create: ProjectOperation = { type: "clip.create", clip: { id: testId(60), trackId: TRACK_ID, startBeat: 8 } };

  /** It has all but "c" at revision 9, and doesn't say so. */
  function openTakenOver(): LocalProjectStore {
    const store = openWith(create, deletion, tempo(90));
    // The effects of "a" and "b" are in this snapshot: the new clip is there and the deleted one
    // is gone. The tempo of "c" is not. As the operation carries no client id, nothing tells which
    // edits are included.
    const clips = [testClip({ id: testId(60), startBeat: 8 })];
    catchUp(store, remote(9, [], { entityBootstrapSnapshot: testSnapshot({ revision: 9, clips }) }));
    // Replaying "a" on top of the snapshot would create its clip a second time, which is how the
    // conflict comes about.
    expect(readConflictContext(store, PROJECT_ID)?.reason).toMatch("Clip already exists");
    return store;
  }

  it("has it confirmed when the answer comes, and the others wait on", () => {
    const store = openTakenOver();
    // Revision 6 lies behind the confirmed 9, yet above the 5 on which the edit was made, so it is
    // taken as a late answer. It must neither lower the revision nor apply the edit again.
    const { state, duplicate } = confirm(store, "a", 6);
    expect(duplicate).toBe(false);
    expect(state).toMatchObject({ confirmedRevision: 9, confirmedSnapshot: { revision: 9, project: { tempo: 120 } } });
    // With "a" no longer replayed the conflict is gone, and "c" puts its tempo of 90 over the
    // confirmed 120.
    expect(state.workingSnapshot).toMatchObject({ project: { tempo: 90 }, clips: [{ id: testId(60) }] });
    expect(readConflictContext(store, PROJECT_ID)).toBeNull();
    // The deletion had nothing left to delete, and was given up.
    expect(statusOf(store, "b")).toBe("tombstoned");
    // An edit that was given up here is still confirmed when its late answer shows that the
    // service had accepted it.
    confirm(store, "b", 7);
    expect(["a", "b", "c"].map((id) => statusOf(store, id))).toEqual(["confirmed", "confirmed", "pending"]);
  });

  it("takes no other answer for late", () => {
    const store = openTakenOver();
    const before = storedRows(store);
    // Before the edit was made, another's revision, and an edit of nobody's.
    for (const [id, revision] of [
      ["a", 5],
      ["a", 9],
      ["new", 6],
    ] as const) {
      // All three fail as a gap after 9 would, since none of them qualifies as a late answer.
      expect(() => confirm(store, id, revision)).toThrow(`${revision} is not contiguous after confirmed revision 9`);
    }
    expect(storedRows(store)).toEqual(before);
  });
});

describe("a catch-up", () => {
  it("puts waiting edits on top of what others did", () => {
    const store = openWith(rename("Mine"));
    // Revision 5 is confirmed already and left out, so two are applied and the tempo of 1 never
    // shows. Both together raise the generation by a single step, from 2 to 3. The waiting name is
    // replayed last and wins over "Theirs".
    const outcome = catchUp(store, remote(5, [tempo(1)]), remote(6, [tempo(90)]), remote(7, [rename("Theirs")]));
    expect(outcome).toMatchObject({
      appliedCount: 2,
      projectUpdated: true,
      transition: { baseWorkingGeneration: 2, resultingWorkingGeneration: 3 },
      state: { confirmedRevision: 7, workingSnapshot: { project: { tempo: 90 }, clips: [{ name: "Mine" }] } },
    });
    const before = storedRows(store);
    // Revision 6 has been passed, so other content under the same number is ignored.
    expect(catchUp(store, remote(6, [tempo(70)]))).toMatchObject({ appliedCount: 0, workingProjectionChanged: false });
    expect(storedRows(store)).toEqual(before);
  });

  it("confirms own edits that had been accepted, and applies none twice", () => {
    const create = (id: string): ProjectOperation => ({
      type: "clip.create",
      clip: { id, trackId: TRACK_ID, startBeat: 8 },
    });
    const store = openWith(create(testId(60)), rename("B"));
    // The edit was cancelled here, but the service had accepted it before. Its return at revision
    // 6 has to bring the clip back.
    markOutboxTombstoned(store, "a", { kind: "clip.create.cancelled", clipId: testId(60), tombstonedAt: 1 });
    const outcome = catchUp(
      store,
      remote(6, [create(testId(60))], { clientOpId: "a" }),
      remote(7, [], { clientOpId: "b" }),
      remote(8, [create(testId(60))], { clientOpId: "a" }),
    );
    expect(outcome).toMatchObject({
      appliedCount: 3,
      confirmedClientOpIds: ["a", "b"],
      state: { confirmedRevision: 8 },
    });
    expect(outcome.state.workingSnapshot.clips).toMatchObject([{ name: "B" }, { id: testId(60) }]);
    expect(listOutboxEntries(store, PROJECT_ID)).toEqual([]);
  });

  it("takes over a whole project, which may be revisions ahead", () => {
    const store = openWith(rename("Mine"));
    // A version that arrives as text has to be stored as a number, which the check for 7 below
    // shows.
    const tracks = stateOf(store).confirmedSnapshot.tracks.map((track) => ({ ...track, version: "7" as never }));
    // The snapshot says revision 1 itself. What counts is the 10 of its operation: 11 follows on
    // it without a gap, though 6 to 9 never came.
    const entityBootstrapSnapshot = testSnapshot({ revision: 1, tracks, clips: [testClip()] }, { tempo: 77 });
    const outcome = catchUp(store, remote(10, [], { entityBootstrapSnapshot }), remote(11, [tempo(78)]));
    expect(outcome).toMatchObject({
      entityBootstrap: true,
      state: {
        confirmedSnapshot: { revision: 11, tracks: [{ version: 7 }] },
        workingSnapshot: { project: { tempo: 78 }, clips: [{ name: "Mine" }] },
      },
    });
  });

  it("starts a project that isn't here yet", () => {
    const store = openWith();
    const projectId = testId(50);
    const snapshot = testSnapshot({ projectId });
    const operations = [remote(5, [], { entityBootstrapSnapshot: snapshot })];
    expect(applyRemoteCatchUp(store, { projectId, operations }).state.workingSnapshot).toEqual(snapshot);
  });

  it("gives up an edit of what others have deleted, and says so", () => {
    const store = openWith(rename("Mine"));
    // One edit with two operations, of which only the renaming depends on the clip.
    const both = { projectId: PROJECT_ID, clientOpId: "both", ops: [rename("Mine too"), tempo(90)] };
    applyLocalMutation(store, { ...both, guardPolicy: "latest" });
    const outcome = catchUp(store, remote(6, [deletion]));
    // Both are reported with the name that the clip last had here, also "a", which had called it
    // "Mine".
    const dropped = ["a", "both"].map((clientOpId) => ({
      clientOpId,
      entityKinds: ["clip"],
      parts: [{ name: "Mine too", trackName: "Track" }],
    }));
    expect(outcome.droppedOperations).toEqual(dropped);
    expect(outcome.state.workingSnapshot).toMatchObject({ project: { tempo: 90 }, clips: [] });
    // With its only operation gone, "a" is given up and leaves the outbox. The other stays pending
    // with the tempo alone.
    expect([statusOf(store, "a"), getOutboxEntry(store, "a")]).toEqual(["tombstoned", null]);
    expect(getOutboxEntry(store, "both")?.operation).toMatchObject({ status: "pending", ops: [tempo(90)] });
  });

  it("keeps both of two tracks that were given the same name", () => {
    const create = (id: string): ProjectOperation => ({ type: "track.create", track: { id, name: "Track 2" } });
    const store = openWith(create(testId(70)));
    const { state } = catchUp(store, remote(6, [create(testId(80))]));
    // The waiting track is replayed on a project that has the name by then, so one gets a further
    // number. Only the names are compared, not which id has which.
    expect(state.workingSnapshot.tracks.map(({ name }) => name)).toEqual(["Track", "Track 2", "Track 2 2"]);
  });

  it("leaves a gap out as a whole", () => {
    const store = openWith(tempo(90));
    const before = storedRows(store);
    // Revision 6 is in order and is applied before 8 fails. Still none of it may stay, or the
    // project would be left halfway.
    expect(() => catchUp(store, remote(6, [tempo(80)]), remote(8, [tempo(81)]))).toThrow(
      /8 is not contiguous after .* 6/,
    );
    expect(storedRows(store)).toEqual(before);
  });
});

describe("local work that doesn't go on", () => {
  // The clip is 4 beats long. At 8 it runs into the one that others put at beat 6, at 4 it
  // doesn't.
  const resize = (lengthBeats: number): ProjectOperation => ({ type: "clip.resize", clipId, lengthBeats });
  const inTheWay = { id: testId(61), trackId: TRACK_ID, startBeat: 6 };
  const putInTheWay: ProjectOperation = { type: "clip.create", clip: inTheWay };
  const reason = "Clip overlaps an existing clip on this track.";

  it("becomes a conflict, while the project stays as the user saw it", () => {
    const store = openWith(tempo(90), resize(8));
    const { workingSnapshot } = stateOf(store);
    const outcome = catchUp(store, remote(6, [putInTheWay]));
    const conflict = { conflictedClientOpIds: ["b"], reason, snapshot: { revision: 6 } };
    // The confirmed side moves on to revision 6 while the working one keeps its clips and its
    // generation. The conflict names only "b", since the tempo of "a" could be replayed.
    expect(outcome).toMatchObject({ replayConflict: conflict, workingProjectionChanged: false });
    expect(outcome.transition).toEqual({ baseWorkingGeneration: 3, resultingWorkingGeneration: 3 });
    expect(readConflictContext(store, PROJECT_ID)).toMatchObject(conflict);
    expect(getOutboxEntry(store, "b")).toMatchObject({
      outbox: { state: "conflict", lastError: reason },
      operation: { status: "conflict" },
    });
    const state = stateOf(store);
    // The two snapshots now differ on purpose: the confirmed one has both clips, with the old
    // length, and the working one has what the user made.
    expect(state).toMatchObject({ confirmedRevision: 6, confirmedSnapshot: { clips: [{ lengthBeats: 4 }, inTheWay] } });
    expect(state.workingSnapshot.clips).toEqual(workingSnapshot.clips);

    // Its answer comes late: the service had accepted it before the other device's edit.
    expect(confirm(store, "a", 7).state.workingSnapshot.clips).toEqual(workingSnapshot.clips);
    expect(readConflictContext(store, PROJECT_ID)).not.toBeNull();
    // What the user sees can be edited.
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "c", ops: [resize(7)], guardPolicy: "latest" });
    // The new edit goes on top of the kept snapshot. A replay from the confirmed one would fail at
    // the overlap again.
    expect(stateOf(store).workingSnapshot.clips).toMatchObject([{ lengthBeats: 7 }]);
    // The service accepted "b" in another form that first removes the clip in the way. An entry in
    // conflict can be confirmed too, and the length of 7 that still waits then fits.
    catchUp(store, remote(8, [{ type: "clip.delete", clipId: inTheWay.id }, resize(8)], { clientOpId: "b" }));
    expect(readConflictContext(store, PROJECT_ID)).toBeNull();
  });

  it("doesn't keep a confirmation from being one", () => {
    const store = openWith(tempo(90), resize(8));
    // The answer carries more than the edit it confirms, and this puts the obstacle in the way of
    // "b".
    const outcome = confirm(store, "a", 6, [putInTheWay]);
    expect(outcome).toMatchObject({ duplicate: false, state: { confirmedRevision: 6 } });
    // The caller learns of a confirmation that worked. The conflict of the other edit is found in
    // the conflict context instead.
    expect(outcome).not.toHaveProperty("replayConflict");
    expect([statusOf(store, "a"), statusOf(store, "b")]).toEqual(["confirmed", "conflict"]);
    expect(readConflictContext(store, PROJECT_ID)).toMatchObject({ conflictedClientOpIds: ["b"], reason });
  });
});

it("blocks the sync of a project whose history can't be replayed here, and keeps nothing of that history", () => {
  const store = openWith(tempo(90));
  const before = storedRows(store);
  // A track without an id can't be replayed, because a new id made up here would differ from that
  // on other devices.
  const unnamed: ProjectOperation = { type: "track.create", track: { name: "Bass" } };
  expect(() => catchUp(store, remote(6, [tempo(80)]), remote(7, [unnamed]))).toThrow(/replay never generates ids/);
  expect(storedRows(store)).toEqual(before);
  // The block must outlast the rollback of the history, so it is there although the compared rows
  // are as before. It names no edit, since no local one is at fault.
  expect(readConflictContext(store, PROJECT_ID)).toMatchObject({
    conflictedClientOpIds: [],
    reason: "cloud history needs repair",
    syncBlocked: "cloud_history_needs_repair",
  });
});

it.each<CatalogLifecycle>(["local_only", "publishing", "publish_blocked"])(
  "refuses history of a project that is %s",
  (lifecycle) => {
    const store = openWith();
    store.db.prepare("UPDATE local_project_catalog SET lifecycle = ?").run(lifecycle);
    const message = `Project "${PROJECT_ID}" is ${lifecycle}; remote history applies only after publication cutover`;
    // Both ways in are closed, so an answer can't get past the rule that holds for a catch-up.
    expect(() => catchUp(store, remote(6, [tempo(80)]))).toThrow(expect.objectContaining({ lifecycle, message }));
    expect(() => confirm(store, "new", 6)).toThrow(message);
  },
);

it("keeps a working snapshot that stands for itself until all local work is settled", () => {
  const store = openWith(tempo(90));
  // From here on the working snapshot isn't rebuilt from the confirmed one while edits wait.
  setReplayBasis(store, PROJECT_ID, "stored_snapshot");
  const kept = catchUp(store, remote(6, [rename("Theirs")]));
  // The working snapshot takes the new revision but not the new name. Its generation stays at 2,
  // as one edit had left it.
  expect(kept.state).toMatchObject({
    confirmedRevision: 6,
    workingSnapshot: { revision: 6, clips: [{ name: "Clip" }] },
  });
  expect(kept.transition.resultingWorkingGeneration).toBe(2);
  const settled = confirm(store, "a", 7);
  // Confirming "a" settles the last edit. Now the working snapshot is taken from the confirmed
  // one, which brings in "Theirs", and the basis goes back to "confirmed".
  expect(settled.state.workingSnapshot).toMatchObject({ project: { tempo: 90 }, clips: [{ name: "Theirs" }] });
  expect(snapshotsEquivalent(settled.state.workingSnapshot, settled.state.confirmedSnapshot)).toBe(true);
  expect(readReplayBasis(store, PROJECT_ID)).toBe("confirmed");
});
