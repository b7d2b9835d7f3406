/*
 * Runs the collecting worker against a real store and real files in a temporary folder; only the
 * removal of derived files and some calls to the service are replaced. Each test opens its own
 * collector, adds assets that are already due and calls tick with a fixed time instead of starting
 * the timer. A pass therefore happens exactly when the test asks for it, and the files and rows
 * can be checked right after.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { AssetApiClient, AssetApiError } from "../assets/index.ts";
import { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { assetRow, insertTestAsset } from "../localProject/testing/assets.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID } from "../localProject/testing/projects.ts";
import { AssetGcWorker } from "./assetGcWorker.ts";

const NOW = 1_000_000;

function openCollector() {
  const repo = new SqliteLocalProjectRepository(join(temporaryDirectory(), "ravo-local.db"));
  onTestFinished(() => repo.close());
  // No token is given, so a collector begins signed out.
  const apiClient = new AssetApiClient({ apiBaseUrl: "" });
  const removeDerivedFiles = vi.fn(async (_assetId: string) => {});
  // A further worker on the same store stands for the studio being started again.
  const createWorker = () => new AssetGcWorker({ getRepository: () => repo, apiClient, removeDerivedFiles });
  const pathOf = (path: string) => join(repo.getProjectsBaseDir(), PROJECT_ID, path);
  function addUnused(assetId: string, localRelativePath: string): void {
    // The time is the one that the tests hand to tick, so the asset is due in the very first pass.
    const fields = { local_relative_path: localRelativePath, local_gc_after: NOW, remote_state: "local_only" } as const;
    insertTestAsset(repo.store, assetId, fields);
    mkdirSync(dirname(pathOf(localRelativePath)), { recursive: true });
    writeFileSync(pathOf(localRelativePath), "la");
  }
  return { repo, apiClient, removeDerivedFiles, createWorker, worker: createWorker(), pathOf, addUnused };
}

it("deletes an unused file with what was made from it, and the folder that it leaves empty", async () => {
  const { repo, worker, removeDerivedFiles, pathOf, addUnused } = openCollector();
  addUnused("a", "assets/a/a.wav");
  addUnused("b", "assets/b/b.wav");
  // This second file keeps the folder of "b" from being empty, so it has to stay.
  writeFileSync(pathOf("assets/b/other"), "");
  // The second call finds the first still running and returns at once. Both together collect one
  // file, which is why "b" is still there until the next tick.
  await Promise.all([worker.tick(NOW), worker.tick(NOW)]);
  expect([pathOf("assets/a"), pathOf("assets/b/b.wav")].map(existsSync)).toEqual([false, true]);
  await worker.tick(NOW);
  expect([pathOf("assets/b/b.wav"), pathOf("assets/b/other")].map(existsSync)).toEqual([false, true]);
  expect(removeDerivedFiles.mock.calls).toEqual([["a"], ["b"]]);
  expect(assetRow(repo.store, "a")).toMatchObject({ local_state: "deleted", local_relative_path: null });
});

it("touches nothing outside the managed folders, and tries again later what has failed", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { repo, worker, removeDerivedFiles, pathOf, addUnused } = openCollector();
  // "renders" isn't a managed folder, so the removal is refused and the claim goes back to the
  // store.
  addUnused("a", "renders/x.wav");
  await worker.tick(NOW);
  expect(existsSync(pathOf("renders/x.wav"))).toBe(true);
  // The first failure counts as attempt 1 and puts the next one off by 1000 ms. The tick below,
  // again at NOW, therefore passes over "a" and takes "b".
  const released = { local_gc_claim_id: null, local_gc_attempt_count: 1, local_gc_next_attempt_at: NOW + 1000 };
  expect(assetRow(repo.store, "a")).toMatchObject(released);

  addUnused("b", "assets/b/b.wav");
  removeDerivedFiles.mockRejectedValueOnce(new Error("disk"));
  await worker.tick(NOW);
  // The file must outlast a failure to remove what was made from it, or the next try would have
  // nothing to begin with.
  expect(existsSync(pathOf("assets/b/b.wav"))).toBe(true);
  expect(assetRow(repo.store, "b")).toMatchObject({ ...released, local_state: "present" });
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
});

it("takes up again what the studio's end had interrupted", async () => {
  const { repo, createWorker, pathOf, addUnused } = openCollector();
  addUnused("a", "assets/a/a.wav");
  // Claims the asset and leaves it at that, as if the process had ended in the middle of the work.
  repo.claimNextLocalAssetGcCandidate(NOW);
  await createWorker().tick(NOW);
  expect(existsSync(pathOf("assets"))).toBe(true);
  expect(existsSync(pathOf("assets/a"))).toBe(false);
});

it("has the service collect too, but asks once for what it doesn't know and never without a sign-in", async () => {
  const info = vi.spyOn(console, "info").mockReturnValue();
  const { repo, apiClient, worker } = openCollector();
  insertTestAsset(repo.store, "a", { remote_state: "available" });
  insertTestAsset(repo.store, "b", { remote_state: "available" });
  const schedule = vi.spyOn(apiClient, "scheduleProjectAssetGc");
  const collect = vi.spyOn(apiClient, "collectProjectAssetGc");
  await worker.tick(NOW);
  expect(schedule).not.toHaveBeenCalled();

  apiClient.setAuthToken("one");
  // The 404 makes the worker stop asking under this token: the second tick sends nothing and logs
  // nothing more.
  schedule.mockRejectedValueOnce(new AssetApiError("Not found", 404));
  await worker.tick(NOW);
  await worker.tick(NOW);
  expect(schedule).toHaveBeenCalledOnce();
  expect(info).toHaveBeenCalledOnce();

  // Another token lifts that, so the service is asked again.
  apiClient.setAuthToken("two");
  // The first id isn't in this store; it must be passed over without keeping "a" from getting its
  // date.
  const scheduled = ["of another device", "a"].map((assetId) => ({ assetId, gcAfter: "2030-01-01T00:00:00.000Z" }));
  schedule.mockResolvedValueOnce({ scheduled, unscheduled: [] });
  collect.mockResolvedValueOnce({ collected: [{ assetId: "b" }], skippedReferenced: [] });
  await worker.tick(NOW);
  expect(assetRow(repo.store, "a").remote_gc_after).toBe(Date.UTC(2030));
  expect(assetRow(repo.store, "b").remote_state).toBe("deleted");
  info.mockRestore();
});
