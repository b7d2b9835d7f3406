/*
 * Checks which assets a publication queues for upload, which it passes over, and what becomes of
 * their transfer rows. The first test writes its rows with plain SQL, so that it can set up any
 * mix of states, then compares both the returned plan and the rows left behind. The second goes
 * through the real steps in turn: an attempt, its cancellation and another attempt on the same
 * store.
 */
import { expect, it } from "vitest";
import { assetRow, insertTestAsset } from "../../testing/assets.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { PROJECT_ID } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { completeAssetUpload } from "../assets/projectAssets.ts";
import { capturePublicationFence } from "./publicationFence.ts";
import { cancelPublicationAttempt } from "./publicationSteps.ts";
import { ensurePublicationAssetUploads } from "./publicationUploads.ts";

it("queues what the hosted service lacks, also what had been given up", () => {
  const store = openTestStore();
  const insertAsset = store.db.prepare(
    `INSERT INTO project_assets (
       project_id, asset_id, byte_length, storage_mode, local_state, local_relative_path, remote_state, created_at,
       updated_at
     ) VALUES ('song', @assetId, 1, @storage, @local, @path, @remote, 1, 1)`,
  );
  const insertUpload = store.db.prepare(
    `INSERT INTO asset_transfers (
       id, project_id, asset_id, direction, state, attempt_count, last_error, created_at, updated_at
     ) VALUES (@assetId, 'song', @assetId, 'upload', @upload, 7, 'offline', 1, 1)`,
  );
  // The key is the asset id, and an entry names only what differs from the defaults below. The
  // order counts: the first five are the ones expected in the queue.
  const assets: Record<string, { remote?: string; upload?: string; storage?: string; local?: string; path?: null }> = {
    "new": {},
    failed: { remote: "upload_pending", upload: "failed" },
    cancelled: { remote: "failed", upload: "cancelled" },
    "deleted by the service": { remote: "deleted", upload: "completed" },
    "on its way": { remote: "uploading", upload: "active" },
    available: { remote: "available" },
    "used in place": { storage: "referenced" },
    "missing here": { local: "missing" },
    "without a file": { path: null },
  };
  for (const [assetId, { upload, ...columns }] of Object.entries(assets)) {
    const defaults = { storage: "collected", local: "present", path: "assets/a", remote: "local_only" };
    insertAsset.run({ assetId, ...defaults, ...columns });
    // An entry without an upload state gets no transfer row at all, which is what tells "new" from
    // the assets whose upload is reset.
    if (upload) insertUpload.run({ assetId, upload });
  }
  // "unknown" has no row in project_assets and must end up among the skipped ones instead of
  // failing the call.
  const requiredAssetIds = [...Object.keys(assets), "unknown"];
  const plan = ensurePublicationAssetUploads(store, { projectId: "song", requiredAssetIds });
  // Five are queued, yet only four transfers change: "new" is created, while "failed", "cancelled"
  // and "deleted by the service" are reset. "on its way" is queued but counts as neither.
  expect(plan).toEqual({
    projectId: "song",
    requiredAssetIds,
    queuedAssetIds: requiredAssetIds.slice(0, 5),
    alreadyAvailableAssetIds: ["available"],
    skippedAssetIds: ["used in place", "missing here", "without a file", "unknown"],
    createdTransferCount: 1,
    resetTransferCount: 3,
  });
  // The inner join drops assets without a transfer, so a skipped asset that got one by mistake
  // would show up as an extra row.
  const uploads = store.db
    .prepare(
      `SELECT asset_id, remote_state, state, attempt_count, last_error
       FROM project_assets JOIN asset_transfers USING (asset_id) ORDER BY asset_id`,
    )
    .raw()
    .all();
  // Each transfer began with 7 attempts and the error 'offline'. Only the active one may keep
  // them, since its upload is still running.
  expect(uploads).toEqual([
    ["cancelled", "upload_pending", "pending", 0, null],
    ["deleted by the service", "upload_pending", "pending", 0, null],
    ["failed", "upload_pending", "pending", 0, null],
    ["new", "upload_pending", "pending", 0, null],
    ["on its way", "uploading", "active", 7, "offline"],
  ]);
});

it("offers everything again after an attempt that was cancelled, which the service has forgotten", () => {
  const store = openSeededStore("local_only");
  const requiredAssetIds = ["done", "late", "waiting"].map((assetId) =>
    insertTestAsset(store, assetId, { remote_state: "local_only" }),
  );
  const publish = (attemptId: string) => {
    capturePublicationFence(store, { projectId: PROJECT_ID, attemptId });
    return ensurePublicationAssetUploads(store, { projectId: PROJECT_ID, requiredAssetIds }).queuedAssetIds;
  };
  expect(publish("first")).toEqual(requiredAssetIds);
  // One upload finishes within the attempt, so the cancellation has to take back an available
  // asset as well as waiting ones.
  completeAssetUpload(store, PROJECT_ID, "done", "key");
  cancelPublicationAttempt(store, { projectId: PROJECT_ID, attemptId: "first" });
  expect(requiredAssetIds.map((id) => assetRow(store, id).remote_state)).toEqual(Array(3).fill("local_only"));
  // This upload reports its end only after the cancellation. If that made the asset available, the
  // second attempt would leave it out of the queue.
  completeAssetUpload(store, PROJECT_ID, "late", "key");
  expect(publish("second")).toEqual(requiredAssetIds);
});
