/*
 * Tests the copying of a project against a test store with real files and database rows. Most
 * tests start from one song, which has one sound on disk and one that can't be had any more, and
 * then change its files, its rows or the answer of `fetchAsset`. They check the snapshot, asset
 * rows and files of the copy, the sounds reported as missing, and that the source and the projects
 * folder are as they should be after a success or a failure.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { confirmedRevision, type ProjectOperation } from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { PROJECT_ID, TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { importCollectedAsset } from "../assets/assetImport.ts";
import { claimAssetDownload } from "../assets/assetTransferClaims.ts";
import { listProjectAssets } from "../assets/projectAssets.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { seedProjectState } from "../projectSeed.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { applyRemoteCatchUp } from "../sync/remoteCatchUp.ts";
import { mergeCloudBackedDiscovery } from "./cloudDiscovery.ts";
import { duplicateLocalProject } from "./duplicateLocalProject.ts";
import { archiveLocalProject } from "./projectArchive.ts";
import { listCatalogProjects } from "./projectCatalog.ts";

/**
 * The content of a test sound follows from its id, so hash and length fit the file that addFile
 * writes, and a copied file can be checked knowing only its asset id. `length` counts characters,
 * which equals the bytes on disk as long as the text is ASCII.
 */
const content = (assetId: string) => `sound of ${assetId}`;
const asset = (number: number): ProjectAssetReference => ({
  ...testAsset(number),
  contentHash: createHash("sha256")
    .update(content(testId(number)))
    .digest("hex"),
  byteLength: content(testId(number)).length,
});
const played = asset(10);
const elsewhere = asset(11);

/** A cloud-backed song that plays two assets, of which one is on this device and the other is nowhere any more. */
function openSong() {
  // The catalog entry comes from the discovery and the state from the seed; a copy needs both. The
  // clip plays `played`, the sampler of the track plays `elsewhere`, and only the former gets a
  // file.
  const store = openTestStore();
  mergeCloudBackedDiscovery(store, { projectId: PROJECT_ID, name: "Song", description: "Slow", ownerUserId: "ann" });
  const sampler = testTrack({ instrumentSource: { samplerSample: sampleOf(elsewhere) } });
  seedProjectState(store, testSnapshot({ tracks: [sampler], clips: [testClip({ asset: played })] }));
  addFile(store, played);
  // "gone" is the answer that lets a copy go ahead without the sound, which is then listed in
  // `missingSounds`.
  store.fetchAsset = async () => "gone";
  return store;
}

/**
 * Although it is declared after openSong, it is set by the time that runs, since openSong is
 * called only from within the tests.
 */
const sampleOf = (sample: ProjectAssetReference) => ({ asset: sample, label: "Sample", rootMidiNote: 60 });

function addFile(
  { db, projectsBaseDir }: LocalProjectStore,
  { assetId, contentHash, byteLength }: ProjectAssetReference,
) {
  // The copy works out where a file lies from the asset id, the hash and the extension of the
  // stored path, so the file must be in exactly this layout to be found.
  const path = `assets/${assetId}/${contentHash}.wav`;
  mkdirSync(dirname(join(projectsBaseDir, PROJECT_ID, path)), { recursive: true });
  writeFileSync(join(projectsBaseDir, PROJECT_ID, path), content(assetId));
  // If the asset has a row already, only its local state and path change. A remote state that a
  // test has set before stays as it was.
  db.prepare(
    `INSERT INTO project_assets (
       project_id, asset_id, content_hash, byte_length, storage_mode, local_relative_path, local_state, remote_state,
       created_at, updated_at
     ) VALUES (?, ?, ?, ?, 'collected', ?, 'present', 'available', 1, 1)
     ON CONFLICT DO UPDATE SET local_state = 'present', local_relative_path = excluded.local_relative_path`,
  ).run(PROJECT_ID, assetId, contentHash, byteLength, path);
  return path;
}

it("copies the project as it stands, unsent work included, with the files that are here", async () => {
  const store = openSong();
  // Neither is played by the song. `unused` is copied nonetheless, while `attached` stays behind
  // because a chat attachment is all that holds it.
  const unused = asset(12);
  const attached = asset(13);
  for (const extra of [unused, attached]) addFile(store, extra);
  // Written straight into the tables. The provenance is one that this code may not know how to
  // read, and must reach the copy character for character.
  store.db.exec(`
    INSERT INTO chat_attachments VALUES ('${PROJECT_ID}', 'a', '${attached.assetId}', 'chat', 'audio', 'bound', NULL, 1, 1);
    UPDATE project_assets SET generated_provenance_json = '{"from":"another build"}' WHERE asset_id = '${played.assetId}';
  `);
  // This edit is only in the working snapshot of the source, not in its confirmed one. The copy
  // has to have it all the same.
  const ops: ProjectOperation[] = [{ type: "project.update", updates: { tempo: 90 } }];
  const { state: source } = applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "edit", ops });

  const { catalog, state, missingSounds } = await duplicateLocalProject(store, { sourceProjectId: PROJECT_ID });
  const { projectId } = catalog;
  // The missing sound is the sample of the track's sampler, and it goes by the name "Track".
  expect(missingSounds).toEqual(["Track"]);
  const expected = { lifecycle: "local_only", name: "Song Copy", description: "Slow", ownerUserId: "ann" };
  expect(catalog).toMatchObject({ ...expected, remoteRevision: null });
  expect(state).toMatchObject({ confirmedRevision: 0, workingGeneration: 1 });
  // What was the working snapshot of the source is the confirmed one of the copy, starting over at
  // revision 0. The new project id has to be in the snapshot itself, in its project and in each
  // track; the clips are taken over unchanged.
  expect(state.confirmedSnapshot).toEqual({
    ...source.workingSnapshot,
    projectId,
    revision: 0,
    project: { ...source.workingSnapshot.project, id: projectId, name: "Song Copy", revision: 0, tempo: 90 },
    tracks: source.workingSnapshot.tracks.map((track) => ({ ...track, projectId })),
  });
  expect(getProjectState(store, projectId)).toEqual(state);
  const rows = store.db.prepare("SELECT * FROM project_assets WHERE project_id = ? ORDER BY asset_id").all(projectId);
  const local = { local_state: "present", remote_state: "local_only", storage_mode: "collected" };
  // The match also checks the number of rows: one for `attached` or `elsewhere` would make it
  // fail. Both rows are "local_only" although those of the source say "available", as the service
  // knows nothing of the copy's files yet.
  expect(rows).toMatchObject([
    { ...local, asset_id: played.assetId, generated_provenance_json: '{"from":"another build"}' },
    { ...local, asset_id: unused.assetId },
  ]);
  // Reads each file through the path in its own row, which shows that rows and files of the copy
  // belong together.
  for (const row of rows as { asset_id: string; local_relative_path: string }[]) {
    const copy = readFileSync(join(store.projectsBaseDir, projectId, row.local_relative_path), "utf8");
    expect(copy).toBe(content(row.asset_id));
  }
  // Files pass through the temp folder on their way into the copy, and none may be left there.
  expect(readdirSync(join(store.projectsBaseDir, projectId, "temp"))).toEqual([]);

  // "Song Copy" is taken by the first copy, so this one becomes "Song Copy (2)". The owner that is
  // given wins over that of the source.
  const named = { sourceProjectId: PROJECT_ID, newProjectId: "mine", ownerUserId: "bob" };
  expect((await duplicateLocalProject(store, named)).catalog).toMatchObject({
    projectId: "mine",
    name: "Song Copy (2)",
    ownerUserId: "bob",
  });
});

it("has what was edited while its sounds were copied, unless it is to be as of now", async () => {
  const store = openSong();
  const { tempo } = getProjectState(store, PROJECT_ID)!.workingSnapshot.project;
  // Twenty more sounds keep the copying busy long enough for the edit below to fall into it.
  for (let number = 20; number < 40; number += 1) addFile(store, asset(number));
  // An async function runs at once up to its first await, so this call has read the state of the
  // source before the next line starts, and thus before the edit.
  const copyingAsOfNow = duplicateLocalProject(store, { sourceProjectId: PROJECT_ID, asOfNow: true });
  const copying = duplicateLocalProject(store, { sourceProjectId: PROJECT_ID, newProjectId: "mine" });
  const folder = join(store.projectsBaseDir, "mine", "assets");
  // Once a first sound has arrived, the copy has read its snapshot and its list of assets. Waiting
  // by `setImmediate` lets file operations go on between the checks, which a loop over resolved
  // promises would not.
  while (!existsSync(folder) || readdirSync(folder).length === 0) await setImmediate();
  // A sound and an edit arrive while the first pass is copying. The edit raises the working
  // generation, which makes the copy go round again, and the second pass picks up the new sound.
  addFile(store, asset(40));
  const ops: ProjectOperation[] = [{ type: "project.update", updates: { tempo: 90 } }];
  const { state: source } = applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "edit", ops });
  const { state, sourceGeneration } = await copying;
  // `sourceGeneration` tells which state was copied: here the one after the edit, not the one at
  // the time of the call.
  expect([state.workingSnapshot.project.tempo, sourceGeneration]).toEqual([90, source.workingGeneration]);
  expect((await copyingAsOfNow).state.workingSnapshot.project.tempo).toBe(tempo);
  expect(listProjectAssets(store, "mine").map(({ assetId }) => assetId)).toContain(asset(40).assetId);
});

it("gives two copies made at the same time different names", async () => {
  const store = openSong();
  // Both are under way before either is stored, so a name settled at the start would be "Take" for
  // both. It is settled on storing, when the second finds the first.
  const copies = [1, 2].map(() => duplicateLocalProject(store, { sourceProjectId: PROJECT_ID, name: "Take" }));
  const names = (await Promise.all(copies)).map(({ catalog }) => catalog.name);
  // Either copy may be stored first, so the names are sorted before they are compared.
  expect(names.sort()).toEqual(["Take", "Take (2)"]);
});

it("makes a track that can be edited of one whose sample isn't on this device", async () => {
  const store = openSong();
  const { catalog } = await duplicateLocalProject(store, { sourceProjectId: PROJECT_ID });
  // A function, since the list is read once before the edit and once after it.
  const assetIds = () => listProjectAssets(store, catalog.projectId).map(({ assetId }) => assetId);
  // The copy still refers to `elsewhere` in its snapshot but has no asset row for it.
  expect(assetIds()).toEqual([played.assetId]);
  // Changes the root note from 60 to 48 and keeps the sample, so the edit names an asset that the
  // copy has no row for. It must go through and add that row.
  const instrumentSource = { samplerSample: { ...sampleOf(elsewhere), rootMidiNote: 48 } };
  const ops: ProjectOperation[] = [{ type: "track.update", trackId: TRACK_ID, updates: { instrumentSource } }];
  const { state } = applyLocalMutation(store, { projectId: catalog.projectId, clientOpId: "edit", ops });
  expect(state.workingSnapshot.tracks[0]?.instrumentSource?.samplerSample?.rootMidiNote).toBe(48);
  expect(assetIds()).toContain(elsewhere.assetId);
});

it("copies a project also when the file of a sound was deleted, and names that sound", async () => {
  const store = openSong();
  addFile(store, asset(12));
  // The files vanish while their rows still say "present", so the copy can't rely on the rows
  // alone. With "local_only" there is no remote version to fetch either.
  rmSync(join(store.projectsBaseDir, PROJECT_ID, "assets"), { recursive: true });
  store.db.exec("UPDATE project_assets SET remote_state = 'local_only'");
  const { state, missingSounds } = await duplicateLocalProject(store, { sourceProjectId: PROJECT_ID });
  expect(state.workingSnapshot.clips).toHaveLength(1);
  // The file of asset 12 is gone as well but isn't named, because nothing in the song plays it.
  expect(missingSounds).toEqual([expect.any(String), "Track"]);
  // Imported again, it is back in the copy, too.
  const sourcePath = join(store.projectsBaseDir, "again.wav");
  writeFileSync(sourcePath, content(played.assetId));
  const { projectId } = state;
  // The file is given the id "again" but has the content of `played`. It is the row of `played`
  // that becomes present, so the clip, which refers to that id, has its sound back.
  await importCollectedAsset(store, { projectId, assetId: "again", sourcePath });
  const restored = listProjectAssets(store, projectId).find(({ assetId }) => assetId === played.assetId);
  expect(restored).toMatchObject({ localState: "present" });
  expect(existsSync(join(store.projectsBaseDir, projectId, restored!.localRelativePath!))).toBe(true);

  // What the service has is fetched again.
  store.db.exec("UPDATE project_assets SET remote_state = 'available'");
  // Stands in for a download: it claims the asset first, as only one download may have it, and
  // then puts the file and the row in place.
  store.fetchAsset = async (projectId, assetId) => {
    if (!claimAssetDownload(store, projectId, assetId, Date.now())) return "unreachable";
    // The song refers to just two assets, so whatever isn't `played` is `elsewhere`.
    addFile(store, assetId === played.assetId ? played : elsewhere);
    return "present";
  };
  // With nothing missing, the key is left out rather than set to an empty list.
  expect(await duplicateLocalProject(store, { sourceProjectId: PROJECT_ID })).not.toHaveProperty("missingSounds");
});

it("fetches what isn't on this device first, and makes no copy without it", async () => {
  const store = openSong();
  store.fetchAsset = null;
  // Both attempts ask for the id "copy", so the second can succeed only if the first has left
  // nothing under it.
  const duplicate = () => duplicateLocalProject(store, { sourceProjectId: PROJECT_ID, newProjectId: "copy" });
  // Unlike "gone", having no way to fetch may be temporary. The copy is therefore refused rather
  // than made with a sound missing.
  await expect(duplicate()).rejects.toThrow("1 sound isn't on this device yet and can't be downloaded now");
  expect(listCatalogProjects(store)).toHaveLength(1);
  store.fetchAsset = async () => {
    addFile(store, elsewhere);
    return "present";
  };
  expect(await duplicate()).not.toHaveProperty("missingSounds");
  expect(listProjectAssets(store, "copy").map(({ assetId }) => assetId)).toEqual([played.assetId, elsewhere.assetId]);
});

it("copies a project in conflict as its user sees it, whatever others have made of it since", async () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  const edit = (clientOpId: string, op: ProjectOperation) =>
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [op], guardPolicy: "latest" });
  const clipId = testClip().id;
  // The local user stretches the clip to 8 beats, and below others put a clip at beat 6 of the
  // same track.
  edit("lengthen", { type: "clip.resize", clipId, lengthBeats: 8 });
  const remote = (revision: number, op: ProjectOperation) => {
    const operations = [{ revision: confirmedRevision(revision), ops: [op], source: "http" as const }];
    applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });
  };
  remote(6, { type: "clip.create", clip: { id: testId(61), trackId: TRACK_ID, startBeat: 6 } });
  remote(7, { type: "project.update", updates: { key: "D" } });
  edit("name", { type: "clip.update", clipId, patch: { name: "Long" } });
  // Taken before the copy is made, to show at the end that copying changed nothing of the source.
  const before = storedRows(store);
  const { state, catalog } = await duplicateLocalProject(store, { sourceProjectId: PROJECT_ID });
  // A single clip, with both local edits: the one that others created isn't in what the user sees,
  // so it isn't in the copy.
  expect(state.workingSnapshot.clips).toMatchObject([{ lengthBeats: 8, name: "Long" }]);
  expect(state.workingSnapshot.clips).toEqual(getProjectState(store, PROJECT_ID)?.workingSnapshot.clips);
  // Takes out the state and asset rows that the copy added, so that the remaining rows can be
  // compared with those from before.
  store.db.prepare("DELETE FROM project_state WHERE project_id = ?").run(catalog.projectId);
  store.db.prepare("DELETE FROM project_assets WHERE project_id = ?").run(catalog.projectId);
  expect(storedRows(store)).toEqual(before);
});

it("leaves nothing of a copy that it couldn't finish", async () => {
  const store = openSong();
  const folders = () => readdirSync(store.projectsBaseDir);
  // The id asked for is that of the source itself, so storing fails on the duplicate. Clearing up
  // must not take the folder of the source along.
  const taken = duplicateLocalProject(store, { sourceProjectId: PROJECT_ID, newProjectId: PROJECT_ID });
  await expect(taken).rejects.toThrow("UNIQUE constraint failed");
  expect(folders()).toEqual([PROJECT_ID]);
  const sound = join(store.projectsBaseDir, PROJECT_ID, `assets/${played.assetId}/${played.contentHash}.wav`);
  // Throws if the file isn't there, so this also shows that the source kept its sound. A folder in
  // its place passes the check for existence but can't be copied as a file, which makes the
  // copying itself fail.
  rmSync(sound);
  mkdirSync(sound);
  await expect(duplicateLocalProject(store, { sourceProjectId: PROJECT_ID })).rejects.toThrow("not a regular file");
  expect(folders()).toEqual([PROJECT_ID]);
  // In the catalog but without a state, so it is refused before a folder is made.
  mergeCloudBackedDiscovery(store, { projectId: "stateless", name: "Cloud" });
  const stateless = duplicateLocalProject(store, { sourceProjectId: "stateless" });
  await expect(stateless).rejects.toThrow('Project state not found for "stateless"');
  archiveLocalProject(store, PROJECT_ID);
  const archived = duplicateLocalProject(store, { sourceProjectId: PROJECT_ID });
  await expect(archived).rejects.toThrow(`Cannot duplicate archived project "${PROJECT_ID}"`);
  // No copy got into the catalog, and the archived source is no longer listed.
  expect(listCatalogProjects(store).map(({ projectId }) => projectId)).toEqual(["stateless"]);
});
