/*
 * Checks export and import against each other: buildProjectBundleBytes makes a bundle in memory,
 * and the device from openDevice imports it into a real repository. The first test does so with
 * generated projects, the others with fixed ones for repeated imports and for old values. Because
 * an import gives out new ids, projects are compared through contentOf, not directly.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { EngineProjectSnapshot, entityVersion } from "@corvane/project-ops";
import { projects } from "@corvane/project-ops/testing/generatedProjects.ts";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { testSnapshot, testTrack } from "../localProject/testing/projects.ts";
import { buildProjectBundleBytes } from "./index.ts";
import { songOf, writeSounds } from "./testing/bundles.ts";
import { openDevice } from "./testing/openDevice.ts";

/** What makes the project, with each id replaced by the place of its record. */
function contentOf({ project, tracks, clips, automationLanes = [] }: EngineProjectSnapshot): unknown {
  // Places run on through the three lists: with 2 tracks and 3 clips, the first clip has place 2
  // and the first lane place 5. No two records share a place, so a reference that lands on the
  // wrong record shows up.
  const places = new Map([tracks, clips, automationLanes].flat().map(({ id }, place) => [id, place]));
  const { tempo, timeSignature } = project;
  const text = JSON.stringify({ tempo, timeSignature, tracks, clips, automationLanes }, (name, value) => {
    // Undefined makes JSON.stringify drop the field, which keeps it out of the comparison.
    if (name.startsWith("provisional") || name === "projectId") return undefined;
    // A reference that is null or names none of these records has no place, and its field drops
    // out as well.
    return ["id", "trackId", "nextClipId"].includes(name) ? places.get(value) : value;
  });
  return JSON.parse(text);
}

it("gives the same project and the same sounds on another device", async () => {
  const { userDataPath, repo, importBytes } = openDevice();
  const sound = Buffer.from("sound");
  await fc.assert(
    fc.asyncProperty(projects(), async (project) => {
      const text = JSON.stringify(project);
      // Searches the text for the first asset whose fields stand directly one after the other in
      // this order. A project without a match is bundled with no sounds.
      const used = /"assetId":"([^"]+)",("contentHash":"0+","byteLength":\d+)/.exec(text);
      const assets = used ? writeSounds(userDataPath, { [used[1]]: sound }) : [];
      const real = assets.map(({ contentHash }) => `"contentHash":"${contentHash}","byteLength":${sound.length}`);
      // Puts the hash and length of the real file, here 5 bytes, wherever the generated pair
      // stands. The import compares both with the content and would refuse the generated ones.
      const snapshot = JSON.parse(used ? text.replaceAll(used[2], real[0]) : text);
      const imported = await importBytes(await buildProjectBundleBytes(snapshot, assets));
      expect(contentOf(imported.snapshot)).toEqual(contentOf(snapshot));
      for (const asset of await repo.listProjectAssets(imported.catalog.projectId)) {
        const root = join(repo.getProjectsBaseDir(), imported.catalog.projectId);
        expect(readFileSync(join(root, asset.localRelativePath!)).equals(sound)).toBe(true);
      }
    }),
    { numRuns: 60 },
  );
});

it("makes a project of its own of each import", async () => {
  const { userDataPath, importBytes } = openDevice();
  const sounds = writeSounds(userDataPath, { "00000000-0000-4000-8000-00000000000a": Buffer.from("kick") });
  const bytes = await buildProjectBundleBytes(songOf(sounds), sounds, "x".repeat(513));
  // The awaits run one after the other, which they must: both imports go through the same file on
  // the device.
  const [first, second] = [await importBytes(bytes), await importBytes(bytes)];
  expect(first.catalog).toMatchObject({ name: "Song", lifecycle: "local_only", ownerUserId: "me" });
  expect(second.catalog.name).not.toBe("Song");
  expect(second.catalog.projectId).not.toBe(first.catalog.projectId);
  expect(second.snapshot.clips[0].id).not.toBe(first.snapshot.clips[0].id);
  // Project and clip get new ids with each import, while the reference to the sound stays the
  // same.
  expect(second.snapshot.clips[0].asset).toEqual(first.snapshot.clips[0].asset);
});

it("takes projects in which older versions left values out of range, and versions as texts", async () => {
  const { importBytes } = openDevice();
  const instrumentSource = { tone: 7, synthPatch: { filter: { cutoffHz: 5 }, masterLevel: 2 } };
  // The cast gets a text past the type, as stored data could hold it; the import has to turn it
  // into the number 12.
  const version = "12" as unknown as ReturnType<typeof entityVersion>;
  const song = testSnapshot({ tracks: [testTrack({ deviceKind: "synth", instrumentSource, version })] });
  const { snapshot } = await importBytes(await buildProjectBundleBytes(song, []));
  // Values outside their range come back at its nearest end: tone 7 as 1, cutoff 5 as 20, level 2
  // as 1.
  expect(snapshot.tracks[0]).toMatchObject({
    version: 12,
    instrumentSource: { tone: 1, synthPatch: { filter: { cutoffHz: 20 }, masterLevel: 1 } },
  });
});
