import { renameSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ProjectAsset } from "@corvane/agent";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { computeContentHash } from "../localProject/assetFiles/assetFileStore.ts";
import { closeLocalProjectRepository, getLocalProjectRepository } from "../localProject/localProjectRepository.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID } from "../localProject/testing/projects.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { inferProjectAssetExtension, listReviewedAssets, resolveVerifiedProjectAsset } from "./verifiedProjectAsset.ts";

vi.mock("../localProject/assetFiles/assetFileStore.ts", async (load) => {
  const files = await load<typeof import("../localProject/assetFiles/assetFileStore.ts")>();
  return { ...files, computeContentHash: vi.fn(files.computeContentHash) };
});

let asset: ProjectAsset;
let path: string;
let userDataPath: string;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  userDataPath = temporaryDirectory();
  setUserDataDirectory(userDataPath);
  onTestFinished(closeLocalProjectRepository);
  const sourcePath = join(temporaryDirectory(), "take.wav");
  writeFileSync(sourcePath, "la la la");
  const take = { projectId: PROJECT_ID, assetId: "take", sourcePath, mediaType: "audio/wav" };
  asset = await getLocalProjectRepository().importCollectedAsset(take);
  path = join(userDataPath, "projects", PROJECT_ID, asset.localRelativePath!);
  vi.mocked(computeContentHash).mockClear();
});

const resolve = (expected: { expectedContentHash?: string; expectedByteLength?: number } = {}) =>
  resolveVerifiedProjectAsset({
    repo: getLocalProjectRepository(),
    userDataPath,
    projectId: PROJECT_ID,
    assetId: "take",
    ...expected,
  });
const stateOf = async () => (await getLocalProjectRepository().getProjectAsset(PROJECT_ID, "take"))?.localState;

it("reads a sound once for as long as its file stays the same", async () => {
  const { contentHash, byteLength, mediaType } = asset;
  for (let time = 0; time < 2; time++) {
    expect(await resolve({ expectedContentHash: contentHash, expectedByteLength: byteLength })).toEqual({
      absolutePath: path,
      contentHash,
      byteLength,
      mediaType,
    });
  }
  expect(computeContentHash).toHaveBeenCalledTimes(1);
});

it.each<[string, () => void, string]>([
  ["cut off", () => truncateSync(path, 3), "Project audio asset byte length verification failed: take"],
  [
    "changed",
    () => {
      const { atime, mtimeMs } = statSync(path);
      writeFileSync(path, "lu lu lu");
      utimesSync(path, atime, mtimeMs / 1000 + 5);
    },
    "Project audio asset content hash verification failed: take",
  ],
])("gives up a sound whose file was %s", async (_case, damage, message) => {
  await resolve();
  damage();
  await expect(resolve()).rejects.toThrow(message);
  expect(await stateOf()).toBe("invalid");
  await expect(resolve()).rejects.toThrow("Project audio asset is not present in the trusted catalog: take");
});

it("plays a sound again once its file is back in its place", async () => {
  const repo = getLocalProjectRepository();
  const aside = join(temporaryDirectory(), "aside.wav");
  renameSync(path, aside);
  await expect(resolve()).rejects.toThrow("Project audio asset byte length verification failed: take");
  expect(await stateOf()).toBe("present");

  // The hosted service has it too, so that it can be downloaded.
  repo.updateProjectAssetRemoteState(PROJECT_ID, "take", "available");
  await expect(resolve()).rejects.toThrow("Project audio asset byte length verification failed: take");
  expect(await stateOf()).toBe("invalid");
  writeFileSync(path, "lu lu lu");
  await expect(resolve()).rejects.toThrow("Project audio asset is not present in the trusted catalog: take");
  renameSync(aside, path);
  expect(await resolve()).toMatchObject({ absolutePath: path });
  expect(await stateOf()).toBe("present");
});

it("lists a damaged sound as present once it was put right", async () => {
  const repo = getLocalProjectRepository();
  const listed = async () => {
    const [take] = await listReviewedAssets(repo, join(userDataPath, "projects"), PROJECT_ID);
    return [take!.localState, await stateOf()];
  };
  writeFileSync(path, "lu lu lu");
  await expect(resolve()).rejects.toThrow();
  expect(await listed()).toEqual(["invalid", "invalid"]);
  writeFileSync(path, "la la la");
  expect(await listed()).toEqual(["present", "present"]);
});

it("keeps a sound that can't be read just now, or that the caller takes for another one", async () => {
  vi.mocked(computeContentHash).mockRejectedValueOnce(new Error("too many open files"));
  await expect(resolve()).rejects.toMatchObject({
    message: "Project audio asset content hash verification failed: take",
    code: "asset_unreadable",
  });
  vi.mocked(computeContentHash).mockImplementationOnce(async () => {
    writeFileSync(path, "la la la, half written");
    return "0".repeat(64);
  });
  await expect(resolve()).rejects.toThrow("Project audio asset content hash verification failed: take");
  writeFileSync(path, "la la la");
  await expect(resolve({ expectedContentHash: "0".repeat(64) })).rejects.toThrow(
    "Project audio asset metadata content hash disagrees with the trusted catalog: take",
  );
  expect(await stateOf()).toBe("present");
  await resolve();
});

it.each([
  ["a/take.FLAC", "audio/wav", "flac"],
  ["a/take", "audio/mpeg", "mp3"],
  ["a/take.bin", "audio/x-wav", "wav"],
  ["a/take.bin", "audio/OGG", "ogg"],
  ["a/take.bin", undefined, "bin"],
])("reads %s of type %s as %s", (file, mediaType, format) => {
  expect(inferProjectAssetExtension(file, mediaType)).toBe(format);
});
