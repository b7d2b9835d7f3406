/*
 * Each test opens its own store, inserts rows through the test helpers and then calls the
 * functions under test. A change is judged by what other queries answer afterwards: a damaged file
 * by the download that can be claimed, a finished upload by the state of its transfer row. The
 * summary and the dependencies of operations are checked on the same kind of rows.
 */
import { expect, it, vi } from "vitest";
import { insertTestAsset, insertTestTransfer, transferRow } from "../../testing/assets.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { insertLogEntry, PROJECT_ID } from "../../testing/projects.ts";
import { getProjectAssetSyncSummary } from "./assetSyncSummary.ts";
import { claimNextAssetTransfer } from "./assetTransferClaims.ts";
import { getOperationAssetDependencies, insertOperationAssetDependencies } from "./operationAssetDependencies.ts";
import {
  completeAssetUpload,
  findPresentCollectedAssetByContentHash,
  getProjectAsset,
  listProjectAssets,
  markProjectAssetInvalid,
  updateProjectAssetRemoteState,
} from "./projectAssets.ts";

it("lists a project's assets, the oldest first, also one whose provenance can't be read", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const store = openTestStore();
  // Inserted out of order, so that only sorting by created_at (1, 2, 3) gives c, b, a.
  insertTestAsset(store, "b", { created_at: 2 });
  // A lone brace is no complete JSON. The list still holds this asset and warns once, while
  // getProjectAsset throws for it.
  insertTestAsset(store, "a", { created_at: 3, generated_provenance_json: "{" });
  insertTestAsset(store, "c", { created_at: 1 });
  insertTestAsset(store, "d", { project_id: "other" });
  const listed = listProjectAssets(store, PROJECT_ID);
  expect(listed.map(({ assetId }) => assetId)).toEqual(["c", "b", "a"]);
  // The property is left out for an asset that no chat holds, not set to false.
  expect(listed[0]).not.toHaveProperty("chatAttachment");
  expect(warn).toHaveBeenCalledOnce();
  expect(() => getProjectAsset(store, PROJECT_ID, "a")).toThrow();
  expect(getProjectAsset(store, PROJECT_ID, "d")).toBeNull();
  warn.mockRestore();
});

it("finds a copy of some bytes in any project, but none that has turned out to be damaged", () => {
  const store = openTestStore();
  insertTestAsset(store, "a", { updated_at: 5 });
  insertTestAsset(store, "b", { updated_at: 9, project_id: "other" });
  // The latest change of all, 99, would win here if a missing file counted. So b wins with 9 over
  // a with 5.
  insertTestAsset(store, "c", { updated_at: 99, local_state: "missing" });
  const find = () => findPresentCollectedAssetByContentHash(store, "a".repeat(64))?.assetId;
  expect(find()).toBe("b");
  // This also sets updated_at to the current time, which makes b the newest row. Only its local
  // state keeps it from being found.
  markProjectAssetInvalid(store, "other", "b");
  expect(find()).toBe("a");
  markProjectAssetInvalid(store, PROJECT_ID, "a");
  expect(find()).toBeUndefined();
});

it("downloads a file again that is no longer right, where the hosted service has it", () => {
  const store = openTestStore();
  insertTestAsset(store, "both", { remote_state: "available" });
  insertTestAsset(store, "only here", { remote_state: "local_only" });
  for (const assetId of ["both", "only here"]) markProjectAssetInvalid(store, PROJECT_ID, assetId);
  expect(claimNextAssetTransfer(store, Date.now())).toMatchObject({ assetId: "both", direction: "download" });
  // The first claim took the one download that was queued. Null here shows that none was queued
  // for the asset that the service doesn't have.
  expect(claimNextAssetTransfer(store, Date.now())).toBeNull();
});

it("ends an upload once the hosted service has the asset", () => {
  const store = openTestStore();
  for (const assetId of ["a", "b"]) insertTestAsset(store, assetId);
  const uploads = ["a", "b"].map((assetId) => insertTestTransfer(store, assetId));
  const available = { remoteState: "available", remoteStorageKey: "key" };
  expect(completeAssetUpload(store, PROJECT_ID, "a", "key")).toMatchObject(available);
  // The second way to end an upload: the general update does so too when the new state is
  // "available".
  updateProjectAssetRemoteState(store, PROJECT_ID, "b", "available");
  expect(uploads.map((id) => transferRow(store, id).state)).toEqual(["completed", "completed"]);
  const missing = `Asset "x" not found for project "${PROJECT_ID}"`;
  expect(() => completeAssetUpload(store, PROJECT_ID, "x", "key")).toThrow(missing);
  expect(() => updateProjectAssetRemoteState(store, PROJECT_ID, "x", "failed")).toThrow(missing);
});

it("sums up where a project's files are", () => {
  const store = openTestStore();
  insertTestAsset(store, "a", { remote_state: "local_only" });
  insertTestAsset(store, "b", { remote_state: "local_only", storage_mode: "referenced", byte_length: 20 });
  // Counts as ready in the cloud with its 3 bytes although the file is missing here. The bytes
  // collected locally come from a alone, as b is only referenced; the local-only bytes are 1000 +
  // 20.
  insertTestAsset(store, "c", { remote_state: "available", local_state: "missing", byte_length: 3 });
  insertTestTransfer(store, "a", { state: "active" });
  insertTestTransfer(store, "b", { state: "failed" });
  insertTestTransfer(store, "c", { direction: "download" });
  expect(getProjectAssetSyncSummary(store, PROJECT_ID)).toEqual({
    projectId: PROJECT_ID,
    localCollectedBytes: 1000,
    localOnlyCount: 2,
    localOnlyBytes: 1020,
    cloudReadyCount: 1,
    cloudReadyBytes: 3,
    pendingUploadCount: 0,
    activeUploadCount: 1,
    pendingDownloadCount: 1,
    activeDownloadCount: 0,
    failedTransferCount: 1,
  });
});

it("knows what an operation waits for", () => {
  const store = openTestStore();
  // Has to come first, as recording a dependency fails on an asset that the project doesn't know.
  insertTestAsset(store, "a");
  const operationId = insertLogEntry(store);
  insertOperationAssetDependencies(store, operationId, PROJECT_ID, ["a"], 7);
  const dependency = { operationId, projectId: PROJECT_ID, assetId: "a", createdAt: 7 };
  expect(getOperationAssetDependencies(store, operationId)).toEqual([dependency]);
});
