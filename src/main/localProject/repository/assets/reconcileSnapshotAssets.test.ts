/*
 * Reconciling a snapshot is checked by its traces in two tables, project_assets and
 * asset_transfers, which the helpers below read directly. The tests start from an empty store,
 * from rows written by hand, or from a seeded project, since seeding reconciles the snapshot's
 * assets too. Most of them then reconcile the same snapshot again and look at what a second pass
 * keeps, resets or refuses.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { PROJECT_ID, testAsset, testClip, testSnapshot } from "../../testing/projects.ts";
import { seedProjectState } from "../projectSeed.ts";
import { type AssetTransferRow, rowToAssetTransfer } from "../records/assetTransfer.ts";
import { type ProjectAssetRow, rowToProjectAsset } from "../records/projectAsset.ts";
import type { LocalProjectStore } from "../store.ts";
import { reconcileSnapshotAssets } from "./reconcileSnapshotAssets.ts";

/**
 * Media type and channels are set, so that the upload test can tell a value that was kept from one
 * that was filled in.
 */
const asset = testAsset(9, { mediaType: "audio/wav", channels: 2 });
const snapshot = testSnapshot({ clips: [testClip({ asset })] });

const assets = ({ db }: LocalProjectStore) =>
  (db.prepare("SELECT * FROM project_assets").all() as ProjectAssetRow[]).map(rowToProjectAsset);
const transfers = ({ db }: LocalProjectStore) =>
  (db.prepare("SELECT * FROM asset_transfers ORDER BY direction").all() as AssetTransferRow[]).map(rowToAssetTransfer);

it("queues the download of an asset that isn't on this device, once", () => {
  const store = openTestStore();
  seedProjectState(store, snapshot, undefined, 1);
  // Seeding at time 1 has recorded the asset and its download already. This pass moves updatedAt
  // to 2, but keeps createdAt and adds no second transfer.
  reconcileSnapshotAssets(store, snapshot, 2);
  expect(assets(store)).toEqual([
    {
      ...asset,
      projectId: PROJECT_ID,
      storageMode: "collected",
      localState: "missing",
      remoteState: "available",
      createdAt: 1,
      updatedAt: 2,
    },
  ]);
  expect(transfers(store)).toMatchObject([
    { direction: "download", state: "pending", maxAttempts: 8, attemptCount: 0 },
  ]);
});

it("takes the service's word for an upload, and fills in only what was unknown", () => {
  const store = openTestStore();
  // The row says audio/flac and nothing of channels, the snapshot audio/wav and 2. The known type
  // stays and the channels are filled in, so a different media type alone doesn't make it another
  // file.
  store.db.exec(`
    INSERT INTO project_assets (
      asset_id, project_id, content_hash, byte_length, media_type, storage_mode, local_relative_path, local_state,
      remote_state, created_at, updated_at
    ) VALUES ('${asset.assetId}', '${PROJECT_ID}', '${asset.contentHash}', 1000, 'audio/flac', 'collected', 'assets/a',
      'present', 'upload_pending', 1, 1);
    INSERT INTO asset_transfers (id, project_id, asset_id, direction, state, created_at, updated_at)
      VALUES ('upload', '${PROJECT_ID}', '${asset.assetId}', 'upload', 'failed', 1, 1);
  `);
  reconcileSnapshotAssets(store, snapshot, 2);
  const expected = { mediaType: "audio/flac", channels: 2, localState: "present", localRelativePath: "assets/a" };
  expect(assets(store)).toMatchObject([{ ...expected, remoteState: "available" }]);
  // The file is present, so the upload stays the only transfer: no download is queued beside it.
  expect(transfers(store)).toMatchObject([{ direction: "upload", state: "completed" }]);
});

// A download that has ended starts afresh with no attempts counted, while one that is waiting or
// running keeps its 7.
it.each([
  ["failed", "pending", 0],
  ["cancelled", "pending", 0],
  ["completed", "pending", 0],
  ["pending", "pending", 7],
  ["active", "active", 7],
])("makes of a %s download that is needed a %s one", (state, expected, attemptCount) => {
  const store = openTestStore();
  reconcileSnapshotAssets(store, snapshot, 1);
  store.db.prepare("UPDATE asset_transfers SET state = ?, attempt_count = 7, next_attempt_at = 99").run(state);
  reconcileSnapshotAssets(store, snapshot, 2);
  const [download] = transfers(store);
  expect(download).toMatchObject({ state: expected, attemptCount });
  // The wait until 99 is dropped in all five cases, also where the attempts are kept.
  expect(download).not.toHaveProperty("nextAttemptAt");
});

it("stores nothing of a snapshot that means another file by the same id", () => {
  const store = openTestStore();
  seedProjectState(store, snapshot);
  // Same id, other length. The tempo of 99 would show in the stored snapshot if anything had been
  // written before the failure; it is still 120.
  const other = testSnapshot({ clips: [testClip({ asset: { ...asset, byteLength: 2 } })] }, { tempo: 99 });
  expect(() => seedProjectState(store, other)).toThrow(`Remote asset metadata mismatch for "${asset.assetId}"`);
  expect(store.db.prepare("SELECT working_snapshot_json ->> '$.project.tempo' FROM project_state").pluck().get()).toBe(
    120,
  );
});
