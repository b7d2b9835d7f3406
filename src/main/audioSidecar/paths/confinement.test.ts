/*
 * Tests the rules for paths that go to the audio host or come from it, on a real folder with real
 * links. Samples and rendered files are answered by their real paths, while a playback plan's path
 * is compared as it is written.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { describe, expect, it } from "vitest";
import { AssetPathError } from "../../localProject/assetFiles/assetPaths.ts";
import { temporaryDirectory } from "../../localProject/testing/openTestStore.ts";
import {
  allocateOfflineRenderOutputPath,
  assertOfflineOutputPathAllowed,
  OfflineOutputPathError,
  resolveOfflineOutputAllowedRoots,
} from "./offlineOutputPath.ts";
import { allocatePlaybackPlanInputPath, assertPlaybackPlanInputPathAllowed } from "./playbackPlanInputPath.ts";
import {
  resolveInstrumentSampleCacheFilePath,
  resolveSampleAssetAllowedPath,
  SampleAssetPathError,
} from "./sampleAssetPath.ts";

/** The studio's data, with a sound in a project; reached directly, and through a link. */
function makeUserData() {
  // The temporary folder may lie behind a link itself, and then the expected paths would differ
  // from the confined ones.
  const parent = realpathSync(temporaryDirectory());
  const data = join(parent, "data");
  const link = join(parent, "link");
  mkdirSync(join(data, "projects", "song"), { recursive: true });
  mkdirSync(join(data, "instruments-cache"));
  writeFileSync(join(data, "projects", "song", "take.wav"), "");
  symlinkSync(data, link);
  return { parent, data, link };
}

describe("a sample's path", () => {
  it("is the real one, also of a file that isn't there yet, and however the data is reached", () => {
    const { data, link } = makeUserData();
    const take = ["projects", "song", "take.wav"];
    const fresh = ["instruments-cache", "piano", "c4.wav"];
    // Where root and path are spelt alike, the path is rebased on the root's real folder. In the
    // last two rows they don't match by name, so the file's own real path decides.
    for (const [root, given] of [
      [data, data],
      [link, link],
      [link, data],
      [data, link],
    ]) {
      expect(resolveSampleAssetAllowedPath(root, join(given, ...take))).toBe(join(data, ...take));
    }
    // The folder "piano" is missing too. The nearest folder that exists is the cache, and
    // "piano/c4.wav" is joined to its real path.
    for (const root of [data, link]) {
      expect(resolveSampleAssetAllowedPath(root, join(root, ...fresh))).toBe(join(data, ...fresh));
    }
  });

  it("leads through no link within the data", () => {
    const { parent, data, link } = makeUserData();
    symlinkSync(parent, join(data, "instruments-cache", "out"));
    // This link stays within the projects folder and is refused all the same: what counts is that
    // a link stands on the way, not where it leads.
    symlinkSync(join(data, "projects", "song"), join(data, "projects", "same"));
    for (const [path, segment] of [
      [join("instruments-cache", "out", "new.wav"), "out"],
      [join("projects", "same", "take.wav"), "same"],
    ]) {
      for (const root of [data, link]) {
        // The message ends with the link, not with the file that was asked for.
        expect(() => resolveSampleAssetAllowedPath(root, join(root, path))).toThrow(
          new RegExp(`^Sample asset path contains a symlink under approved cache roots: .*${segment}$`),
        );
      }
    }
  });

  // The last row resolves to "/data/x.wav", which is in neither root, though its text begins with
  // one. The message repeats the path as it was given.
  it.each([
    ["projects/song/take.wav", "Sample asset path must be absolute"],
    ["/data/projects/a\0", "Sample asset path contains invalid characters"],
    ["/data/other/take.wav", "Sample asset path is outside approved cache roots: /data/other/take.wav"],
    ["/data/projects/../x.wav", "Sample asset path is outside approved cache roots: /data/projects/../x.wav"],
  ])("is refused for %j", (path, message) => {
    expect(() => resolveSampleAssetAllowedPath("/data", path)).toThrow(new SampleAssetPathError(message));
  });
});

it("places instrument samples by their relative paths", () => {
  // The backslash becomes a slash first, so that "piano/soft/../c4.wav" is normalized to
  // "piano/c4.wav".
  const path = resolveInstrumentSampleCacheFilePath("/data", "piano\\soft/../c4.wav");
  expect(path).toBe("/data/instruments-cache/piano/c4.wav");
  // One step down and two up would end beside the cache, not in it.
  expect(() => resolveInstrumentSampleCacheFilePath("/data", "a/../../c4.wav")).toThrow(AssetPathError);
});

it("names the files that go to the host and come from it", () => {
  const { data, link } = makeUserData();
  // The folder is given through the link, yet the name comes back under the real one.
  const output = allocateOfflineRenderOutputPath(link, { prefix: "listening", extension: "f32" });
  expect(output).toMatch(new RegExp(`^${data}/audio-offline-renders/listening-[0-9a-f-]{36}\\.f32$`));
  // What the host answers is checked again.
  expect(assertOfflineOutputPathAllowed(output, resolveOfflineOutputAllowedRoots(link))).toBe(output);
  expect(basename(allocateOfflineRenderOutputPath(data))).toMatch(/^render-.{36}\.wav$/);
  expect(() => assertOfflineOutputPathAllowed("/x", resolveOfflineOutputAllowedRoots(data))).toThrow(
    new OfflineOutputPathError("offline output path is outside approved cache roots: /x"),
  );

  // A plan's path isn't turned into a real one, so it would keep the link's name if it were
  // allocated through the link.
  const input = allocatePlaybackPlanInputPath(data);
  expect(input).toMatch(new RegExp(`^${data}/audio-playback-plan-input/plan-.{36}\\.json$`));
  expect(() => assertPlaybackPlanInputPathAllowed(input, ["/elsewhere"])).toThrow(
    `playback plan input path is outside approved cache roots: ${input}`,
  );
});
