/*
 * Checks that a promotion can be cut off without leaving half a sound behind. The user data folder
 * is copied while sounds are staged and promoted, and each copy is then opened as a restarted
 * process would open it. After reconciling, the staging folder must be empty and the asset files,
 * the store's asset list and the project's contents must name the same sounds.
 */
import { createHash } from "node:crypto";
import { copyFileSync, cpSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { AUDIO_PEAK_CACHE_VERSION, writePeakCacheEntry } from "../audioFiles/index.ts";
import { writeTone } from "../audioSidecar/testing/writeTone.ts";
import { LOCAL_PROJECT_DB_FILE, SqliteLocalProjectRepository } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { GeneratedAudioStaging } from "./generatedAudioStaging.ts";
import { promoteGeneratedAudioJob, reconcileGeneratedAudioJob } from "./promoteGeneratedAudio.ts";
import { beforeFileChanges } from "./testing/beforeFileChanges.ts";
import { readyJobs, TRACKS } from "./testing/sounds.ts";

function open(userData: string) {
  const repo = new SqliteLocalProjectRepository(join(userData, LOCAL_PROJECT_DB_FILE));
  return { repo, staging: new GeneratedAudioStaging(userData) };
}

it("settles every sound at the next start, wherever the last process ended", async () => {
  const userData = temporaryDirectory();
  const { repo, staging } = open(userData);
  const { projectId } = (await repo.createLocalProject()).catalog;
  await repo.applyLocalMutation({ projectId, clientOpId: "tracks", ops: TRACKS });
  const tone = join(userData, "tone.wav");
  writeTone(tone);
  const contentHash = createHash("sha256").update(readFileSync(tone)).digest("hex");
  const sound = { channels: 1, sampleRate: 48_000, frameCount: 48_000, durationSeconds: 1, createdAt: 1 };
  // Puts usable peaks under the tone's hash beforehand, so that ensurePeakCache finds them and has
  // nothing to compute.
  await writePeakCacheEntry(userData, {
    version: AUDIO_PEAK_CACHE_VERSION,
    contentHash,
    min: [-1],
    max: [1],
    ...sound,
  });

  // What a process that is killed at this moment leaves on the disk.
  const ends: string[] = [];
  // Copies the whole folder, database and staging alike, so each end can be settled without
  // touching the others.
  const keepEnd = () => {
    const end = temporaryDirectory();
    cpSync(userData, end, { recursive: true });
    ends.push(end);
  };
  await beforeFileChanges(keepEnd, async () => {
    for (const job of readyJobs(projectId)) {
      await staging.reserveJob(job.jobId, job);
      await staging.writeEncoded(job.jobId, Buffer.from("delivered"));
      copyFileSync(tone, staging.normalizedPath(job.jobId));
      // Measures the normalised file, so the tone has to be copied there first.
      await staging.finishReady(job.jobId);
      expect(await promoteGeneratedAudioJob({ staging, repo }, job)).toMatchObject({ ok: true });
    }
  });
  repo.close();

  const soundsInProject: number[] = [];
  for (const [index, end] of ends.entries()) {
    const restarted = open(end);
    // Listing comes first because it also clears away folders without a usable manifest.
    // Reconciling then settles those that are left.
    for (const manifest of await restarted.staging.listAssigningJobs()) {
      await reconcileGeneratedAudioJob(restarted, manifest);
    }
    const assetIds = (await restarted.repo.listProjectAssets(projectId)).map(({ assetId }) => assetId);
    const project = JSON.stringify((await restarted.repo.getProjectState(projectId))?.workingSnapshot);
    restarted.repo.close();
    const assets = join(end, "projects", projectId, "assets");
    // The index is compared too, so that a failure tells which copy went wrong. The assets folder
    // may not exist in the early copies.
    expect({
      index,
      staged: readdirSync(restarted.staging.root),
      assets: existsSync(assets) ? readdirSync(assets).sort() : [],
      inUse: assetIds.filter((assetId) => project.includes(assetId)),
    }).toEqual({ index, staged: [], assets: assetIds.toSorted(), inUse: assetIds });
    soundsInProject.push(assetIds.length);
  }
  // From one copy to the next the number of sounds may stay or grow, but not drop.
  expect(soundsInProject).toEqual(soundsInProject.toSorted());
  // Shows that the copies really cover the span from before the first commit to after the second;
  // otherwise the checks above could pass on one state alone.
  expect(new Set(soundsInProject)).toEqual(new Set([0, 1, 2]));
});
