/*
 * Exercises the local cutover of a publication against a test store. Each test starts from
 * openPublishing, which edits a project, captures the fence, edits once more and returns a
 * finalize function with the input of an ordinary success. The tests override single fields of
 * that input or change rows beforehand, then compare the returned result with what
 * getProjectState, logOf or plain SQL find in the store.
 */
import { confirmedRevision, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { collectReferencedAssetIds } from "../assets/assetReferences.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { buildSeedProjectStateRecord } from "../projectSeed.ts";
import { getProjectState } from "../projectState.ts";
import { insertProjectState } from "../projectStateRows.ts";
import { createLocalProject } from "../projects/createLocalProject.ts";
import {
  archiveLocalProject,
  markArchivedCloudDeleteCompleted,
  reopenLocalProject,
} from "../projects/projectArchive.ts";
import type { LocalProjectStore } from "../store.ts";
import { getPublicationAttempt } from "./publicationAttempts.ts";
import { finalizePublicationLocally } from "./publicationCutover.ts";
import { capturePublicationFence } from "./publicationFence.ts";
import { cancelPublicationAttempt, markPublicationAttemptBlocked } from "./publicationSteps.ts";

const projectId = "song";
const key = { projectId, attemptId: "first" };
const remoteRevision = confirmedRevision(1);
/**
 * The three differ in what refers to them: the clip of the seeded snapshot, the clip created after
 * the fence, and a chat attachment that only the first test inserts.
 */
const [published, later, attached] = [testAsset(21), testAsset(22), testAsset(23)];

/**
 * One operation for each mutation, so every call is one log entry that logOf shows under its
 * clientOpId.
 */
const edit = (store: LocalProjectStore, clientOpId: string, op: ProjectOperation) =>
  applyLocalMutation(store, { projectId, clientOpId, ops: [op] });
const setTempo = (tempo: number): ProjectOperation => ({ type: "project.update", updates: { tempo } });

const audioState = {
  version: 1,
  sourceStartSeconds: 0,
  sourceDurationSeconds: 2,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 0,
} as const;

/** With two edits before the fence, of which the older is folded, and an audio clip after it. */
function openPublishing() {
  const store = openTestStore();
  createLocalProject(store, { projectId, name: "Song", ownerUserId: "ann" });
  // Cleared so that the insert below can put in a state whose snapshot already has a track and a
  // clip, at confirmed revision 0 and working generation 1.
  store.db.exec("DELETE FROM project_state");
  const snapshot = testSnapshot({
    projectId,
    tracks: [testTrack({ trackKind: "audio" })],
    clips: [testClip({ asset: published, audioState })],
  });
  insertProjectState(store, buildSeedProjectStateRecord(snapshot, confirmedRevision(0), 1));
  // All three begin as local_only, so any other remote_state seen later was set by the cutover or
  // by the test itself.
  for (const { assetId, contentHash, byteLength } of [published, later, attached]) {
    store.db
      .prepare(
        `INSERT INTO project_assets (
           project_id, asset_id, content_hash, byte_length, storage_mode, local_state, local_relative_path, remote_state,
           created_at, updated_at
         ) VALUES (?, ?, ?, ?, 'collected', 'present', 'assets/file', 'local_only', 1, 1)`,
      )
      .run(projectId, assetId, contentHash, byteLength);
  }
  edit(store, "folded", setTempo(90));
  edit(store, "fenced", setTempo(91));
  // The fence falls here: the fenced snapshot has tempo 91, and the clip created below gets a
  // higher local sequence and stays out of it.
  const { attempt } = capturePublicationFence(store, key);
  const clip = {
    id: testId(30),
    trackId: TRACK_ID,
    name: "Take",
    startBeat: 8,
    lengthBeats: 4,
    asset: later,
    audioState,
  };
  edit(store, "later", { type: "clip.create", clip });
  // The overrides are spread last and typed loosely, so a test can replace any field, also with a
  // value that the real input type would refuse.
  const finalize = (input: object = {}) =>
    finalizePublicationLocally(store, { ...key, remoteRevision, confirmedSnapshot: attempt.fencedSnapshot, ...input });
  return { store, attempt, finalize };
}

/**
 * The left join keeps entries without an outbox row; their last column is null.
 */
const logOf = ({ db }: LocalProjectStore) =>
  db
    .prepare(
      `SELECT client_op_id, status, source, remote_revision, state AS outbox FROM project_operation_log AS log
       LEFT JOIN sync_outbox ON operation_id = log.id ORDER BY local_sequence`,
    )
    .raw()
    .all();

it("takes the published project over and keeps what was edited since on top", () => {
  const { store, attempt, finalize } = openPublishing();
  // The attached asset is known only through a chat message. The later one looks as if its upload
  // were under way, but its only transfer was cancelled, so the cutover has to set one going
  // again.
  store.db.exec(`
    INSERT INTO chat_attachments VALUES ('${projectId}', 'a', '${attached.assetId}', 'chat', 'audio', 'bound', NULL, 1, 1);
    INSERT INTO asset_transfers (id, project_id, asset_id, direction, state, created_at, updated_at)
      VALUES ('given up', '${projectId}', '${later.assetId}', 'upload', 'cancelled', 1, 1);
    UPDATE project_assets SET remote_state = 'upload_pending' WHERE asset_id = '${later.assetId}';
  `);
  const before = getProjectState(store, projectId);
  const { fencedSnapshot } = attempt;
  // The service may answer with another name. The spaces around it must not reach the catalog.
  const renamed = { ...fencedSnapshot, project: { ...fencedSnapshot.project, name: " Song (2) " } };
  const cutover = finalize({ confirmedSnapshot: renamed });
  expect(cutover).toMatchObject({ idempotent: false, absorbedOperationCount: 2, pendingPostFenceCount: 1 });
  expect(cutover.attempt).toMatchObject({ state: "finalized", remoteRevision: 1 });
  // No owner is passed to finalize, so the one from the creation of the project has to survive.
  const expected = { lifecycle: "cloud_backed", name: "Song (2)", remoteRevision: 1, ownerUserId: "ann" };
  expect(cutover.catalog).toMatchObject(expected);

  const { state } = cutover;
  expect(getProjectState(store, projectId)).toEqual(state);
  // Tempo 91 comes from the fenced snapshot, and revision 1 is pinned on the snapshot and on its
  // project alike. The working snapshot is the confirmed one with the later clip replayed on it.
  expect(state).toMatchObject({
    confirmedRevision: 1,
    workingGeneration: (before?.workingGeneration ?? 0) + 1,
    confirmedSnapshot: { revision: 1, project: { tempo: 91, revision: 1 }, clips: [{ asset: published }] },
    workingSnapshot: { revision: 1, clips: [{ asset: published }, { asset: later }] },
  });
  // Both entries up to the fence count as confirmed by the service, but have no revision of their
  // own and nothing left in the outbox. The third is untouched.
  expect(logOf(store)).toEqual([
    ["folded", "confirmed", "http", null, null],
    ["fenced", "confirmed", "http", null, null],
    ["later", "pending", "local", null, "pending"],
  ]);
  const assets = store.db
    .prepare(
      `SELECT asset_id, remote_state, state FROM project_assets LEFT JOIN asset_transfers USING (asset_id)
       ORDER BY asset_id`,
    )
    .raw()
    .all();
  // The join gives a row for each transfer, so this also shows that no second transfer stands
  // beside the cancelled one of the later asset.
  expect(assets).toEqual([
    [published.assetId, "available", null],
    [later.assetId, "upload_pending", "pending"],
    [attached.assetId, "upload_pending", "pending"],
  ]);
});

it("keeps the file of a clip that was deleted just before, which undo can bring back", () => {
  const { store } = openPublishing();
  // A project has one active attempt at a time, so the first must end before the second fence can
  // be captured.
  cancelPublicationAttempt(store, key);
  edit(store, "delete", { type: "clip.delete", clipId: testClip().id });
  const second = { projectId, attemptId: "second" };
  // This fence lies after the deletion. Neither the confirmed nor the working snapshot has the
  // clip after the cutover, so only the pinned history can still name its file.
  const { attempt } = capturePublicationFence(store, second);
  finalizePublicationLocally(store, { ...second, remoteRevision, confirmedSnapshot: attempt.fencedSnapshot });
  expect(collectReferencedAssetIds(store, projectId)).toContain(published.assetId);
});

it("answers a repeated success as one, also when the project has moved on", () => {
  const { store, finalize } = openPublishing();
  const { attempt } = finalize();
  // Stands for a sync that came after the cutover. The repeat below must give back 2 and 50
  // instead of writing revision 1 again.
  store.db.exec("UPDATE project_state SET confirmed_revision = 2, working_generation = 50");
  const again = finalize();
  // Nothing is absorbed a second time, while the edit made after the fence is still pending and is
  // counted.
  expect(again).toMatchObject({ attempt, idempotent: true, absorbedOperationCount: 0, pendingPostFenceCount: 1 });
  expect(again.state).toMatchObject({ confirmedRevision: 2, workingGeneration: 50 });
  expect(() => finalize({ remoteRevision: confirmedRevision(2) })).toThrow(
    'Publication attempt "first" is finalized with revision 1, expected 2',
  );
  // A repeat doesn't write the catalog either, so the archived entry comes back as it is.
  const archived = archiveLocalProject(store, projectId);
  expect(finalize()).toMatchObject({ idempotent: true, catalog: archived });
});

it("leaves a project archived that was published late, and has its cloud copy deleted", () => {
  const { store, finalize } = openPublishing();
  archiveLocalProject(store, projectId);
  // A deletion that was completed before the late success says nothing about the copy that exists
  // now, so the cutover has to ask for it again.
  markArchivedCloudDeleteCompleted(store, projectId);
  const expected = { lifecycle: "archived", pendingRemoteDelete: true, remoteDeleteCompletedAt: null };
  expect(finalize().catalog).toMatchObject({ ...expected, remoteRevision: 1 });
  // The publication is recorded beneath the archived state and comes to light when the project is
  // reopened.
  expect(reopenLocalProject(store, projectId).lifecycle).toBe("cloud_backed");
});

it("changes nothing when it can't be done", () => {
  const { store, attempt, finalize } = openPublishing();
  const everything = () => [
    getProjectState(store, projectId),
    getPublicationAttempt(store, projectId, "first"),
    logOf(store),
  ];
  const before = everything();
  const { fencedSnapshot } = attempt;
  const otherFile = { ...published, byteLength: 3 };
  // The cases fail at different depths: -1 before the transaction begins, 0 and the wrong ids
  // before the first write, the missing track while the later clip is replayed, and the other byte
  // length when the snapshot's assets are compared with the stored ones.
  const failures: [input: object, message: string][] = [
    [{ remoteRevision: -1 }, "ConfirmedRevision must be a non-negative safe integer, got -1"],
    [{ remoteRevision: 0 }, "Remote revision must be a positive integer, got 0"],
    [{ attemptId: "none" }, 'Publication attempt "none" not found for project "song"'],
    [{ confirmedSnapshot: testSnapshot() }, "Confirmed snapshot projectId does not match publication project"],
    [{ confirmedSnapshot: { ...fencedSnapshot, tracks: [], clips: [] } }, "Track not found for clip.create"],
    [
      { confirmedSnapshot: { ...fencedSnapshot, clips: [testClip({ asset: otherFile })] } },
      `Remote asset metadata mismatch for "${published.assetId}"`,
    ],
  ];
  // All cases run on one store, so a trace left by any of them would show in the comparison below.
  for (const [input, message] of failures) expect(() => finalize(input)).toThrow(message);
  expect(everything()).toEqual(before);
  // A blocked attempt can still be resumed and a cancelled one can't, hence the two messages.
  markPublicationAttemptBlocked(store, { ...key, error: "full" });
  expect(() => finalize()).toThrow('Publication attempt "first" is blocked; resume before cutover');
  cancelPublicationAttempt(store, key);
  expect(() => finalize()).toThrow('Publication attempt "first" was cancelled');
});
