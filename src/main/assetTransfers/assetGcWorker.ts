/*
 * Deletes unused local asset files in passes, at most one file in each, on a timer or when tick is
 * called. A pass gives back the claims of an interrupted run, brings the schedules up to date,
 * lets the service's collection have its turn and then claims one candidate from the store. That
 * claim ends in one of two ways: completed, or released with a reason and a time for the next try.
 * Passes of one worker don't overlap, since they share the promise of the running one.
 */
import { rmdir } from "node:fs/promises";
import { posix } from "node:path";
import { errorMessage } from "@corvane/sound-catalog";
import { type AssetApiClient, computeTransferRetryDelayMs } from "../assets/index.ts";
import { resolvePathWithinRoot, resolveProjectRoot } from "../localProject/assetFiles/assetPaths.ts";
import {
  assertAppManagedDeletableRelativePath,
  removeClaimedFile,
} from "../localProject/assetFiles/collectedFileRemoval.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import type { LocalAssetGcClaim } from "../localProject/repository/assets/localAssetGcClaims.ts";
import { createRemoteAssetGcSkipState, syncRemoteAssetGc } from "./remoteAssetGc.ts";

const POLL_MS = 30_000;

interface AssetGcWorkerOptions {
  readonly getRepository: () => SqliteLocalProjectRepository;
  readonly apiClient: AssetApiClient;
  /** Removes what has been made from an asset's file. */
  readonly removeDerivedFiles: (assetId: string) => Promise<void>;
  readonly pollMs?: number;
}

/** Deletes the files of assets that no part of their project uses any more: one at a time, when the store says so. */
export class AssetGcWorker {
  readonly #options: AssetGcWorkerOptions;
  readonly #skipState = createRemoteAssetGcSkipState();
  #timer: NodeJS.Timeout | null = null;
  #running: Promise<void> | null = null;
  /**
   * Set only after all old claims are released; if that throws, the next pass begins with them
   * again.
   */
  #isRecovered = false;

  constructor(options: AssetGcWorkerOptions) {
    this.#options = options;
  }

  /**
   * A second start changes nothing while the timer is set. The first pass begins at once, not
   * after the first interval.
   */
  start(): void {
    if (this.#timer) return;
    this.#timer = setInterval(() => this.tick(), this.#options.pollMs ?? POLL_MS);
    void this.tick();
  }

  /**
   * The timer goes first so that it can't begin another pass while the running one is waited for.
   */
  async stop(): Promise<void> {
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = null;
    await this.#running;
  }

  /** Does nothing while the last pass still runs. */
  async tick(now: number = Date.now()): Promise<void> {
    if (this.#running) return;
    // Without this catch a failed pass would skip the reset of #running below, and each later tick
    // would return at once.
    this.#running = this.#runPass(now).catch((error) => {
      console.error("[asset-gc] The unused files can't be looked for:", error);
    });
    await this.#running;
    this.#running = null;
  }

  async #runPass(now: number): Promise<void> {
    const { getRepository, apiClient } = this.#options;
    const repo = getRepository();
    if (!this.#isRecovered) {
      // This must come before the worker's first own claim, or it would release that too. As
      // nextAttemptAt is now, the asset can be claimed again in this same pass.
      for (const claim of repo.recoverInterruptedLocalAssetGcClaims()) {
        repo.releaseLocalAssetGcClaim({ ...claim, reason: "interrupted", nextAttemptAt: now, now });
      }
      this.#isRecovered = true;
    }
    repo.syncLocalAssetGcSchedules(now);
    await syncRemoteAssetGc(repo, apiClient, this.#skipState);
    // What throws before this point ends the pass with no claim in hand, so there is nothing to
    // release.
    const claim = repo.claimNextLocalAssetGcCandidate(now);
    if (claim) await this.#collect(repo, claim, now);
  }

  async #collect(repo: SqliteLocalProjectRepository, claim: LocalAssetGcClaim, now: number): Promise<void> {
    const { claimId, projectId, assetId, localRelativePath } = claim;
    try {
      const projectRoot = resolveProjectRoot(repo.getProjectsBaseDir(), projectId);
      // The store is told last: if the derived files can't be removed, the claim isn't completed
      // but released below.
      await removeClaimedFile(projectRoot, claim, async (fileOutcome) => {
        await this.#options.removeDerivedFiles(assetId);
        repo.completeLocalAssetGc({ claimId, projectId, assetId, fileOutcome, now });
      });
      // posix.dirname splits at "/" only, so a path stored as assets\a\a.wav is turned first and
      // gives "assets/a". The pruning swallows its own errors; a claim that is completed can't end
      // up in the catch.
      await pruneEmptyManagedAncestorDirs(projectRoot, posix.dirname(localRelativePath.replaceAll("\\", "/")));
    } catch (error) {
      const reason = errorMessage(error);
      console.warn(`[asset-gc] The file of asset ${assetId} can't be removed:`, reason);
      // A claim with 0 attempts is released with 1, and the delay is worked out from that new
      // count.
      const attemptCount = claim.attemptCount + 1;
      const nextAttemptAt = now + computeTransferRetryDelayMs(attemptCount);
      repo.releaseLocalAssetGcClaim({ claimId, projectId, assetId, reason, attemptCount, nextAttemptAt, now });
    }
  }
}

/** Removes a folder and those above it as long as they are empty, but never "assets" or "temp" themselves. */
async function pruneEmptyManagedAncestorDirs(projectRoot: string, relativeDir: string): Promise<void> {
  try {
    assertAppManagedDeletableRelativePath(relativeDir);
    for (let dir = posix.normalize(relativeDir); dir.includes("/"); dir = posix.dirname(dir)) {
      // It fails for a folder that holds anything.
      await rmdir(resolvePathWithinRoot(projectRoot, dir));
    }
  } catch {
    // An empty folder does no harm.
  }
}
