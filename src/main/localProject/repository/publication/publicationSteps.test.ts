/*
 * Takes publication attempts through capture, progress, block, resume and cancellation, and checks
 * that the attempt row and the catalog lifecycle move together. Each test starts from openSong, a
 * fresh store with one project and no attempt. Log entries, snapshots and a damaged row are put in
 * directly where a test depends on them. The later tests cover archived projects and rows that
 * can't be read.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { insertLogEntry, testAsset, testClip, testSnapshot } from "../../testing/projects.ts";
import { seedProjectState } from "../projectSeed.ts";
import { mergeCloudBackedDiscovery } from "../projects/cloudDiscovery.ts";
import { createLocalProject } from "../projects/createLocalProject.ts";
import { archiveLocalProject, reopenLocalProject } from "../projects/projectArchive.ts";
import { recordProjectOpened } from "../projects/projectCatalog.ts";
import { projectLifecycleTx } from "../projects/projectLifecycle.ts";
import {
  getCurrentPublicationAttempt,
  getPublicationAttempt,
  listPendingPublicationAttempts,
} from "./publicationAttempts.ts";
import { capturePublicationFence } from "./publicationFence.ts";
import {
  cancelPublicationAttempt,
  markPublicationAttemptBlocked,
  updatePublicationAttemptState,
} from "./publicationSteps.ts";

const first = { projectId: "song", attemptId: "first" };

/**
 * The lifecycle is a function, so every call reads what the catalog says at that moment.
 */
function openSong() {
  const store = openTestStore();
  createLocalProject(store, { projectId: "song", name: "Song" });
  return { store, lifecycle: () => projectLifecycleTx(store, "song") };
}

it("freezes the project as it is when the attempt begins, and only then", () => {
  const { store, lifecycle } = openSong();
  const asset = testAsset(9);
  // The clip gives the snapshot an asset, without which requiredAssetIds would have nothing to
  // show.
  seedProjectState(store, testSnapshot({ projectId: "song", clips: [testClip({ asset })] }));
  // One settled entry and one pending: the fence is expected at 2, so it counts by sequence and
  // not by what is still pending.
  for (const status of ["confirmed", "pending"] as const) insertLogEntry(store, { projectId: "song", status });
  const { attempt, ...capture } = capturePublicationFence(store, { projectId: "song", attemptId: " first " });
  expect(capture).toEqual({ catalogLifecycle: "publishing", idempotent: false });
  expect(attempt).toMatchObject({
    ...first,
    state: "preparing",
    fencedLocalSequence: 2,
    fencedWorkingGeneration: 1,
    fencedSnapshot: { projectId: "song", clips: [{ asset }] },
    requiredAssetIds: [asset.assetId],
    remoteRevision: null,
    retryCount: 0,
  });
  expect(lifecycle()).toBe("publishing");
  // A third entry after the fence. Were the fence taken again by the next call, it would stand at
  // 3 and the comparison with the first attempt would fail.
  insertLogEntry(store, { projectId: "song" });
  expect(capturePublicationFence(store, first)).toEqual({ ...capture, attempt, idempotent: true });
  expect(getCurrentPublicationAttempt(store, "song")).toEqual(attempt);
  // Another id doesn't replace the active attempt; it is refused until that one has ended.
  const second = () => capturePublicationFence(store, { ...first, attemptId: "second" });
  expect(second).toThrow('Project "song" already has active publication attempt "first"');
});

it("goes on with a blocked attempt only when its fence is captured again", () => {
  const { store, lifecycle } = openSong();
  const { attempt } = capturePublicationFence(store, first);
  // Used before and after the block, to show that the same call is refused later because of the
  // state alone.
  const advance = () => updatePublicationAttemptState(store, { ...first, state: "uploading" });
  expect(advance().state).toBe("uploading");
  // Refused before anything is written, which is why retryCount is 1 and not 2 after the real
  // block below.
  expect(() => markPublicationAttemptBlocked(store, { ...first, error: " " })).toThrow(
    "Publication block error cannot be empty",
  );
  const blocked = markPublicationAttemptBlocked(store, { ...first, error: " full ", nextRetryAt: 9 });
  expect(blocked).toMatchObject({ state: "blocked", retryCount: 1, lastError: "full", nextRetryAt: 9 });
  expect(lifecycle()).toBe("publish_blocked");
  // The catalog is looked at before the attempt, so the message speaks of the lifecycle and not of
  // the blocked attempt.
  expect(advance).toThrow('Cannot update publication attempt while catalog lifecycle is "publish_blocked"');
  const resumed = capturePublicationFence(store, first);
  expect(resumed).toMatchObject({ idempotent: true, catalogLifecycle: "publishing" });
  // Apart from the count and the time, the attempt is what it was at first: preparing instead of
  // uploading, with the same fence and without error or retry time.
  expect(resumed.attempt).toEqual({ ...attempt, retryCount: 1, updatedAt: resumed.attempt.updatedAt });
  expect(lifecycle()).toBe("publishing");
});

it("ends an attempt for good when it is cancelled", () => {
  const { store, lifecycle } = openSong();
  capturePublicationFence(store, first);
  const cancelled = cancelPublicationAttempt(store, first);
  // Both times come from one reading of the clock.
  expect(cancelled).toMatchObject({ state: "cancelled", cancelledAt: cancelled.updatedAt });
  expect(lifecycle()).toBe("local_only");
  // A second cancellation answers with the stored row and gives it no new times.
  expect(cancelPublicationAttempt(store, first)).toEqual(cancelled);
  expect(getCurrentPublicationAttempt(store, "song")).toBeNull();
  const message = 'Publication attempt "first" was cancelled';
  expect(() => capturePublicationFence(store, first)).toThrow(message);
  expect(() => markPublicationAttemptBlocked(store, { ...first, error: "full" })).toThrow(message);
  // The lifecycle is local_only again, so a new id can begin where the old one can't go on.
  expect(capturePublicationFence(store, { ...first, attemptId: "second" }).idempotent).toBe(false);
  // The second attempt has the project publishing, so the check of the lifecycle passes and it is
  // the first attempt's own state that refuses.
  expect(() => updatePublicationAttemptState(store, { ...first, state: "uploading" })).toThrow("is no longer active");
});

it("isn't cancelled without the service's word once that may have published the project", () => {
  const { store, lifecycle } = openSong();
  capturePublicationFence(store, first);
  // From this step on the service may have created the project, whatever this device has heard of
  // it.
  updatePublicationAttemptState(store, { ...first, state: "finalizing" });
  expect(() => cancelPublicationAttempt(store, first)).toThrow("The project may be published already");
  // The refusal left the catalog as it was.
  expect(lifecycle()).toBe("publishing");
  expect(cancelPublicationAttempt(store, { ...first, serviceCancelled: true }).state).toBe("cancelled");
});

it("publishes only what this device holds all there is of", () => {
  const { store } = openSong();
  // Puts in a project that is known from the cloud, with a catalog entry that is already cloud
  // backed.
  mergeCloudBackedDiscovery(store, { projectId: "cloud", name: "Cloud" });
  const capture = (projectId: string, attemptId = "first") => capturePublicationFence(store, { projectId, attemptId });
  expect(() => capture("none")).toThrow('Catalog project not found for "none"');
  expect(() => capture("cloud")).toThrow('Cannot publish cloud-backed project "cloud"');
  expect(() => capture("song", " ")).toThrow("Publication attempt ID cannot be empty");
  // The refused captures left no attempt behind that could be cancelled.
  expect(() => cancelPublicationAttempt(store, first)).toThrow(
    'Publication attempt "first" not found for project "song"',
  );
  archiveLocalProject(store, "song");
  expect(() => capture("song")).toThrow('Cannot publish archived project "song"');
});

// The second column is the lifecycle that comes to light once the project is reopened.
it.each([
  ["blocks", "publish_blocked"],
  ["cancels", "local_only"],
])("leaves a project archived whose publication a late answer %s", (step, lifecycle) => {
  const { store } = openSong();
  capturePublicationFence(store, first);
  // Archived while the attempt still runs. The answer that comes afterwards is recorded, but
  // mustn't bring the project back.
  archiveLocalProject(store, "song");
  if (step === "blocks") markPublicationAttemptBlocked(store, { ...first, error: "full" });
  else cancelPublicationAttempt(store, first);
  // Opening is refused, which shows that the project is still archived after the late answer.
  expect(() => recordProjectOpened(store, "song")).toThrow('Cannot open archived project "song"');
  // Nothing was published, so in contrast to a late cutover there is no cloud copy to delete.
  expect(reopenLocalProject(store, "song")).toMatchObject({ lifecycle, pendingRemoteDelete: false });
});

it("lists the active attempts beside one that can't be read", () => {
  const { store } = openSong();
  // A second project is needed, since one can't have two active attempts.
  createLocalProject(store, { projectId: "other" });
  capturePublicationFence(store, first);
  const { attempt } = capturePublicationFence(store, { projectId: "other", attemptId: "second" });
  // A generation can't be negative, so this row fails when it is read.
  store.db.exec("UPDATE publication_attempts SET fenced_working_generation = -1 WHERE project_id = 'song'");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Restored when the test ends, also when an expectation fails before that.
  onTestFinished(() => warn.mockRestore());
  expect(listPendingPublicationAttempts(store)).toEqual([attempt]);
  // One warning names the skipped attempt by project and id, so the damage doesn't go unnoticed in
  // the shorter list.
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/^\[local-project\] skipped 1 unreadable publication attempt\(s\): song\/first: Working/)],
  ]);
  expect(listPendingPublicationAttempts(store, { projectId: "other" })).toEqual([attempt]);
  // Asked for by its id, the same row throws, as there is no other answer to give.
  expect(() => getPublicationAttempt(store, "song", "first")).toThrow("WorkingGeneration");
});
