/*
 * Checks how an asset's local file goes from unused to deleted, with a seeded store and real files
 * on disk. A project's references decide whether an asset gets a `local_gc_after` time; once that
 * time has passed the asset can be claimed, and the claim is then completed, released, or
 * recovered after an interruption. The tests pass small numbers as `now`, in milliseconds, so a
 * due time reads as `10 + DAY`. Outcomes are read back from the asset row and the file system as
 * well as from return values. The last test covers the separate date kept for the hosted copy.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { CatalogLifecycle, OperationStatus } from "@corvane/agent";
import { describe, expect, it, vi } from "vitest";
import { removeClaimedFile } from "../../assetFiles/collectedFileRemoval.ts";
import { assetRow, insertTestAsset, insertTestTransfer } from "../../testing/assets.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { insertChatAttachmentDraftTx } from "../chats/chatAttachmentHolds.ts";
import { requireProjectState, writeWorkingSnapshot } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { collectReferencedAssetIds } from "./assetReferences.ts";
import {
  claimNextLocalAssetGcCandidate,
  completeLocalAssetGc,
  type LocalAssetGcClaim,
  recoverInterruptedLocalAssetGcClaims,
  releaseLocalAssetGcClaim,
} from "./localAssetGcClaims.ts";
import {
  DEFAULT_LOCAL_GC_GRACE_PERIOD_MS as DAY,
  reconcileLocalAssetGc,
  scheduleUnreferencedAssetGc,
  syncLocalAssetGcSchedules,
} from "./localAssetGcSchedule.ts";
import { updateProjectAssetRemoteState } from "./projectAssets.ts";
import { listProjectIdsForRemoteAssetGc, updateProjectAssetRemoteGcAfter } from "./remoteAssetGc.ts";

/**
 * The same id that `testAsset(9)` carries, so a clip or operation built from that asset refers to
 * the row inserted under `USED`.
 */
const USED = testId(9);

/**
 * Stands in for the collector's last step: the claim supplies the ids, and the outcome is fixed
 * because completion here depends on the claim and the references.
 */
const complete = (store: LocalProjectStore, claim: LocalAssetGcClaim, now: number) =>
  completeLocalAssetGc(store, { ...claim, fileOutcome: "deleted", now });

describe("what keeps an asset's file", () => {
  // Ties `USED` to a log entry through the dependency table alone. The entry's own operations
  // don't name the asset, so the status of the entry decides whether it is kept.
  const use = (store: LocalProjectStore, status: OperationStatus) =>
    store.db
      .prepare("INSERT INTO operation_asset_dependencies VALUES (?, ?, ?, 1)")
      .run(insertLogEntry(store, { status }), PROJECT_ID, USED);

  const onService = (store: LocalProjectStore) => updateProjectAssetRemoteState(store, PROJECT_ID, USED, "available");

  // Each row gives a title, whether the asset is kept, the setup, and a lifecycle that falls back
  // to "cloud_backed". The two rows with confirmed history and a file on the service differ in
  // lifecycle alone: the unpublished project keeps the file, the published one lets it go.
  it.each<[string, boolean, (store: LocalProjectStore) => unknown, CatalogLifecycle?]>([
    ["nothing", false, () => {}],
    [
      "an operation that is to be sent",
      true,
      (store) => {
        // The operation itself names the asset here, with no dependency row, so the reference has
        // to be found inside the logged operation.
        const clip = { id: testId(3), trackId: testId(2), asset: testAsset(9) };
        insertLogEntry(store, { ops: [{ type: "clip.create", clip }] });
      },
    ],
    ["what such an operation needs besides", true, (store) => use(store, "conflict")],
    ["history of an unpublished project", true, (store) => [use(store, "confirmed"), onService(store)], "local_only"],
    [
      "history of a published one whose file the service has",
      false,
      (store) => [use(store, "confirmed"), onService(store)],
    ],
    ["history of a published one whose file it hasn't", true, (store) => use(store, "confirmed")],
    ["an open transfer", true, (store) => insertTestTransfer(store, USED)],
    ["a failed transfer", false, (store) => insertTestTransfer(store, USED, { state: "failed" })],
    ["a message that is being written", true, (store) => draft(store, 5)],
    ["a message that was left lying for a day", false, (store) => draft(store, 10 - DAY)],
  ])("%s: %s", (_, keeps, prepare, lifecycle = "cloud_backed") => {
    const store = openSeededStore(lifecycle);
    insertTestAsset(store, USED);
    prepare(store);
    // The time 10 matters for the drafts: one begun at 5 still holds the file, while one begun at
    // `10 - DAY` is exactly a day old and no longer does.
    expect(collectReferencedAssetIds(store, PROJECT_ID, 10)).toEqual(keeps ? [USED] : []);
  });

  // Declared after the table that mentions it, which works because the table's callbacks first run
  // with the tests, when the whole `describe` body has been evaluated.
  const draft = (store: LocalProjectStore, since: number) =>
    insertChatAttachmentDraftTx(store, PROJECT_ID, USED, { attachmentId: "a", chatId: "c", kind: "midi" }, since);

  it("is any place in the project that plays it", () => {
    const samplerSample = { asset: testAsset(8), rootMidiNote: 60 } as never;
    const snapshot = testSnapshot({
      tracks: [testTrack({ instrumentSource: { samplerSample } })],
      clips: [testClip({ asset: testAsset(9) })],
    });
    const store = openSeededStore("cloud_backed", snapshot);
    // An open transfer keeps an asset by itself. Closing any that exist leaves the snapshot as the
    // reason for both ids, one from a track's sampler and one from a clip.
    store.db.exec("UPDATE asset_transfers SET state = 'completed'");
    expect(collectReferencedAssetIds(store, PROJECT_ID).sort()).toEqual([testId(8), USED]);
  });
});

describe("the schedule", () => {
  it("gives an unused file a day, and takes that back when it is used again", () => {
    const store = openSeededStore();
    insertTestAsset(store, USED);
    // Neither this row nor the next may be scheduled: a "referenced" file isn't a collected one,
    // and a missing one has nothing left to delete.
    insertTestAsset(store, "elsewhere", { storage_mode: "referenced" });
    insertTestAsset(store, "gone", { local_state: "missing", local_relative_path: null });
    expect(reconcileLocalAssetGc(store, PROJECT_ID, 10)).toEqual({
      scheduledAssetIds: [USED],
      unscheduledAssetIds: [],
    });
    expect(assetRow(store, USED).local_gc_after).toBe(10 + DAY);
    // A second pass reports nothing, because scheduling touches only rows without a time.
    // Otherwise each pass would push the deletion further away and it would never come due.
    expect(reconcileLocalAssetGc(store, PROJECT_ID, 11)).toEqual({ scheduledAssetIds: [], unscheduledAssetIds: [] });
    const playsIt = testSnapshot({ clips: [testClip({ asset: testAsset(9) })] });
    writeWorkingSnapshot(store, requireProjectState(store, PROJECT_ID), playsIt, 12);
    expect(reconcileLocalAssetGc(store, PROJECT_ID, 12)).toEqual({
      scheduledAssetIds: [],
      unscheduledAssetIds: [USED],
    });
    expect(assetRow(store, USED).local_gc_after).toBeNull();
  });

  it("takes a single asset on request, once", () => {
    const store = openSeededStore();
    insertTestAsset(store, "a");
    insertTestAsset(store, "used");
    insertTestTransfer(store, "used");
    const schedule = (assetId: string, now: number) =>
      scheduleUnreferencedAssetGc(store, PROJECT_ID, assetId, now, 100).scheduled;
    // The second call would mean 120, but the 110 from the first is earlier, so it stands and the
    // answer is still true. "used" is held by its open transfer, and "none" has no row.
    expect([schedule("a", 10), schedule("a", 20), schedule("used", 10), schedule("none", 10)]).toEqual([
      true,
      true,
      false,
      false,
    ]);
    expect(assetRow(store, "a").local_gc_after).toBe(110);
    // It may have been found unused while the others were still being imported.
    scheduleUnreferencedAssetGc(store, PROJECT_ID, "a", 20, 0);
    // A request may bring the time forward: 110 lies after 20 + 0, so the asset becomes due at 20.
    expect(assetRow(store, "a").local_gc_after).toBe(20);
  });

  it("is kept for all other projects when one can't say what it uses", () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const store = openSeededStore();
    const fields = { local_gc_after: 5 };
    insertTestAsset(store, "a", fields);
    insertTestAsset(store, "b", { project_id: "other" });
    // The same asset with two different byte lengths. Collecting the project's references throws
    // on this, so nothing can be said about what it uses.
    const contradiction = testSnapshot({
      clips: [testClip({ asset: testAsset(9) }), testClip({ asset: testAsset(9, { byteLength: 2 }) })],
    });
    store.db
      .prepare("UPDATE project_state SET confirmed_snapshot_json = ?, updated_at = 0")
      .run(JSON.stringify(contradiction));
    // Two passes, to show below that an unchanged report is logged once. "b" gets its time in the
    // first and keeps it in the second.
    for (const now of [10, 11]) syncLocalAssetGcSchedules(store, now);
    expect(assetRow(store, "b").local_gc_after).toBe(10 + DAY);
    // "a" has been due since 5 and comes first, but its project's references can't be read. The
    // claim has to move on to the next project instead of stopping there.
    expect(claimNextLocalAssetGcCandidate(store, 10 + DAY)?.assetId).toBe("b");
    expect(assetRow(store, "a")).toMatchObject({ ...fields, local_gc_claim_id: null });
    expect(warn.mock.calls).toEqual([
      [expect.stringContaining(`1 projects alone: ${PROJECT_ID} (Project asset metadata`)],
    ]);
    warn.mockRestore();
  });
});

describe("the deletion of an unused file", () => {
  /** A project with a file that is due, in a store that can be looked into. */
  function openStoreWithDueFile() {
    // The path on disk must match the row's `assets/a/a.wav`, since the removal finds the file
    // through the claim's relative path.
    const store = openSeededStore();
    insertTestAsset(store, "a", { local_gc_after: 5 });
    const projectRoot = join(store.projectsBaseDir, PROJECT_ID);
    const path = join(projectRoot, "assets", "a", "a.wav");
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "la");
    return { store, projectRoot, path };
  }

  it("waits for as long as a copy of the database may need it", () => {
    const store = openSeededStore();
    insertTestAsset(store, "a", { local_gc_after: 5 * DAY });
    // A copy's time is read from its file name, so renaming the file is enough to make it a later
    // copy.
    const copyFrom = (days: number) => `${store.db.name}.copy-${days * DAY}`;
    writeFileSync(copyFrom(3), "");
    // The copy from day 3 holds deletions to those due by day 4, one grace period later. "a" is
    // due on day 5 and has to wait, although it is already day 9.
    expect(claimNextLocalAssetGcCandidate(store, 9 * DAY)).toBeNull();
    // That copy may still have been written then.
    insertTestAsset(store, "meanwhile", { created_at: 3 * DAY + 60_000, local_gc_after: 5 * DAY + 1 });
    // Created one minute after the copy was begun, within the ten minutes that a copy may take, so
    // the day 4 limit applies to it too.
    expect(claimNextLocalAssetGcCandidate(store, 9 * DAY)).toBeNull();
    insertTestAsset(store, "later", { created_at: 4 * DAY, local_gc_after: 5 * DAY });
    // Created a day after the copy, so that copy can't contain it and the limit is the current
    // time.
    expect(claimNextLocalAssetGcCandidate(store, 9 * DAY)?.assetId).toBe("later");
    renameSync(copyFrom(3), copyFrom(4));
    // With the copy at day 4 the limit is day 5, inclusive. "a" is due at exactly that time;
    // "meanwhile" misses it by a millisecond, and "later" is already claimed.
    expect(claimNextLocalAssetGcCandidate(store, 9 * DAY)?.assetId).toBe("a");
  });

  it("is claimed once its time has come, and leaves nothing", async () => {
    const { store, projectRoot, path } = openStoreWithDueFile();
    // This draft is a day old at time 10, so it doesn't hold the file, but its row still exists.
    // Completion has to delete it, which the count of attachments checks further down.
    insertChatAttachmentDraftTx(store, PROJECT_ID, "a", { attachmentId: "a", chatId: "c", kind: "midi" }, 10 - DAY);
    expect(claimNextLocalAssetGcCandidate(store, 4)).toBeNull();
    const claim = claimNextLocalAssetGcCandidate(store, 10)!;
    expect(claim).toEqual({
      claimId: expect.any(String),
      projectId: PROJECT_ID,
      assetId: "a",
      storageMode: "collected",
      localRelativePath: "assets/a/a.wav",
      contentHash: "a".repeat(64),
      localGcAfter: 5,
      attemptCount: 0,
    });
    // A claimed row is passed over, so two collectors can't get the same file.
    expect(claimNextLocalAssetGcCandidate(store, 10)).toBeNull();
    expect(await removeClaimedFile(projectRoot, claim, () => complete(store, claim, 10))).toBe("deleted");
    expect(existsSync(path)).toBe(false);
    expect(readdirSync(join(projectRoot, "temp"))).toEqual([]);
    const deleted = {
      local_state: "deleted",
      local_relative_path: null,
      local_gc_after: null,
      local_gc_claim_id: null,
    };
    expect(assetRow(store, "a")).toMatchObject(deleted);
    expect(store.db.prepare("SELECT COUNT(*) FROM chat_attachments").pluck().get()).toBe(0);
    // Completion cleared the claim id on the row, so the same claim can't be completed twice.
    expect(() => complete(store, claim, 10)).toThrow(`Local GC claim "${claim.claimId}" is not active for asset "a"`);
  });

  it("is called off when the project has begun to use it again, and the file is still there", async () => {
    const { store, projectRoot, path } = openStoreWithDueFile();
    const claim = claimNextLocalAssetGcCandidate(store, 10)!;
    // The use begins between claim and completion, which is why completion collects the references
    // again rather than relying on the check made when claiming.
    insertTestTransfer(store, "a");
    await expect(removeClaimedFile(projectRoot, claim, () => complete(store, claim, 10))).rejects.toThrow(
      'Asset "a" became referenced before local GC could complete',
    );
    expect(existsSync(path)).toBe(true);
    const kept = { local_state: "present", local_gc_after: null, local_gc_claim_id: null };
    // The claim and the schedule are cleared although completion threw: the error is raised after
    // the transaction has committed, so the change isn't rolled back.
    expect(assetRow(store, "a")).toMatchObject(kept);
    // The collector may still release a claim after such a failure. The row no longer carries that
    // claim id, so the update matches nothing and the attempt count stays 0.
    releaseLocalAssetGcClaim(store, { ...claim, reason: "failed", attemptCount: 1, now: 11 });
    expect(assetRow(store, "a")).toMatchObject({ ...kept, local_gc_attempt_count: 0 });
  });

  it("doesn't begin when the file is in use by then", () => {
    const { store } = openStoreWithDueFile();
    insertTestTransfer(store, "a");
    expect(claimNextLocalAssetGcCandidate(store, 10)).toBeNull();
    // Finding the asset in use also drops its schedule. Once unused again, it gets a new grace
    // period instead of being due at once.
    expect(assetRow(store, "a").local_gc_after).toBeNull();
  });

  it("is taken up again after the program ended in the middle of it, with the file in its place", async () => {
    const { store, projectRoot, path } = openStoreWithDueFile();
    const claim = claimNextLocalAssetGcCandidate(store, 10)!;
    // A completion that never settles leaves the removal stuck halfway, as if the program had
    // ended there. It isn't awaited, so the file must already be moved away when the call returns.
    void removeClaimedFile(projectRoot, claim, () => new Promise(() => {}));
    expect(existsSync(path)).toBe(false);

    const temp = join(projectRoot, "temp");
    for (const name of ["left", "named", "new"]) {
      mkdirSync(join(temp, name), { recursive: true });
      // Sets the modification time to one second after the epoch, which makes the folder look long
      // abandoned; "new" keeps its current time.
      if (name !== "new") utimesSync(join(temp, name), 1, 1);
    }
    insertTestAsset(store, "b");
    insertTestTransfer(store, "b", { temp_relative_path: "temp/named/import.wav" });
    expect(recoverInterruptedLocalAssetGcClaims(store)).toEqual([claim]);
    expect(existsSync(path)).toBe(true);
    // "left" is old and named by nothing, so it goes. "named" is just as old but an open
    // transfer's temporary path lies in it, and "new" is too recent.
    expect(readdirSync(temp).sort()).toEqual(["named", "new"]);
    const release = { ...claim, reason: "interrupted_claim_recovered", nextAttemptAt: 20, now: 20 };
    releaseLocalAssetGcClaim(store, release);
    // The release kept the due time of 5, so the next attempt time alone holds the asset back: 19
    // is too early, 20 is enough.
    expect(claimNextLocalAssetGcCandidate(store, 19)).toBeNull();
    expect(claimNextLocalAssetGcCandidate(store, 20)).toMatchObject({ assetId: "a", attemptCount: 0 });
  });

  it.each([
    ["renders/x.wav", 'Refusing to delete non-managed path: "renders/x.wav"'],
    ["assets/../x.wav", "Refusing to delete non-managed path"],
    ["assets/../../x.wav", "Refusing to delete non-managed path"],
    ["assets/a", "Path is not a regular file"],
  ])("touches no %s", async (localRelativePath, message) => {
    // A path that merely starts with `assets/` isn't enough: with its `..` resolved, it must still
    // lie inside that folder. `assets/a` does, but is a directory.
    const { projectRoot, path } = openStoreWithDueFile();
    const act = removeClaimedFile(projectRoot, { claimId: "c", localRelativePath }, () => {});
    await expect(act).rejects.toThrow(message);
    expect(existsSync(path)).toBe(true);
  });

  it("has nothing to do for a file that is gone", async () => {
    const { projectRoot } = openStoreWithDueFile();
    for (const localRelativePath of ["assets/a/other.wav", ""]) {
      const outcomes: string[] = [];
      // The callback gets the outcome, so completion still runs when there is no file and the row
      // can be brought in line.
      await removeClaimedFile(projectRoot, { claimId: "c", localRelativePath }, (found) => void outcomes.push(found));
      expect(outcomes).toEqual(["already_missing"]);
    }
  });
});

it("keeps what the hosted service says about deleting its own copy", () => {
  const store = openSeededStore();
  insertTestAsset(store, "a", { remote_state: "available" });
  insertTestAsset(store, "b", { project_id: "other" });
  expect(listProjectIdsForRemoteAssetGc(store)).toEqual([PROJECT_ID]);
  expect(updateProjectAssetRemoteGcAfter(store, PROJECT_ID, "a", 99)).toMatchObject({ remoteGcAfter: 99 });
  updateProjectAssetRemoteState(store, PROJECT_ID, "a", "deleted");
  // The copy is no longer available, but the project stays listed while a date is stored. Clearing
  // the date with null takes it off the list.
  expect(listProjectIdsForRemoteAssetGc(store)).toEqual([PROJECT_ID]);
  expect(updateProjectAssetRemoteGcAfter(store, PROJECT_ID, "a", null)).not.toHaveProperty("remoteGcAfter");
  expect(listProjectIdsForRemoteAssetGc(store)).toEqual([]);
  expect(() => updateProjectAssetRemoteGcAfter(store, PROJECT_ID, "none", 1)).toThrow(
    `Asset "none" not found for project "${PROJECT_ID}"`,
  );
});
