/*
 * Loads the sounds of a test project from a real local store and checks which files come back and
 * which failures name which sound. One tone is imported under two ids, and clips refer to them in
 * a mixed order. The same loader then runs three times: with everything in place, with a clip
 * whose sound the store has no row for, and after a listed file was deleted.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { closeLocalProjectRepository, getLocalProjectRepository, setUserDataDirectory } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID, testClip, testId, testSnapshot } from "../localProject/testing/projects.ts";
import { loadBundleAssets } from "./bundleAssets.ts";

it("lists the files of a project's sounds, and says which one is missing", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const userDataPath = temporaryDirectory();
  setUserDataDirectory(userDataPath);
  onTestFinished(closeLocalProjectRepository);
  const repo = getLocalProjectRepository();
  const sourcePath = join(temporaryDirectory(), "tone.wav");
  writeTone(sourcePath);
  const tone = { projectId: PROJECT_ID, sourcePath, mediaType: "audio/wav" };
  // The ids differ in case alone, and a is the one called "B". The list expected below puts "B"
  // before "b", so the order can't ignore case.
  const [b, a] = [
    await repo.importCollectedAsset({ ...tone, assetId: "b" }),
    await repo.importCollectedAsset({ ...tone, assetId: "B" }),
  ].map(({ assetId, contentHash, byteLength }) => ({ assetId, contentHash: contentHash!, byteLength }));
  // The sound b is used by two clips but expected once in the result.
  const clips = [b, a, b].map((asset, index) => testClip({ id: testId(30 + index), asset }));
  const load = (...more: typeof clips) =>
    loadBundleAssets({
      repo,
      projectId: PROJECT_ID,
      snapshot: testSnapshot({ clips: [...clips, ...more] }),
      userDataPath,
    });

  const listed = await load();
  const file = { mediaType: "audio/wav", absolutePath: expect.stringContaining(userDataPath) };
  expect(listed).toEqual([a, b].map((asset) => ({ ...asset, ...file })));

  const lost = testClip({ id: testId(40), asset: { ...a, assetId: "A" } });
  await expect(load(lost)).rejects.toMatchObject({ code: "asset_failed", details: { missingAssetIds: ["A"] } });
  // The first listed file belongs to "B". Loading stops at the first sound that fails, so no other
  // id is named.
  rmSync(listed[0].absolutePath);
  await expect(load()).rejects.toMatchObject({ code: "asset_failed", details: { missingAssetIds: ["B"] } });
});
