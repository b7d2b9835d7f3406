/*
 * Runs the import of sounds against a seeded store and real files. A case makes a small source
 * file, imports it, and then looks at what has to agree: the asset rows, the sync figures and the
 * files below the store's projects directory. Besides plain imports it covers colliding and
 * failing ones, which may leave no file without a row, and imports that bring back the file of an
 * earlier asset with the same content. For those last cases the files and rows are damaged by hand
 * first.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CatalogLifecycle } from "@corvane/agent";
import { expect, it } from "vitest";
import { temporaryDirectory } from "../../testing/openTestStore.ts";
import { PROJECT_ID } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import type { LocalProjectStore } from "../store.ts";
import { importCollectedAsset, importReferencedAsset } from "./assetImport.ts";
import { getProjectAssetSyncSummary } from "./assetSyncSummary.ts";
import { listProjectAssets, markProjectAssetInvalid } from "./projectAssets.ts";

/**
 * Using this attachment id a second time in one store is what provokes the refusal further down.
 */
const attachment = { attachmentId: "attachment", chatId: "chat", kind: "audio" } as const;

/**
 * The content decides the hash, so two takes with the same text count as the same sound, even
 * under different asset ids. The upper-case extension ends up as .wav in the stored path.
 */
function recordTake(content = "la la la") {
  const sourcePath = join(temporaryDirectory(), "take.WAV");
  writeFileSync(sourcePath, content);
  return { projectId: PROJECT_ID, assetId: "take", sourcePath };
}

/**
 * Counts files at any depth but no directories: those that an import makes don't matter, while a
 * temporary file left behind would show.
 */
function filesOf(store: LocalProjectStore): string[] {
  const entries = readdirSync(store.projectsBaseDir, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
}

it("keeps a copy of a recording and queues its upload", async () => {
  const store = openSeededStore("cloud_backed");
  const take = recordTake();
  const contentHash = createHash("sha256").update("la la la").digest("hex");
  const localRelativePath = `assets/take/${contentHash}.wav`;
  const asset = await importCollectedAsset(store, { ...take, mediaType: "audio/wav", channels: 2 });
  expect(asset).toEqual({
    assetId: "take",
    projectId: PROJECT_ID,
    contentHash,
    byteLength: 8,
    mediaType: "audio/wav",
    channels: 2,
    storageMode: "collected",
    localRelativePath,
    localState: "present",
    remoteState: "upload_pending",
    createdAt: expect.any(Number),
    updatedAt: expect.any(Number),
  });
  // With the source gone, what is read back below can only be the project's own copy.
  rmSync(take.sourcePath);
  expect(filesOf(store)).toEqual([join(store.projectsBaseDir, PROJECT_ID, localRelativePath)]);
  expect(readFileSync(filesOf(store)[0]!, "utf8")).toBe("la la la");
  expect(getProjectAssetSyncSummary(store, PROJECT_ID)).toMatchObject({
    localCollectedBytes: 8,
    pendingUploadCount: 1,
  });
  // No row belongs to this project, yet its ten figures are 0 and not null. The id comes first
  // because the summary object starts with it.
  expect(Object.values(getProjectAssetSyncSummary(store, "empty"))).toEqual(["empty", ...Array(10).fill(0)]);
});

it.each<[CatalogLifecycle, string, number]>([
  ["local_only", "local_only", 0],
  ["cloud_backed", "upload_pending", 1],
])(
  "takes a recording or an attachment into a project that is %s as %s",
  async (lifecycle, remoteState, pendingUploadCount) => {
    // This import without an attachment has a store of its own, so that the asset id is still free
    // for the one with an attachment.
    await importCollectedAsset(openSeededStore(lifecycle), recordTake()).then((asset) =>
      expect(asset.remoteState).toBe(remoteState),
    );
    const store = openSeededStore(lifecycle);
    await importCollectedAsset(store, { ...recordTake(), chatAttachment: attachment });
    expect(listProjectAssets(store, PROJECT_ID)).toMatchObject([{ remoteState, chatAttachment: true }]);
    expect(getProjectAssetSyncSummary(store, PROJECT_ID)).toMatchObject({ pendingUploadCount });
    // The asset id is new, so only the attachment id can cause the refusal. The other content
    // would also have got a path of its own: one file at the end means that nothing was copied.
    await expect(
      importCollectedAsset(store, { ...recordTake("other"), assetId: "other", chatAttachment: attachment }),
    ).rejects.toThrow(`Chat attachment "attachment" is already held in project "${PROJECT_ID}"`);
    expect(filesOf(store)).toHaveLength(1);
  },
);

it("keeps the file of an asset that several imports have tried to make", async () => {
  const store = openSeededStore();
  // All eight start before any is awaited, and they aim at the same path. The seven that fail must
  // not take away the file of the one that was recorded.
  const imports = Array.from({ length: 8 }, () => importCollectedAsset(store, recordTake()));
  const outcomes = await Promise.allSettled(imports);
  expect(outcomes.filter(({ status }) => status === "fulfilled")).toHaveLength(1);
  expect(listProjectAssets(store, PROJECT_ID)).toHaveLength(1);
  expect(filesOf(store)).toHaveLength(1);
});

it("leaves no file when the asset can't be recorded", async () => {
  const store = openSeededStore();
  // The trigger fires when the file is in place and the asset row is inserted, so both have to be
  // undone. FAIL by itself doesn't take back earlier statements: that is up to the transaction.
  store.db.exec(`CREATE TRIGGER full BEFORE INSERT ON asset_transfers BEGIN SELECT RAISE(FAIL, 'disk full'); END`);
  await expect(importCollectedAsset(store, recordTake())).rejects.toThrow("disk full");
  expect(listProjectAssets(store, PROJECT_ID)).toEqual([]);
  expect(filesOf(store)).toEqual([]);
});

it("uses a file where it lies, even while it can't be reached", () => {
  const store = openSeededStore();
  const take = recordTake();
  const referenced = { storageMode: "referenced", remoteState: "local_only", externalSourcePath: take.sourcePath };
  expect(importReferencedAsset(store, take)).toMatchObject({ ...referenced, localState: "present", byteLength: 8 });
  // Nothing can exist below a regular file, so this path is sure to be missing.
  const missing = { ...take, assetId: "missing", sourcePath: join(take.sourcePath, "missing") };
  expect(importReferencedAsset(store, missing)).toMatchObject({ localState: "missing", byteLength: 0 });
  // A referenced import doesn't look for an existing asset first, so the table's own constraint
  // refuses the repeated id.
  expect(() => importReferencedAsset(store, take)).toThrow("UNIQUE constraint failed");
});

it("gives a sound its lost or damaged file back when the same one is imported again", async () => {
  const store = openSeededStore("local_only");
  // The three share one content hash, but each has its file in a directory of its own, named after
  // the asset.
  for (const assetId of ["lost", "damaged", "whole"]) await importCollectedAsset(store, { ...recordTake(), assetId });
  const [lost, damaged] = ["lost", "damaged"].map((id) => filesOf(store).find((path) => path.includes(`/${id}/`))!);
  rmSync(lost!);
  // This is as long as the original, 8 bytes, so the size alone doesn't give the damage away.
  writeFileSync(damaged!, "scratch!");
  markProjectAssetInvalid(store, PROJECT_ID, "damaged");
  await importCollectedAsset(store, { ...recordTake("another"), assetId: "other" });
  expect(filesOf(store)).not.toContain(lost);
  await importCollectedAsset(store, { ...recordTake(), assetId: "again" });
  expect([lost, damaged].map((path) => readFileSync(path!, "utf8"))).toEqual(["la la la", "la la la"]);
});

it("gives a sound that never came from another device the file that is imported here", async () => {
  const store = openSeededStore("cloud_backed");
  await importCollectedAsset(store, { ...recordTake(), assetId: "awaited" });
  for (const path of filesOf(store)) rmSync(path);
  // Makes the asset look like one from another device: the hosted service has it, there is no
  // local path, and its download has failed. The project must be cloud-backed, because only then
  // has the import left a transfer row that can be changed.
  store.db.exec(`UPDATE project_assets SET local_state = 'missing', remote_state = 'available', local_relative_path = NULL;
    UPDATE asset_transfers SET direction = 'download', state = 'failed'`);
  expect(listProjectAssets(store, PROJECT_ID)).toMatchObject([{ isGivenUp: true }]);
  await importCollectedAsset(store, { ...recordTake(), assetId: "again" });
  const [awaited] = listProjectAssets(store, PROJECT_ID);
  expect(awaited).toMatchObject({ assetId: "awaited", localState: "present" });
  expect(filesOf(store).some((path) => path.endsWith(awaited!.localRelativePath!))).toBe(true);
  // The failed download must not be reported any longer once the file has arrived by another way.
  expect(getProjectAssetSyncSummary(store, PROJECT_ID)).toMatchObject({ failedTransferCount: 0 });
});
