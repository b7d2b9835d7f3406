/*
 * Runs the transfer queue's repository functions against a SQL store and checks the rows they
 * leave: claiming, failed attempts, finished downloads, recovery at the worker's start, and
 * queueing by edits and promotion. Each test opens its own store, seeds asset and transfer rows,
 * and calls the functions in the order a worker would. Time is handed in as a plain number, so
 * nothing waits for a clock, and a transfer is due or not by comparing small numbers such as 10
 * and 11. Where a state can't be reached quickly through the functions, or they would change more
 * than the test wants, rows are written with SQL directly.
 */
import type { CatalogLifecycle } from "@corvane/agent";
import { redactGeneratedAssetProvenance } from "@corvane/sound-catalog";
import { describe, expect, it, vi } from "vitest";
import { assetRow, insertTestAsset, insertTestTransfer, transferRow } from "../../testing/assets.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { insertLogEntry, PROJECT_ID } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import type { AssetTransferRow, AssetTransferState } from "../records/assetTransfer.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import type { LocalProjectStore } from "../store.ts";
import { claimAssetDownload, claimNextAssetTransfer } from "./assetTransferClaims.ts";
import {
  completeAssetDownload,
  pauseAssetTransferForAuth,
  prepareAssetDownload,
  retryAssetTransfer,
  updateAssetTransferProgress,
  updateAssetTransferUploadUrl,
} from "./assetTransferProgress.ts";
import { recoverActiveAssetTransfers } from "./assetTransferRecovery.ts";
import { promoteLocalOnlyAssetUploadsTx } from "./assetUploads.ts";
import { insertOperationAssetDependencies } from "./operationAssetDependencies.ts";
import { completeAssetUpload } from "./projectAssets.ts";

/**
 * Has to equal the hash that insertTestAsset gives by default, since claims of assets inserted
 * without one are expected to carry it.
 */
const HASH = "a".repeat(64);
/**
 * What a download needs to make sense: the service has the file and this device doesn't. Recovery
 * looks for the same pair before it takes up an ended download.
 */
const onlyInTheCloud = {
  remote_state: "available",
  local_state: "missing",
  local_relative_path: null,
} as const satisfies Partial<ProjectAssetRow>;

/**
 * Complete enough to be read back from JSON, because tests store it as text and expect the same
 * object in return. The records that hold nothing but a version number, 0 or 99, are its
 * unreadable counterparts.
 */
const provenance = {
  version: 1,
  origin: "generated",
  generatedAt: "2026-01-01T00:00:00.000Z",
  prompt: "a dusty kick",
  provider: "someone",
  model: "something",
  normalization: {
    profileId: "kick",
    profileVersion: "1",
    sourceMediaType: "audio/wav",
    sourceChannels: 2,
    sourceSampleRate: 44100,
    sourceDurationSeconds: 2,
    outputChannels: 2,
    outputSampleRate: 48000,
    outputDurationSeconds: 2,
    trimStartFrames: 0,
    trimEndFrames: 0,
    gainDb: -1.5,
    peakDbfs: -1,
  },
} as const;

/**
 * Answers the id of the transfer, not of the asset. The fields reach the transfer row only, so a
 * test that needs an unusual asset inserts it by itself or changes it afterwards.
 */
function insertUpload(store: LocalProjectStore, assetId: string, fields: Partial<AssetTransferRow> = {}): string {
  insertTestAsset(store, assetId);
  return insertTestTransfer(store, assetId, fields);
}

function insertDownload(store: LocalProjectStore, assetId: string, fields: Partial<AssetTransferRow> = {}): string {
  insertTestAsset(store, assetId, onlyInTheCloud);
  return insertTestTransfer(store, assetId, { direction: "download", ...fields });
}

describe("claiming a transfer", () => {
  // Direction outranks age: the download is older (1) than both uploads (2 and 3) and still comes
  // third. The upload that isn't due would be the first of all by its age, but 11 lies after the
  // claim's time of 10.
  it("takes uploads before downloads and the oldest first, once each", () => {
    const store = openTestStore();
    const download = insertDownload(store, "d", { created_at: 1 });
    const later = insertUpload(store, "b", { created_at: 3 });
    const first = insertUpload(store, "a", { created_at: 2 });
    insertUpload(store, "not due", { created_at: 1, next_attempt_at: 11 });
    // One claim more than there are due transfers. The fourth finds nothing, which shows that a
    // claimed transfer isn't handed out again.
    const claims = Array.from({ length: 4 }, () => claimNextAssetTransfer(store, 10));
    expect(claims.map((claim) => claim?.id)).toEqual([first, later, download, undefined]);
    // The claim shows the row after it was taken: already active, with updatedAt moved to the time
    // of the claim and createdAt left at 2. toEqual also refuses further fields that have a value,
    // so a new field in claims has to be added here.
    expect(claims[0]).toEqual({
      id: first,
      projectId: PROJECT_ID,
      assetId: "a",
      direction: "upload",
      state: "active",
      bytesTransferred: 0,
      attemptCount: 0,
      maxAttempts: 8,
      createdAt: 2,
      updatedAt: 10,
      contentHash: HASH,
      byteLength: 1000,
      localRelativePath: "assets/a/a.wav",
    });
  });

  it("passes over what isn't ready and leaves it as it is", () => {
    const store = openTestStore();
    const unready: Partial<ProjectAssetRow>[] = [
      { remote_state: "local_only" },
      { local_state: "deleted", local_relative_path: null },
      { storage_mode: "referenced" },
      { content_hash: null },
    ];
    // Each asset has a single flaw, so that every condition of the claim is tested by itself.
    for (const [index, fields] of unready.entries()) {
      insertTestAsset(store, `unready ${index}`, fields);
      insertTestTransfer(store, `unready ${index}`);
    }
    // The whole table is compared, so a claim that passes over a row may not touch its state, its
    // attempts or its updated_at either.
    const before = store.db.prepare("SELECT * FROM asset_transfers").all();
    expect(claimNextAssetTransfer(store, 10)).toBeNull();
    expect(store.db.prepare("SELECT * FROM asset_transfers").all()).toEqual(before);
    // Without this a claim that never finds anything would pass the test too.
    const ready = insertUpload(store, "ready", { created_at: 9 });
    expect(claimNextAssetTransfer(store, 10)?.id).toBe(ready);
  });

  it("isn't held up by a project that the account may not use", () => {
    const store = openTestStore();
    const project_id = "another account's";
    for (const assetId of ["a", "b"]) {
      insertTestAsset(store, assetId, { project_id });
      insertTestTransfer(store, assetId, { project_id });
    }
    const own = insertUpload(store, "own", { created_at: 9 });
    // Plays one turn of the worker: a claim for the other project is given back as unauthorized,
    // its own stays active and can't come up again.
    const tick = (now: number) => {
      const claim = claimNextAssetTransfer(store, now)!;
      if (claim.projectId === project_id) pauseAssetTransferForAuth(store, claim.id, now);
      return claim.id;
    };
    // At 102 000 the turn goes to the own upload, though upload-b of the project just paused is
    // older. At 104 000 the other project gets its next turn, so it is put back and not shut out.
    expect([tick(100_000), tick(102_000), tick(104_000)]).toEqual(["upload-a", own, "upload-a"]);
  });

  // The wait until 99 holds back the general claim at 10 but not the one for a named asset. That
  // one still respects a transfer already under way, hence the null of the second call.
  it("fetches an asset that somebody waits for before its time", () => {
    const store = openTestStore();
    const download = insertDownload(store, "a", { next_attempt_at: 99 });
    expect(claimNextAssetTransfer(store, 10)).toBeNull();
    expect(claimAssetDownload(store, PROJECT_ID, "a", 10)?.id).toBe(download);
    expect(claimAssetDownload(store, PROJECT_ID, "a", 10)).toBeNull();
  });

  it("hands over where a generated sound came from, or where the service finds that", () => {
    const store = openTestStore();
    insertTestAsset(store, "full", { generated_provenance_json: JSON.stringify(provenance) });
    const redacted = redactGeneratedAssetProvenance(provenance);
    // The key names project p and asset b, neither of which is the claiming project or asset, so
    // the expected source can only have come from the key.
    insertTestAsset(store, "redacted", {
      generated_provenance_json: JSON.stringify(redacted),
      remote_storage_key: `projects/p/assets/b/${HASH}`,
    });
    for (const assetId of ["full", "redacted"]) insertTestTransfer(store, assetId);
    const [full, other] = [claimNextAssetTransfer(store, 10), claimNextAssetTransfer(store, 10)];
    expect(full).toMatchObject({ generatedProvenance: provenance });
    // Has to be checked apart, since toMatchObject overlooks additional properties.
    expect(full).not.toHaveProperty("generatedProvenanceSource");
    const source = { projectId: "p", assetId: "b", contentHash: HASH };
    expect(other).toMatchObject({ generatedProvenance: redacted, generatedProvenanceSource: source });
  });

  // Unreadable provenance costs the sound its provenance, not its upload: the claim still carries
  // the hash, and completing it later reads the asset without failing. The warning names the asset
  // concerned.
  it("uploads a sound whose provenance can't be read any more without it, and goes on with the others", () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const store = openTestStore();
    insertTestAsset(store, "old", { generated_provenance_json: '{"version":0}' });
    insertTestTransfer(store, "old");
    const claim = claimNextAssetTransfer(store, 10);
    expect(claim).toMatchObject({ assetId: "old", contentHash: HASH });
    expect(claim).not.toHaveProperty("generatedProvenance");
    expect(completeAssetUpload(store, PROJECT_ID, "old", "key").remoteState).toBe("available");
    expect(warn.mock.calls[0]?.[0]).toContain("1 assets: old");
    warn.mockRestore();
  });
});

describe("a failed attempt", () => {
  // Sets the row active by SQL because a claim would have to wait for the next attempt at 50. An
  // attempt counts unless countsAsAttempt is false, and leaving it out means that it does.
  const fail = (store: LocalProjectStore, id: string, fields: { countsAsAttempt?: boolean } = {}) => {
    store.db.prepare("UPDATE asset_transfers SET state = 'active' WHERE id = ?").run(id);
    const failure = { transferId: id, error: "no", nextAttemptAt: 50, clearResumableUpload: false, ...fields };
    retryAssetTransfer(store, failure, 20);
    return transferRow(store, id);
  };

  // Failures one to seven leave the transfer pending with a count of 1 to 7. The eighth reaches
  // the maximum of 8 and ends it, while the error and the time of the next attempt are still
  // written.
  it("is the last one after eight", () => {
    const store = openTestStore();
    const id = insertUpload(store, "a");
    const states = Array.from({ length: 8 }, () => fail(store, id).state);
    expect(states).toEqual([...Array(7).fill("pending"), "failed"]);
    expect(transferRow(store, id)).toMatchObject({ attempt_count: 8, last_error: "no", next_attempt_at: 50 });
  });

  // A second before its time by the stored value the upload waits as usual. At 1000 the same value
  // lies almost 90 000 000 ahead, and the claim no longer believes such a wait.
  it("is followed by the next also when the clock was set back", () => {
    const store = openTestStore();
    const id = insertUpload(store, "a", { next_attempt_at: 90_000_000 });
    expect(claimNextAssetTransfer(store, 90_000_000 - 1000)).toBeNull();
    expect(claimNextAssetTransfer(store, 1000)?.id).toBe(id);
  });

  // With 7 attempts used, a single one that counted would end the upload. Twenty that don't leave
  // the count at 7, yet each still sets the time of the next.
  it("doesn't count when nobody answered: the computer may be offline for days", () => {
    const store = openTestStore();
    const id = insertUpload(store, "a", { attempt_count: 7 });
    for (let attempt = 0; attempt < 20; attempt++) fail(store, id, { countsAsAttempt: false });
    expect(transferRow(store, id)).toMatchObject({ state: "pending", attempt_count: 7, next_attempt_at: 50 });
  });

  // A pause for want of authorization keeps the upload's address and its 300 bytes and uses up no
  // attempt. Only a failure that says clearResumableUpload drops the address.
  it("keeps where the upload stood, unless the service has forgotten it", () => {
    const store = openTestStore();
    const id = insertUpload(store, "a", { state: "active" });
    updateAssetTransferUploadUrl(store, id, "https://upload/1", 5);
    updateAssetTransferProgress(store, id, 300, 6);
    pauseAssetTransferForAuth(store, id, 7);
    const paused = { state: "pending", last_error: "auth_required", attempt_count: 0, bytes_transferred: 300 };
    expect(transferRow(store, id)).toMatchObject({ ...paused, resumable_upload_id: "https://upload/1" });
    const claim = claimNextAssetTransfer(store, 8)!;
    const failure = { transferId: claim.id, error: "gone", nextAttemptAt: 9, clearResumableUpload: true };
    retryAssetTransfer(store, failure, 8);
    expect(transferRow(store, id).resumable_upload_id).toBeNull();
  });

  // The worker may report on a transfer that was ended while it was busy. Neither a failure nor a
  // pause may bring it back to pending or leave an error on it.
  it.each<AssetTransferState>(["cancelled", "completed"])("changes nothing of what was %s meanwhile", (state) => {
    const store = openTestStore();
    const id = insertUpload(store, "a", { state });
    retryAssetTransfer(store, { transferId: id, error: "no", nextAttemptAt: 9, clearResumableUpload: true }, 8);
    pauseAssetTransferForAuth(store, id, 8);
    expect(transferRow(store, id)).toMatchObject({ state, last_error: null });
  });
});

it("puts a downloaded file on record, with what the service knows of it", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const store = openTestStore();
  // The old error and waiting time are there so that the completion can be seen to clear them.
  const id = insertDownload(store, "a", { last_error: "no", next_attempt_at: 3 });
  claimNextAssetTransfer(store, 4);
  prepareAssetDownload(store, id, "temp/t/a.part", "assets/a/a.bin", 5);
  expect(transferRow(store, id)).toMatchObject({
    temp_relative_path: "temp/t/a.part",
    final_relative_path: "assets/a/a.bin",
  });
  expect(completeAssetDownload(store, id, "assets/a/a.bin", provenance, "key", 6)).toMatchObject({
    localState: "present",
    localRelativePath: "assets/a/a.bin",
    generatedProvenance: provenance,
    remoteStorageKey: "key",
  });
  // The 1000 bytes are the asset's length: no progress was reported, so the completion itself sets
  // the count.
  const done = { state: "completed", bytes_transferred: 1000, next_attempt_at: null, last_error: null };
  expect(transferRow(store, id)).toMatchObject(done);
  // One that couldn't be read again would make the asset unreadable.
  const kept = { generatedProvenance: provenance, remoteStorageKey: "key" };
  expect(completeAssetDownload(store, id, "assets/a/a.bin", { version: 99 }, undefined, 7)).toMatchObject(kept);
  // An id without a transfer is an error and isn't passed over in silence.
  expect(() => completeAssetDownload(store, "other", "a", undefined, undefined, 7)).toThrow(
    'Asset transfer "other" not found',
  );
  warn.mockRestore();
});

describe("when the worker starts", () => {
  it("goes on with an interrupted upload and begins a download anew", () => {
    const store = openTestStore();
    const upload = insertUpload(store, "a", { state: "active", resumable_upload_id: "url", bytes_transferred: 5 });
    const download = insertDownload(store, "b", { state: "active", temp_relative_path: "temp/b", created_at: 2 });
    updateAssetTransferProgress(store, download, 7, 3);
    // The answer holds the rows as read before the update, so the download still shows its 7 bytes
    // and the temporary path that the worker has to remove. Below, the stored row has lost both,
    // while the upload keeps its address and 5 bytes.
    expect(recoverActiveAssetTransfers(store, 10)).toMatchObject([
      { id: upload, state: "active" },
      { id: download, state: "active", bytesTransferred: 7, tempRelativePath: "temp/b" },
    ]);
    const pending = { state: "pending", last_error: "interrupted", next_attempt_at: null };
    expect(transferRow(store, upload)).toMatchObject({ ...pending, resumable_upload_id: "url", bytes_transferred: 5 });
    expect(transferRow(store, download)).toMatchObject({ ...pending, temp_relative_path: null, bytes_transferred: 0 });
  });

  // A transfer that was given up blocked every later edit of the project, also after a restart.
  it.each<[AssetTransferState, { lifecycle?: CatalogLifecycle; isUsed?: boolean }, AssetTransferState]>([
    ["failed", {}, "pending"],
    ["failed", { lifecycle: "local_only" }, "failed"],
    ["failed", { lifecycle: "archived" }, "failed"],
    ["cancelled", { isUsed: true }, "pending"],
    ["cancelled", {}, "cancelled"],
    ["completed", { isUsed: true }, "pending"],
    ["completed", {}, "completed"],
  ])("makes of %s transfers (%o) %s ones", (state, { lifecycle = "cloud_backed", isUsed = false }, expected) => {
    const store = openSeededStore(lifecycle);
    const fields = { state, attempt_count: 8, last_error: "no", next_attempt_at: 99, resumable_upload_id: "url" };
    const ids = [insertUpload(store, "a", fields), insertDownload(store, "b", fields)];
    // Lets the upload meet recovery's conditions, as the download does already: the service lacks
    // one file, the device the other. Then only the lifecycle, the state and the use by the
    // project decide what is revived.
    store.db.exec("UPDATE project_assets SET remote_state = 'failed' WHERE asset_id = 'a'");
    if (isUsed) {
      // Written by SQL because insertOperationAssetDependencies would revive the ended transfers
      // itself, and nothing would be left for recovery to show.
      const use = store.db.prepare("INSERT INTO operation_asset_dependencies VALUES (?, ?, ?, 1)");
      for (const assetId of ["a", "b"]) use.run(insertLogEntry(store), PROJECT_ID, assetId);
    }
    recoverActiveAssetTransfers(store, 10);
    for (const id of ids) {
      const isRevived = state !== expected;
      expect(transferRow(store, id)).toMatchObject({ state: expected, attempt_count: isRevived ? 0 : 8 });
    }
    // A revived upload is due at once, so the old wait until 99 must be gone too. Where nothing
    // was revived there is nothing to claim.
    expect(claimNextAssetTransfer(store, 10)?.id).toBe(state === expected ? undefined : ids[0]);
  });

  it("fetches the damaged sounds that the project uses, also those that were never asked for", () => {
    const store = openSeededStore();
    for (const assetId of ["used", "unused"])
      insertTestAsset(store, assetId, { ...onlyInTheCloud, local_state: "invalid" });
    // Damaged and in use, but the service doesn't have it, so there is nowhere to fetch it from.
    insertTestAsset(store, "only here", { local_state: "invalid" });
    const use = store.db.prepare("INSERT INTO operation_asset_dependencies VALUES (?, ?, ?, 1)");
    for (const assetId of ["used", "only here"]) use.run(insertLogEntry(store), PROJECT_ID, assetId);
    recoverActiveAssetTransfers(store, 10);
    expect(claimNextAssetTransfer(store, 10)).toMatchObject({ assetId: "used", direction: "download" });
    expect(claimNextAssetTransfer(store, 10)).toBeNull();
  });

  it("leaves completed transfers alone whose assets are where they should be", () => {
    const store = openSeededStore();
    const id = insertUpload(store, "a", { state: "completed" });
    // Makes the asset available on the service, which takes its upload out of recovery's query.
    completeAssetUpload(store, PROJECT_ID, "a", "key");
    recoverActiveAssetTransfers(store, 10);
    expect(transferRow(store, id).state).toBe("completed");
  });

  // The general revival leaves a local_only project alone, so only the repair of this one refusal
  // can reset the upload. The capitals in the error show that the name is found regardless of
  // case.
  it("retries what an old rule of the service had refused, in any project", () => {
    const store = openSeededStore("local_only");
    const last_error = 'violates "PROJECT_ASSETS_generated_provenance_shape"';
    const id = insertUpload(store, "a", { state: "failed", attempt_count: 8, last_error });
    recoverActiveAssetTransfers(store, 10);
    expect(transferRow(store, id)).toMatchObject({ state: "pending", attempt_count: 0, last_error: null });
  });
});

describe("an edit that needs an asset", () => {
  // Every call logs a new entry, so needing the same asset twice stands for two edits.
  const need = (store: LocalProjectStore, ...assetIds: string[]) =>
    insertOperationAssetDependencies(store, insertLogEntry(store), PROJECT_ID, assetIds, 10);

  it.each<[AssetTransferState, AssetTransferState]>([
    ["failed", "pending"],
    ["cancelled", "pending"],
    ["completed", "pending"],
    ["active", "active"],
  ])("makes of its %s transfer a %s one", (state, expected) => {
    const store = openSeededStore();
    const ids = [insertUpload(store, "a", { state, attempt_count: 8 }), insertDownload(store, "b", { state })];
    need(store, "a", "b");
    expect(ids.map((id) => transferRow(store, id).state)).toEqual([expected, expected]);
    // An ended transfer starts again with all its attempts, 0 instead of 8. An active one is left
    // to whoever is working on it.
    if (state !== expected) expect(claimNextAssetTransfer(store, 10)).toMatchObject({ id: ids[0], attemptCount: 0 });
  });

  // Only the project that the service knows gets its file queued. In the local_only one the asset
  // keeps its remote state and nothing can be claimed.
  it.each(["local_only", "deleted"] as const)("queues a file whose copy on the service is %s", (remote_state) => {
    const [cloudBacked, localOnly] = [openSeededStore(), openSeededStore("local_only")];
    for (const store of [cloudBacked, localOnly]) {
      insertTestAsset(store, "a", { remote_state });
      need(store, "a");
      need(store, "a");
    }
    expect(claimNextAssetTransfer(cloudBacked, 10)?.assetId).toBe("a");
    expect(assetRow(localOnly, "a").remote_state).toBe(remote_state);
    expect(claimNextAssetTransfer(localOnly, 10)).toBeNull();
  });

  it("fails when the project doesn't know the asset", () => {
    const store = openSeededStore();
    // The asset exists, but under another project: the id alone isn't enough to be known.
    insertTestAsset(store, "a", { project_id: "other" });
    expect(() => need(store, "a")).toThrow(`Unknown asset dependency for project "${PROJECT_ID}"`);
  });
});

// The path of a is stored without its blanks. That of b is empty once trimmed, so b is passed over
// before its remote state is touched.
it("queues an asset for upload once, however often it is promoted", () => {
  const store = openTestStore();
  for (const assetId of ["a", "b"]) insertTestAsset(store, assetId, { remote_state: "local_only" });
  const promote = () =>
    promoteLocalOnlyAssetUploadsTx(
      store,
      PROJECT_ID,
      [
        { assetId: "a", localRelativePath: " assets/a " },
        { assetId: "b", localRelativePath: " " },
      ],
      10,
    );
  promote();
  // Ends the upload, so that the second promotion has to reset the existing row to pending with 0
  // attempts instead of adding another. The array below would not match a table with two rows.
  store.db.exec("UPDATE asset_transfers SET state = 'cancelled', attempt_count = 3");
  promote();
  expect(store.db.prepare("SELECT * FROM asset_transfers").all()).toMatchObject([
    { asset_id: "a", state: "pending", attempt_count: 0, final_relative_path: "assets/a" },
  ]);
  expect(assetRow(store, "b").remote_state).toBe("local_only");
});
