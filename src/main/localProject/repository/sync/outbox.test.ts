/*
 * Checks the queue of local operations that wait to be sent: which entry may be claimed next, and
 * how reports of failure, conflict or cancellation change it. Each case opens a seeded store,
 * queues entries directly or through local mutations, and then claims, releases or marks them by
 * client operation id. An entry's state in the outbox and its operation's status in the log are
 * kept apart, and several cases check both. Where a call must change nothing, all stored rows are
 * compared before and after.
 */
import type { CatalogLifecycle } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { insertTestAsset } from "../../testing/assets.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  TRACK_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { insertOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { completeAssetUpload } from "../assets/projectAssets.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { insertClientOperationKey } from "../operationLog.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { setReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { claimNextOutboxEntry, recoverSyncingOutboxToPending, releaseSyncingOutboxEntry } from "./outboxClaim.ts";
import { markOutboxConflict, markOutboxDead, scheduleOutboxRetry } from "./outboxReports.ts";
import { getOutboxEntry, listOutboxEntries } from "./outboxRows.ts";
import { markOutboxTombstoned } from "./outboxTombstone.ts";

/** With the entries "first" and "second". */
function openQueue(lifecycle?: CatalogLifecycle): LocalProjectStore {
  // "second" is inserted first and has the earlier operation time, so neither the order of
  // insertion nor the time gives the expected order. Only the local sequence puts "first" ahead.
  const store = openSeededStore(lifecycle);
  insertLogEntry(store, { clientOpId: "second", localSequence: 2, operationTime: 1, queued: true });
  insertLogEntry(store, { clientOpId: "first", localSequence: 1, operationTime: 2, queued: true });
  return store;
}

/**
 * Claiming has an effect: the entry it returns is "syncing" afterwards and blocks further claims
 * until it is released or reported on. The result is undefined when nothing may be sent at that
 * time.
 */
const claim = (store: LocalProjectStore, now = 1000) => claimNextOutboxEntry(store, PROJECT_ID, now)?.outbox.clientOpId;

describe("the next entry to send", () => {
  it("is one at a time, in the order of the log", () => {
    const store = openQueue();
    expect(claimNextOutboxEntry(store, PROJECT_ID, 1000)).toMatchObject({
      outbox: { clientOpId: "first", state: "syncing", createdAt: 2 },
      operation: { localSequence: 1 },
      confirmedRevision: 5,
    });
    // "second" is still queued, but nothing more is handed out while "first" is being sent.
    expect(claim(store)).toBeUndefined();
    releaseSyncingOutboxEntry(store, "first");
    expect(claim(store, 2000)).toBe("first");
    // The entry was claimed at 1000 and again at 2000, and the column still holds the first of
    // these times.
    expect(store.db.prepare("SELECT MAX(claimed_at) FROM sync_outbox").pluck().get()).toBe(1000);
  });

  it("holds back all later ones while it waits for its next try or for an upload", () => {
    const store = openQueue();
    // The next try is due at 1001 and the claim asks at 1000, one millisecond early. "second"
    // isn't offered in its place, because later edits may not overtake an earlier one that is
    // still to be sent.
    scheduleOutboxRetry(store, "first", "offline", 1001);
    expect(claim(store)).toBeUndefined();
    const asset = insertTestAsset(store, testId(9));
    const { operationId } = getOutboxEntry(store, "first")!.outbox;
    insertOperationAssetDependencies(store, operationId, PROJECT_ID, [asset], 1);
    // The time has come by now, but the operation depends on an asset that isn't available
    // remotely, and that alone holds it back.
    expect(claim(store, 1001)).toBeUndefined();
    store.db.exec("UPDATE project_assets SET remote_state = 'available'");
    expect(claim(store, 1001)).toBe("first");
  });

  it("isn't held back by a time that was noted before the clock was set back", () => {
    const store = openQueue();
    const day = 24 * 60 * 60 * 1000;
    // A next try that lies a whole day ahead counts as due, whereas one that is a millisecond
    // ahead is waited for. Without this, a clock that was set back would stop the queue for as
    // long as the difference.
    scheduleOutboxRetry(store, "first", "offline", 1000 + day);
    expect(claim(store, 1000)).toBe("first");
  });

  it("isn't held up by a recording that can't be uploaded, and is sent if that arrives after all", () => {
    const snapshot = testSnapshot({ tracks: [testTrack({ trackKind: "audio" })] });
    const store = openSeededStore("cloud_backed", snapshot);
    const edit = (clientOpId: string, op: ProjectOperation) =>
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [op] });
    const asset = testAsset(9, { durationSeconds: 4 });
    insertTestAsset(store, asset.assetId, { content_hash: asset.contentHash });
    const clip = { id: testId(60), trackId: TRACK_ID, name: "Take 3", asset, audioState: testAudioClip(9).audioState! };
    // "take" needs the recording, "move" needs the clip that "take" creates, and "tempo" needs
    // neither. This decides which of them can go on without the upload.
    edit("take", { type: "clip.create", clip });
    edit("move", { type: "clip.update", clipId: clip.id, patch: { startBeat: 8 } });
    edit("tempo", { type: "project.update", updates: { timeSignature: "3/4" } });
    expect(claim(store)).toBeUndefined();
    store.db.exec("UPDATE asset_transfers SET state = 'failed'");
    // Once the transfer has failed, the claim itself gives up "take" and with it "move", and goes
    // on to "tempo". Both dead entries name the recording in their error, so the user can see the
    // cause.
    expect(claim(store)).toBe("tempo");
    const lastError = "The recording “Take 3” couldn't be uploaded";
    for (const id of ["take", "move"]) {
      const dead = { outbox: { state: "dead", lastError }, operation: { status: "pending" } };
      expect(getOutboxEntry(store, id)).toMatchObject(dead);
    }
    // Giving up on sending doesn't discard the work: the operations stay pending in the log, and
    // the working snapshot still has the clip at beat 8.
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips).toMatchObject([{ startBeat: 8 }]);

    // When the upload completes after all, the dead entries can be sent again. "tempo" has to be
    // released first, as one entry is sent at a time, and then "take" comes before it by its place
    // in the log.
    completeAssetUpload(store, PROJECT_ID, testId(9), "key");
    releaseSyncingOutboxEntry(store, "tempo");
    expect(claim(store)).toBe("take");
  });

  it("passes over those that were given up or wait for the user", () => {
    const store = openQueue();
    markOutboxDead(store, "first", "refused");
    expect(claim(store)).toBe("second");
    // Releasing makes "second" an ordinary waiting entry again, so the conflict alone is what
    // keeps it from being claimed afterwards.
    releaseSyncingOutboxEntry(store, "second");
    markOutboxConflict(store, "second", "refused");
    expect(claim(store)).toBeUndefined();
  });

  it.each<[CatalogLifecycle, string | undefined]>([
    ["local_only", undefined],
    ["publishing", undefined],
    ["archived", undefined],
    ["cloud_backed", "first"],
  ])("is there in a project that is %s: %s", (lifecycle, expected) => {
    expect(claim(openQueue(lifecycle))).toBe(expected);
  });

  it("is there in a project that isn't in the catalog", () => {
    const store = openQueue();
    // A missing catalog row doesn't block sending, unlike a row with one of the lifecycles refused
    // above.
    store.db.exec("DELETE FROM local_project_catalog");
    expect(claim(store)).toBe("first");
  });
});

describe("a report", () => {
  it("gives an entry eight tries", () => {
    const store = openQueue();
    // Tries 1 to 7 leave the entry "retrying", and the eighth makes it "dead" with no time for a
    // next try. The operation remains pending, so the local edit is kept.
    for (let attempt = 1; attempt <= 7; attempt += 1) {
      scheduleOutboxRetry(store, "first", "offline", attempt);
      expect(getOutboxEntry(store, "first")?.outbox).toMatchObject({ state: "retrying", attemptCount: attempt });
    }
    scheduleOutboxRetry(store, "first", "offline", 8);
    const { outbox, operation } = getOutboxEntry(store, "first")!;
    expect(outbox).toMatchObject({ state: "dead", attemptCount: 8, lastError: "offline" });
    expect(outbox).not.toHaveProperty("nextAttemptAt");
    expect(operation.status).toBe("pending");
  });

  it("that comes late doesn't send what waits for the user", () => {
    const store = openQueue();
    markOutboxConflict(store, "first", "refused");
    // Reports may arrive after the conflict was recorded. Neither may replace its state or its
    // error, or the entry would leave the user's decision behind.
    scheduleOutboxRetry(store, "first", "timeout", 0);
    markOutboxDead(store, "first", "timeout");
    expect(getOutboxEntry(store, "first")?.outbox).toMatchObject({ state: "conflict", lastError: "refused" });
    // As an older program may have left it.
    store.db.exec("UPDATE sync_outbox SET state = 'retrying' WHERE state = 'conflict'");
    // The outbox now says "retrying", but the operation in the log still has the status
    // "conflict". The claim has to heed that status too, and so passes over "first".
    expect(claim(store)).toBe("second");
  });

  it("of a conflict is written as a whole or not at all", () => {
    const store = openQueue();
    const before = storedRows(store);
    // The trigger lets updates of the log fail while the outbox can still be written. SQLite's
    // ABORT takes back just the failing statement, so the rows stay equal only if the whole report
    // runs in one transaction.
    store.db.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE ON project_operation_log
      BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
    expect(() => markOutboxConflict(store, "first", "refused")).toThrow("disk is full");
    expect(storedRows(store)).toEqual(before);
    store.db.exec("DROP TRIGGER full");
    markOutboxConflict(store, "first", "refused");
    expect(getOutboxEntry(store, "first")).toMatchObject({
      outbox: { state: "conflict", lastError: "refused" },
      operation: { status: "conflict" },
    });
  });

  it("about an entry that is gone changes nothing", () => {
    const store = openQueue();
    const before = storedRows(store);
    scheduleOutboxRetry(store, "gone", "", 1);
    markOutboxDead(store, "gone", "");
    markOutboxConflict(store, "gone", "");
    markOutboxTombstoned(store, "gone", { kind: "clip.create.cancelled", clipId: "c", tombstonedAt: 1 });
    releaseSyncingOutboxEntry(store, "gone");
    // This entry does exist, but it is waiting rather than being sent, so there is nothing to
    // release and its row must stay as it is.
    releaseSyncingOutboxEntry(store, "first");
    expect(storedRows(store)).toEqual(before);
  });
});

it("finds an entry by the requests that were merged into it, and lists by state", () => {
  const store = openQueue();
  // Ties a further request id to the operation of "second", so that a lookup by either id leads to
  // the same entry.
  insertClientOperationKey(store, PROJECT_ID, "merged", getOutboxEntry(store, "second")!.operation.id, 1);
  expect(getOutboxEntry(store, "merged")?.outbox.clientOpId).toBe("second");
  markOutboxDead(store, "second", "refused");
  const list = (...states: ("dead" | "synced")[]) =>
    listOutboxEntries(store, PROJECT_ID, states).map(({ outbox }) => outbox.clientOpId);
  // An empty list of states means no filter and gives all entries in the order of the log.
  expect([list(), list("dead"), list("synced")]).toEqual([["first", "second"], ["second"], []]);
});

describe("a clip that was taken back", () => {
  const clipId = testId(60);
  const tombstone = { kind: "clip.create.cancelled", clipId, tombstonedAt: 5 } as const;

  // The seeded project has one clip and the mutation adds another, so a count of 2 means the new
  // clip is still there and 1 means it was taken back.
  function openWithNewClip(): LocalProjectStore {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
    const create: ProjectOperation = { type: "clip.create", clip: { id: clipId, trackId: TRACK_ID, startBeat: 8 } };
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "create", ops: [create] });
    return store;
  }
  const clipsOf = (store: LocalProjectStore) => requireProjectState(store, PROJECT_ID).workingSnapshot.clips.length;

  // The case runs with both kinds of replay basis, as the working snapshot has to lose the clip
  // whichever one it is rebuilt from.
  it.each(["confirmed", "stored_snapshot"] as const)("is gone and never sent (%s)", (basis) => {
    const store = openWithNewClip();
    setReplayBasis(store, PROJECT_ID, basis);
    markOutboxTombstoned(store, "create", tombstone);
    expect(clipsOf(store)).toBe(1);
    expect(requireProjectState(store, PROJECT_ID).workingGeneration).toBe(3);
    expect(getOutboxEntry(store, "create")).toMatchObject({
      outbox: { state: "tombstoned", tombstone },
      operation: { status: "tombstoned" },
    });
    expect(claim(store)).toBeUndefined();
  });

  it("stays as it is when a later edit builds on it", () => {
    const store = openWithNewClip();
    const ops: ProjectOperation[] = [{ type: "clip.update", clipId, patch: { name: "Later" } }];
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "later", ops });
    const before = storedRows(store);
    // Without the creation, the later update would have no clip to act on. The cancellation
    // therefore fails as a whole and leaves the rows untouched, instead of dropping the later
    // edit.
    expect(() => markOutboxTombstoned(store, "create", tombstone)).toThrow("Clip not found");
    expect(storedRows(store)).toEqual(before);
  });

  it("goes its way when it is being sent, and isn't sent again", () => {
    const store = openWithNewClip();
    expect(claim(store)).toBe("create");
    // The entry may already have reached the server, so the cancellation is just noted on it. It
    // stays "syncing", its operation stays pending, and the working snapshot keeps both clips.
    markOutboxTombstoned(store, "create", tombstone);
    expect(getOutboxEntry(store, "create")).toMatchObject({
      outbox: { state: "syncing", tombstone },
      operation: { status: "pending" },
    });
    expect(clipsOf(store)).toBe(2);
    // Recovery would normally make a "syncing" entry pending again. With a tombstone on it, the
    // entry becomes "tombstoned" instead; it counts as one recovered entry, and a second run finds
    // none.
    expect(recoverSyncingOutboxToPending(store)).toBe(1);
    expect(getOutboxEntry(store, "create")?.outbox.state).toBe("tombstoned");
    expect(recoverSyncingOutboxToPending(store)).toBe(0);
  });
});
