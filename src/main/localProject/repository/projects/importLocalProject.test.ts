/*
 * Tests that a snapshot and its staged files become a project with ids of its own, and that a
 * failed import leaves no project, no folder and the staged file where it was. The files are real
 * ones in a temporary directory, with hashes and lengths that fit, so that a case can break one
 * thing at a time.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore, temporaryDirectory } from "../../testing/openTestStore.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { listProjectAssets } from "../assets/projectAssets.ts";
import { importLocalProject, type StagedProjectAsset } from "./importLocalProject.ts";
import { listCatalogProjects } from "./projectCatalog.ts";

function stage(directory: string, number: number): StagedProjectAsset {
  const text = `sound ${number}`;
  const stagedPath = join(directory, `${number}`);
  writeFileSync(stagedPath, text);
  const contentHash = createHash("sha256").update(text).digest("hex");
  // The text is ASCII, so its length is also the number of bytes in the file.
  return { assetId: testId(number), contentHash, byteLength: text.length, extension: "wav", stagedPath, channels: 2 };
}

const audioState = {
  version: 1,
  sourceStartSeconds: 0,
  sourceDurationSeconds: 2,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 0,
} as const;

/** Two clips that fade into each other, and a lane of every kind. */
function song({ assetId, contentHash, byteLength, channels }: StagedProjectAsset): EngineProjectSnapshot {
  // Put on the track and on the first clip, to check below that an import drops such fields from
  // both.
  const preview = { provisionalRavoscript: "@1:1 C4", provisionalPatchId: testId(90), provisionalBaseVersion: 1 };
  const crossfadeToNext = { nextClipId: testId(4), durationSeconds: 1 };
  return testSnapshot(
    {
      tracks: [testTrack(preview)],
      clips: [
        testClip({
          ...preview,
          asset: { assetId, contentHash, byteLength, channels },
          audioState: { ...audioState, crossfadeToNext },
        }),
        testClip({ id: testId(4), startBeat: 4, audioState }),
      ],
      automationLanes: [
        { id: testId(5), trackId: null, target: { kind: "master", param: "gain" }, points: [] },
        { id: testId(6), trackId: TRACK_ID, target: { kind: "track", trackId: TRACK_ID, param: "volume" }, points: [] },
      ],
    },
    { description: "Slow" },
  );
}

it("makes a project of its own of a snapshot and the files that it plays", async () => {
  const store = openTestStore();
  const directory = temporaryDirectory();
  // Only the first is referred to by the song. The second is handed over as well, to see that it
  // is left alone.
  const [played, unused] = [stage(directory, 20), stage(directory, 21)];
  const snapshot = song(played);
  const { catalog, state } = await importLocalProject(store, { snapshot, assets: [unused, played] });
  const { projectId } = catalog;
  expect(catalog).toMatchObject({ lifecycle: "local_only", name: "Song", description: "Slow", ownerUserId: null });
  expect(state).toMatchObject({ confirmedRevision: 0, workingGeneration: 1 });

  const { tracks, clips, automationLanes: lanes = [] } = state.workingSnapshot;
  const trackId = tracks[0]?.id;
  const [first, second] = clips;
  // References must follow the new ids: the crossfade to the second clip, and the track both in
  // the lane and in its target. The master lane has no track and keeps null.
  expect(first).toMatchObject({ trackId, audioState: { crossfadeToNext: { nextClipId: second?.id } } });
  expect(lanes).toMatchObject([{ trackId: null }, { trackId, target: { trackId } }]);
  const newIds = [projectId, ...[tracks, clips, lanes].flatMap((records) => records.map(({ id }) => id))];
  // One project, one track, two clips and two lanes make 6 new ids. Together with the 6 test ids
  // they come to 12 only if none is repeated or taken over.
  expect(new Set([...newIds, ...[1, 2, 3, 4, 5, 6].map(testId)]).size).toBe(12);
  // Searches the state as text, so an old id or a provisional field is found however deep it sits.
  expect(JSON.stringify(state)).not.toMatch(new RegExp(`provisional|${PROJECT_ID}|${TRACK_ID}`));

  const [asset, ...others] = listProjectAssets(store, projectId);
  expect(others).toEqual([]);
  expect(asset).toMatchObject({
    assetId: played.assetId,
    channels: 2,
    localState: "present",
    remoteState: "local_only",
  });
  const path = join(store.projectsBaseDir, projectId, asset?.localRelativePath ?? "");
  expect(readFileSync(path, "utf8")).toBe("sound 20");
  // The file that is used was moved, not copied, so only the unused one is still in the staging
  // directory.
  expect(readdirSync(directory)).toEqual(["21"]);
});

it("leaves nothing behind when it fails", async () => {
  const store = openTestStore();
  const played = stage(temporaryDirectory(), 20);
  const snapshot = song(played);
  const withClip = (fields: object) => ({ ...snapshot, clips: [testClip(fields)] });
  const crossfadeToNext = { nextClipId: testId(8), durationSeconds: 1 };
  // The first three fail before a folder is made for the project: two on references that lead
  // nowhere, one on a missing asset. The last two fail while a file is being moved, when there is
  // a folder to clear away.
  const failures: [snapshot: EngineProjectSnapshot, assets: StagedProjectAsset[], message: string][] = [
    [withClip({ trackId: testId(7) }), [], `Imported project references a missing entity "${testId(7)}"`],
    [
      withClip({ audioState: { ...audioState, crossfadeToNext } }),
      [],
      `Imported project references a missing entity "${testId(8)}"`,
    ],
    [snapshot, [], "Imported project is missing referenced assets"],
    [snapshot, [{ ...played, extension: "w/v" }], 'Unsafe file extension "w/v"'],
    [snapshot, [{ ...played, contentHash: "0".repeat(64) }], "Hash mismatch"],
  ];
  // The cases share one staged file, so none of them may use it up.
  for (const [given, assets, message] of failures) {
    await expect(importLocalProject(store, { snapshot: given, assets })).rejects.toThrow(message);
  }
  expect(listCatalogProjects(store)).toEqual([]);
  // The base folder may not exist at all, which is just as good as an empty one.
  expect(existsSync(store.projectsBaseDir) ? readdirSync(store.projectsBaseDir) : []).toEqual([]);
  expect(readFileSync(played.stagedPath, "utf8")).toBe("sound 20");
});
