/*
 * Drives a project that can't sync through its ways out, starting anew from a cloud copy or
 * settling a conflict for one side, and checks what is stored afterwards. A test opens a seeded
 * store, queues local edits as log entries, brings about a refusal or a clash with another device,
 * and then calls the recovery. Where a recovery has to leave the project alone, the rows are read
 * before and after and must be equal. The `reseed` and `resolve` helpers send the same request key
 * each time, so a second call on one store shows whether the first was recorded as done.
 */
import type { ReseedFromCloudInput, ResolveConflictInput } from "@corvane/agent";
import { type EngineProjectSnapshot, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { catchUp } from "../../testing/otherDevice.ts";
import { insertLogEntry, PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { readEntryGuardPolicy } from "../edits/guardPolicy.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { blockProjectSync, readConflictContext, setConflictContext } from "./conflictContext.ts";
import { resolveConflict } from "./conflictResolution.ts";
import { insertLeadingEntry } from "./missingFromCloudEntry.ts";
import { markOutboxConflict } from "./outboxReports.ts";
import { listOutboxEntries } from "./outboxRows.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";
import { previewReseed, reseedFromCloud } from "./reseedFromCloud.ts";

const clip = testClip();
/**
 * The edit applies only to a clip at the expected version, and a rename raises that version by
 * one. A second rename queued behind the first must therefore expect 2.
 */
const rename = (name: string, version = 1): ProjectOperation => ({
  type: "clip.update",
  clipId: clip.id,
  patch: { name, expectedVersion: entityVersion(version) },
});
/**
 * Carries no expected version, so changes by others can't make it clash the way a rename does.
 */
const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
const createClip: ProjectOperation = { type: "clip.create", clip: { id: testId(60), trackId: TRACK_ID, startBeat: 8 } };

/** At revision 5, with the edits "a", "b" and so on waiting. */
function openWith(...edits: ProjectOperation[]): LocalProjectStore {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [clip] }));
  for (const [index, edit] of edits.entries()) {
    // Each edit is a mutation of its own and so gets its own log entry. Character code 97 is "a",
    // so the edits at index 0, 1 and 2 get "a", "b" and "c".
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: String.fromCharCode(97 + index), ops: [edit] });
  }
  return store;
}

/**
 * Tempo 70 differs from the 90 and 91 that the tests set locally, so the tempo alone tells whose
 * work is in the result.
 */
const cloudAt = (revision: number, clips = [clip]): EngineProjectSnapshot =>
  testSnapshot({ revision, clips }, { tempo: 70 });
/**
 * The input is spread last, so a test can replace any of these defaults.
 */
const reseed = (store: LocalProjectStore, input: Partial<ReseedFromCloudInput>) =>
  reseedFromCloud(store, {
    projectId: PROJECT_ID,
    snapshot: cloudAt(12),
    requestKey: "key",
    pending: "reapply",
    ...input,
  });
const resolve = (store: LocalProjectStore, action: ResolveConflictInput["action"], snapshot?: EngineProjectSnapshot) =>
  resolveConflict(store, { projectId: PROJECT_ID, action, requestKey: "key", snapshot });

const statusesOf = ({ db }: LocalProjectStore) =>
  db.prepare("SELECT client_op_id, status FROM project_operation_log ORDER BY local_sequence").raw().all();

/** The disk is full when all is written and only the commit is left. */
function failAtCommit({ db }: LocalProjectStore): { mend(): void } {
  // Room 1 is never inserted, so the row that the trigger puts in `page` refers to nothing. As the
  // reference is deferred, SQLite checks it at the commit and not at the insert; otherwise the
  // update of `project_state` itself would fail, with later writes never tried.
  db.exec(`
    CREATE TABLE room (id INTEGER PRIMARY KEY);
    CREATE TABLE page (room REFERENCES room DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER fill AFTER UPDATE ON project_state BEGIN INSERT INTO page VALUES (1); END;
  `);
  // Dropping the trigger is enough, since the rows in `page` were rolled back together with the
  // rest.
  return { mend: () => db.exec("DROP TRIGGER fill") };
}

describe("a project that starts anew from the hosted service's copy", () => {
  it("puts local work on top and makes again what the service has lost", () => {
    const store = openWith(tempo(90), createClip);
    markOutboxConflict(store, "a", "refused");
    blockProjectSync(store, PROJECT_ID, 1);
    // An edit in conflict counts as pending too. Only the clip that was confirmed before and isn't
    // in the copy is missing; the one that "b" creates was never confirmed.
    expect(previewReseed(store, PROJECT_ID, cloudAt(12, []))).toEqual({
      pendingCount: 2,
      missing: { tracks: [], clips: [clip.id], automationLanes: [] },
    });
    const outcome = reseed(store, { snapshot: cloudAt(12, []) });
    expect(outcome).toMatchObject({ status: "applied", reapplied: 2, recreated: 1, discarded: 0 });
    expect(outcome).toMatchObject({ patch: { entityBootstrap: true }, transition: { baseWorkingGeneration: 3 } });
    // The confirmed side is the copy as it came, without clips. The clip that is made again exists
    // only in the working side until its entry has been sent.
    expect(getProjectState(store, PROJECT_ID)).toMatchObject({
      confirmedRevision: 12,
      confirmedSnapshot: { revision: 12, clips: [] },
      workingSnapshot: { revision: 12, project: { tempo: 90 }, clips: [{ id: clip.id }, { id: testId(60) }] },
      workingGeneration: 3,
    });
    // The entry that makes the clip again takes its id from the request key and goes first, so
    // that edits to that clip would find it there. "a" was in conflict and waits again.
    expect(listOutboxEntries(store, PROJECT_ID).map(({ outbox }) => [outbox.clientOpId, outbox.state])).toEqual([
      ["key:recreate", "pending"],
      ["a", "pending"],
      ["b", "pending"],
    ]);
    expect(readConflictContext(store, PROJECT_ID)).toBeNull();

    const before = storedRows(store);
    // Copy and choice differ from the first call, but the key is the same: the answer repeats the
    // first counts and nothing is carried out.
    const again = reseed(store, { snapshot: cloudAt(99), pending: "discard" });
    expect(again).toMatchObject({ status: "applied", reapplied: 2, recreated: 1, discarded: 0, replayed: true });
    expect(storedRows(store)).toEqual(before);
  });

  it("can do without local work, but keeps what the service has accepted", () => {
    const store = openWith(tempo(90), tempo(91), createClip);
    markOutboxConflict(store, "b", "refused");
    const committed = [
      { clientOpId: "a", revision: 12 },
      { clientOpId: "c", revision: 13 },
    ];
    // The copy is at 12, so "a", accepted at 12, is part of it and gets confirmed. "c" was
    // accepted at 13, which is beyond the copy, so it is discarded together with "b": two in all.
    expect(reseed(store, { pending: "discard", committed })).toMatchObject({ reapplied: 0, discarded: 2 });
    expect(findOperationByClientOpId(store, PROJECT_ID, "a")).toMatchObject({ remoteRevision: 12, source: "http" });
    // The copy doesn't have the last one yet, whatever the service says of it.
    expect(statusesOf(store)).toEqual([
      ["a", "confirmed"],
      ["b", "tombstoned"],
      ["c", "tombstoned"],
    ]);
    // The tempo is 70, not the 90 of "a": an accepted edit is taken to be in the copy and isn't
    // applied again.
    expect(getProjectState(store, PROJECT_ID)?.workingSnapshot).toEqual(cloudAt(12));
  });

  it("doesn't make again what an accepted edit has deleted", () => {
    const store = openWith({ type: "clip.delete", clipId: clip.id });
    // The clip was confirmed before and is missing from the copy, as in the first test, but here
    // an edit accepted at 12 explains why.
    const outcome = reseed(store, { snapshot: cloudAt(12, []), committed: [{ clientOpId: "a", revision: 12 }] });
    expect(outcome).toMatchObject({ reapplied: 0, recreated: 0, state: { workingSnapshot: { clips: [] } } });
  });

  it("keeps an accepted edit that the copy doesn't have yet", () => {
    const store = openWith(tempo(90));
    // 13 is beyond the copy's 12, so "a" isn't confirmed yet; it goes on waiting and puts tempo 90
    // on top of the copy's 70.
    reseed(store, { committed: [{ clientOpId: "a", revision: 13 }] });
    expect(getProjectState(store, PROJECT_ID)?.workingSnapshot.project.tempo).toBe(90);
    // The edit now arrives under its own client id, and only with this does the confirmed side get
    // tempo 90.
    const operations = [{ revision: 13 as never, clientOpId: "a", ops: [tempo(90)], source: "http" as const }];
    applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });
    expect(getProjectState(store, PROJECT_ID)?.confirmedSnapshot.project.tempo).toBe(90);
  });

  it("asks before it overwrites or gives up anything", () => {
    const store = openWith(rename("Mine"), tempo(90));
    // An earlier conflict with a reason of its own shows below that a refused request doesn't
    // replace it.
    setConflictContext(store, PROJECT_ID, { conflictedClientOpIds: [], reason: "Before", occurredAt: 1 });
    const before = storedRows(store);
    // "a" expects version 1 and the copy has 9, so it clashes. The tempo edit expects no version
    // and isn't named in the conflict.
    const changed = cloudAt(12, [testClip({ name: "Theirs", version: entityVersion(9) })]);
    expect(reseed(store, { snapshot: changed })).toMatchObject({
      status: "conflict",
      conflict: {
        conflictedClientOpIds: ["a"],
        reason: "An entity guarded by a pending edit changed in the cloud snapshot",
      },
    });
    expect(storedRows(store)).toEqual(before);
    expect(readConflictContext(store, PROJECT_ID)?.reason).toBe("Before");

    // The refused request left no record, so the same key is carried out here and not answered as
    // a repetition.
    expect(reseed(store, { snapshot: changed, force: true })).toMatchObject({ status: "applied", reapplied: 2 });
    // The forced rename goes on top of the copy's version 9, which makes it 10.
    expect(getProjectState(store, PROJECT_ID)?.workingSnapshot.clips).toMatchObject([{ name: "Mine", version: 10 }]);
    // The policy is stored with the entry, so it also holds when the entry is replayed later.
    expect(readEntryGuardPolicy(findOperationByClientOpId(store, PROJECT_ID, "a")!)).toBe("latest");
  });

  it("refuses a copy that is older than what is confirmed, and writes nothing", () => {
    const store = openWith(tempo(90));
    const before = storedRows(store);
    expect(() => reseed(store, { snapshot: cloudAt(4) })).toThrow(
      "The cloud copy is at revision 4, before the project's confirmed revision 5",
    );
    expect(storedRows(store)).toEqual(before);
    // A copy at exactly the confirmed revision is still accepted; only an older one is refused.
    expect(reseed(store, { snapshot: cloudAt(5) }).status).toBe("applied");
  });
});

it("carries a request out again that failed at the very end", () => {
  for (const recover of [
    (store: LocalProjectStore) => reseed(store, {}),
    (store: LocalProjectStore) => resolve(store, "restore-cloud", cloudAt(12)),
  ]) {
    const store = openWith(tempo(90));
    const before = storedRows(store);
    const disk = failAtCommit(store);
    expect(() => recover(store)).toThrow("FOREIGN KEY constraint failed");
    expect(storedRows(store)).toEqual(before);
    disk.mend();
    // Had the failed attempt left its key behind, this call would be answered as done with nothing
    // recovered.
    expect(recover(store)).not.toHaveProperty("replayed");
    expect(getProjectState(store, PROJECT_ID)?.confirmedRevision).toBe(12);
  }
});

it("puts what it makes again before everything that waits", () => {
  const store = openSeededStore();
  const ids = (["confirmed", "confirmed", "pending", "remote", "pending"] as const).map((status) =>
    insertLogEntry(store, { status, clientOpId: undefined }),
  );
  // The first entry that waits is at 3, so the new one takes 3 and the entries from there on move
  // to 4, 5 and 6. The remote entry keeps its place between the two pending ones.
  insertLeadingEntry(store, { projectId: PROJECT_ID, clientOpId: "new", ops: [tempo(90)], baseRevision: 5, now: 1 });
  const order = store.db.prepare("SELECT id, local_sequence FROM project_operation_log ORDER BY local_sequence").raw();
  const leading = findOperationByClientOpId(store, PROJECT_ID, "new")!;
  const expected = [ids[0], ids[1], leading.id, ids[2], ids[3], ids[4]];
  expect(order.all()).toEqual(expected.map((id, index) => [id, index + 1]));
});

describe("a conflict that is settled", () => {
  /** Another device has renamed the clip that "a" and "b" rename. */
  function openInConflict(): LocalProjectStore {
    const store = openWith(rename("Mine"), rename("Mine too", 2));
    // This rename takes the confirmed clip from version 1 to 2, so "a", which expects 1, no longer
    // fits. The conflict names only "a", where the replay stops.
    const operations = [{ revision: 6 as never, ops: [rename("Theirs")], source: "http" as const }];
    const { replayConflict } = applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });
    expect(replayConflict?.conflictedClientOpIds).toEqual(["a"]);
    return store;
  }

  it("for the local work has all of it applied, whatever versions it expected", () => {
    const store = openInConflict();
    const outcome = resolve(store, "keep-local");
    expect(outcome).toMatchObject({
      status: "resolved",
      state: { workingSnapshot: { clips: [{ name: "Mine too" }] } },
    });
    // The expected versions are rewritten to fit: the clip is at 2 after the other device's
    // rename, so "a" expects 2 and "b", coming after it, 3.
    expect(findOperationByClientOpId(store, PROJECT_ID, "a")?.ops).toEqual([rename("Mine", 2)]);
    expect(findOperationByClientOpId(store, PROJECT_ID, "b")?.ops).toEqual([rename("Mine too", 3)]);
    expect(listOutboxEntries(store, PROJECT_ID, ["pending"])).toHaveLength(2);
    expect(readConflictContext(store, PROJECT_ID)).toBeNull();
    // The key has been used, so even the opposite action changes nothing any more.
    expect(resolve(store, "restore-cloud")).toMatchObject({
      status: "resolved",
      patch: { workingProjectionChanged: false },
    });
  });

  it("stays one when local work can't be applied, and the request can be made again", () => {
    const store = openInConflict();
    // Creates a clip under an id that is taken, which fails whatever versions are expected, so
    // rewriting them as for "a" and "b" can't help.
    insertLogEntry(store, {
      clientOpId: "c",
      ops: [{ ...createClip, clip: { ...clip } } as never],
      status: "conflict",
    });
    const before = storedRows(store);
    const conflict = {
      conflictedClientOpIds: ["c"],
      reason: `Clip already exists: ${clip.id}`,
      snapshot: { revision: 6 },
    };
    expect(resolve(store, "keep-local")).toMatchObject({ status: "conflict", conflict });
    expect(storedRows(store)).toEqual(before);

    // The key ending in ":force" is what sets this request apart from the refused one. Now "c" is
    // given up, while "a" and "b" still wait to be sent.
    const forced = { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" } as const;
    expect(resolveConflict(store, forced)).toMatchObject({
      status: "resolved",
      droppedOperations: [{ clientOpId: "c" }],
      state: { workingSnapshot: { clips: [{ name: "Mine too" }] } },
    });
    expect(statusesOf(store)).toContainEqual(["c", "tombstoned"]);
    expect(listOutboxEntries(store, PROJECT_ID, ["pending"])).toHaveLength(2);
  });

  it("stays one when others have deleted what the local work was done to, until that may be given up", () => {
    const store = openSeededStore();
    const target = { kind: "track", trackId: TRACK_ID, param: "volume" } as const;
    const points = [{ timeBeats: 0, value: -6 }];
    const lane: ProjectOperation = {
      type: "automation.lane.create",
      lane: { id: testId(70), trackId: TRACK_ID, target, points },
    };
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "a", ops: [lane] });
    // With the track gone, the lane has nothing to belong to, and the edit consists of nothing
    // else that could be kept.
    expect(catchUp(store, { type: "track.delete", trackId: TRACK_ID }).replayConflict).toBeDefined();
    const before = storedRows(store);
    expect(resolve(store, "keep-local")).toMatchObject({
      status: "conflict",
      conflict: { conflictedClientOpIds: ["a"] },
    });
    expect(storedRows(store)).toEqual(before);
    const forced = { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" } as const;
    expect(resolveConflict(store, forced)).toMatchObject({ droppedOperations: [{ clientOpId: "a" }] });
  });

  it("is settled without a question when others have deleted the same", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [clip] }));
    const deletion: ProjectOperation = { type: "clip.delete", clipId: clip.id };
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "a", ops: [deletion] });
    markOutboxConflict(store, "a", "refused");
    catchUp(store, deletion);
    // Giving up the second deletion loses nothing, so no forced request is needed, and nothing is
    // left to send.
    expect(resolve(store, "keep-local")).toMatchObject({ status: "resolved" });
    expect(listOutboxEntries(store, PROJECT_ID)).toEqual([]);
  });

  it("for the hosted service's copy needs one", () => {
    const store = openInConflict();
    blockProjectSync(store, PROJECT_ID, 7);
    const before = storedRows(store);
    const unavailable = { status: "unavailable", reason: "Couldn't reach the cloud copy; nothing was discarded" };
    expect(resolve(store, "restore-cloud")).toEqual(unavailable);
    // The confirmed revision is 6 after the catch-up, so a copy at 5 is of as little use as none
    // and gets the same answer.
    expect(resolve(store, "restore-cloud", cloudAt(5))).toEqual(unavailable);
    expect(storedRows(store)).toEqual(before);
    expect(resolve(store, "restore-cloud", cloudAt(8))).toMatchObject({
      status: "resolved",
      state: { confirmedRevision: 8, workingSnapshot: cloudAt(8) },
      patch: { entityBootstrap: true },
    });
    expect(statusesOf(store).slice(0, 2)).toEqual([
      ["a", "tombstoned"],
      ["b", "tombstoned"],
    ]);
    // Settling the conflict doesn't lift the block on syncing, whereas the reseed in the first
    // test clears both.
    expect(readConflictContext(store, PROJECT_ID)?.syncBlocked).toBe("cloud_history_needs_repair");
  });
});
