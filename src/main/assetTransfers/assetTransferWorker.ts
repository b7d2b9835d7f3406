import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { type AssetTransferProgress, type EdgeEventSpec, localProjectEvents, type ProjectAsset } from "@corvane/agent";
import { errorMessage } from "@corvane/sound-catalog";
import { type AssetApiClient, computeTransferRetryDelayMs } from "../assets/index.ts";
import { recordSoundAuthoringMetric } from "../audioSidecar/index.ts";
import { resolvePathWithinRoot, resolveProjectRoot } from "../localProject/assetFiles/assetPaths.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import type { ClaimedAssetTransfer } from "../localProject/repository/assets/assetTransferClaims.ts";
import { isPausing } from "../localProject/retryPause.ts";
import { isDiskFull } from "../localProject/storageFaults.ts";
import { ConnectionFailures } from "./connectionFailures.ts";
import { downloadAsset } from "./downloadAsset.ts";
import { getErrorStatus, isConnectionFailure, isLocalWriteFailure, refusalText } from "./transferErrors.ts";
import { defaultTusUploadRunner, type UploadWithTus } from "./tusUpload.ts";
import { uploadAsset } from "./uploadAsset.ts";

const POLL_MS = 2000;
/** How long a project that this sign-in was refused is left alone. */
const REFUSAL_MS = 30_000;
/** A download that finds no room here fetches its file in vain each time. */
const LOCAL_WRITE_DELAY_MS = 60_000;
const NO_ROOM = "Your disk is full: make room for the sounds";
/** For work that can't go on without a sound, however large. The download itself goes on after it. */
const FETCH_TIMEOUT_MS = 5 * 60_000;

/** "gone": the hosted service doesn't have the file any more. */
type ImmediateDownload = "completed" | "failed" | "gone" | "not_pending" | "timeout" | "stopped";

interface AssetTransferWorkerOptions {
  readonly getRepository: () => SqliteLocalProjectRepository;
  readonly apiClient: AssetApiClient;
  readonly tellPages: <Payload>(event: EdgeEventSpec<Payload>, payload: Payload) => void;
  readonly pollMs?: number;
  readonly uploadWithTus?: UploadWithTus;
}

interface Refusal {
  readonly endsAt: number;
  /** They stay "active" until it ends, so that nobody else is held up by them. */
  readonly transferIds: Set<string>;
}

/** Works through the transfers that the store has queued, one at a time for the whole application. */
export class AssetTransferWorker {
  readonly #getRepository: () => SqliteLocalProjectRepository;
  readonly #apiClient: AssetApiClient;
  readonly #tellPages: AssetTransferWorkerOptions["tellPages"];
  readonly #pollMs: number;
  readonly #uploadWithTus: UploadWithTus;
  readonly #refusals = new Map<string, Refusal>();
  readonly #connectionFailures = new ConnectionFailures();
  #timer: NodeJS.Timeout | null = null;
  #removeTokenListener: (() => void) | null = null;
  #running: Promise<unknown> | null = null;
  #abortController: AbortController | null = null;
  #isRecovered = false;
  /** Whether nothing is left of downloads that the studio's end had interrupted. */
  #isCleanedUp = false;
  #isStopped = false;
  #restsUntil = 0;
  /** Whether the pages show how far the running transfer is. */
  #isShown = false;

  constructor(options: AssetTransferWorkerOptions) {
    const { getRepository, apiClient, tellPages, pollMs = POLL_MS, uploadWithTus = defaultTusUploadRunner } = options;
    this.#getRepository = getRepository;
    this.#apiClient = apiClient;
    this.#tellPages = tellPages;
    this.#pollMs = pollMs;
    this.#uploadWithTus = uploadWithTus;
  }

  start(): void {
    if (this.#timer) return;
    this.#isStopped = false;
    this.#isRecovered = false;
    this.#timer = setInterval(() => this.tick(), this.#pollMs);
    this.#removeTokenListener = this.#apiClient.onAuthTokenChanged(() => {
      // Another account may be allowed what the last one wasn't, also what was given up meanwhile.
      this.#refusals.clear();
      this.#isRecovered = false;
      this.#restsUntil = 0;
      void this.tick();
    });
    void this.tick();
  }

  /** Breaks off what is running. It goes on at the next start, an upload where it stood. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = null;
    this.#removeTokenListener?.();
    this.#removeTokenListener = null;
    this.#abortController?.abort();
    await this.#running;
  }

  /** Does nothing while a transfer runs. */
  async tick(now: number = Date.now()): Promise<void> {
    if (this.#running) return;
    try {
      await this.#exclusive((signal) => this.#runTick(now, signal), undefined);
    } catch (error) {
      console.error("[asset-transfer] The queue can't be worked through:", error);
    }
  }

  /** Somebody waits for this file. It is fetched before its time, but after what is running. */
  async downloadNow(projectId: string, assetId: string, timeoutMs: number): Promise<ImmediateDownload> {
    const { promise: timeout, resolve } = Promise.withResolvers<"timeout">();
    let isExpired = false;
    const timer = setTimeout(() => {
      isExpired = true;
      resolve("timeout");
    }, timeoutMs);
    const download = this.#exclusive<ImmediateDownload>(
      async (signal) => (isExpired ? "timeout" : this.#runDownloadNow(projectId, assetId, signal)),
      "stopped",
    );
    try {
      return await Promise.race([download, timeout]);
    } finally {
      clearTimeout(timer);
    }
  }

  /** For the store, when it can't go on without a file. */
  async fetchAsset(projectId: string, assetId: string): Promise<"present" | "gone" | "unreachable"> {
    const outcome = await this.downloadNow(projectId, assetId, FETCH_TIMEOUT_MS);
    if (outcome === "completed") return "present";
    if (outcome === "gone") return "gone";
    const asset = await this.#getRepository().getProjectAsset(projectId, assetId);
    return asset?.localState === "present" ? "present" : "unreachable";
  }

  async #exclusive<Result>(work: (signal: AbortSignal) => Promise<Result>, whenStopped: Result): Promise<Result> {
    while (this.#running) await this.#running;
    if (this.#isStopped) return whenStopped;
    const controller = new AbortController();
    const result = work(controller.signal);
    const running = result.then(
      () => {},
      () => {
        // The store couldn't take the outcome, as on a full disk: the transfer would stay "active" until the next start.
        this.#isRecovered = false;
      },
    );
    this.#abortController = controller;
    this.#running = running;
    try {
      return await result;
    } finally {
      if (this.#running === running) this.#running = null;
    }
  }

  async #runTick(now: number, signal: AbortSignal): Promise<void> {
    const repo = this.#getRepository();
    if (!this.#isRecovered) await this.#recover(repo, now);
    for (const [projectId, { endsAt }] of this.#refusals) if (endsAt <= now) this.#endRefusal(projectId);
    if (isPausing(this.#restsUntil, now)) return;
    const transfer = this.#claimNext(repo, now);
    if (transfer?.direction === "upload") await this.#processUpload(repo, transfer, signal);
    else if (transfer) await this.#processDownload(repo, transfer, signal);
  }

  async #recover(repo: SqliteLocalProjectRepository, now: number): Promise<void> {
    const interrupted = repo.recoverActiveAssetTransfers(now);
    this.#isRecovered = true;
    // After that, only a refusal has held them up, such as of a sign-in that had run out: they go on where they stood.
    if (this.#isCleanedUp) return;
    this.#isCleanedUp = true;
    for (const { projectId, direction, tempRelativePath } of interrupted) {
      if (direction !== "download" || !tempRelativePath) continue;
      const tempPath = resolvePathWithinRoot(projectRootOf(repo, projectId), tempRelativePath);
      await rm(dirname(tempPath), { recursive: true, force: true }).catch(() => {});
    }
  }

  /** The first that may be tried now. Those of refused projects wait together until their refusal ends. */
  #claimNext(repo: SqliteLocalProjectRepository, now: number): ClaimedAssetTransfer | null {
    for (;;) {
      const transfer = repo.claimNextAssetTransfer(now, this.#connectionFailures.suspects());
      const refusal = transfer && this.#refusals.get(transfer.projectId);
      if (!refusal) return transfer;
      refusal.transferIds.add(transfer.id);
    }
  }

  #endRefusal(projectId: string): void {
    const refusal = this.#refusals.get(projectId);
    this.#refusals.delete(projectId);
    for (const id of refusal?.transferIds ?? []) this.#getRepository().pauseAssetTransferForAuth(id, Date.now());
  }

  async #runDownloadNow(projectId: string, assetId: string, signal: AbortSignal): Promise<ImmediateDownload> {
    const repo = this.#getRepository();
    this.#endRefusal(projectId);
    const transfer = repo.claimAssetDownload(projectId, assetId, Date.now());
    return transfer ? this.#processDownload(repo, transfer, signal) : "not_pending";
  }

  async #processUpload(
    repo: SqliteLocalProjectRepository,
    transfer: ClaimedAssetTransfer,
    signal: AbortSignal,
  ): Promise<void> {
    const { id, projectId, assetId } = transfer;
    let hasAdvanced = false;
    try {
      const objectKey = await uploadAsset({
        transfer,
        projectRoot: projectRootOf(repo, projectId),
        apiClient: this.#apiClient,
        uploadWithTus: this.#uploadWithTus,
        signal,
        onProgress: (bytesTransferred) => this.#reportProgress(repo, transfer, bytesTransferred),
        onUploadUrlAvailable: (uploadUrl) => repo.updateAssetTransferUploadUrl(id, uploadUrl, Date.now()),
        onChunkArrived: () => {
          hasAdvanced = true;
        },
      });
      this.#tellCompletion(transfer, repo.completeAssetUpload(projectId, assetId, objectKey));
    } catch (error) {
      this.#handleTransferError(repo, transfer, error, hasAdvanced);
    }
  }

  async #processDownload(
    repo: SqliteLocalProjectRepository,
    transfer: ClaimedAssetTransfer,
    signal: AbortSignal,
  ): Promise<"completed" | "failed" | "gone"> {
    const { id, projectId } = transfer;
    let hasAdvanced = false;
    try {
      const { finalRelativePath, generatedProvenance, objectKey } = await downloadAsset({
        transfer,
        projectRoot: projectRootOf(repo, projectId),
        apiClient: this.#apiClient,
        signal,
        onPlaced: (tempPath, finalPath) => repo.prepareAssetDownload(id, tempPath, finalPath, Date.now()),
        onProgress: (bytesTransferred) => this.#reportProgress(repo, transfer, bytesTransferred),
        onAdvanced: () => {
          hasAdvanced = true;
        },
      });
      this.#tellCompletion(
        transfer,
        repo.completeAssetDownload(id, finalRelativePath, generatedProvenance, objectKey, Date.now()),
      );
      return "completed";
    } catch (error) {
      this.#handleTransferError(repo, transfer, error, hasAdvanced);
      return [404, 410].includes(getErrorStatus(error)) ? "gone" : "failed";
    }
  }

  /** One that has advanced goes on there: however often the line breaks, it arrives in the end. */
  #handleTransferError(
    repo: SqliteLocalProjectRepository,
    transfer: ClaimedAssetTransfer,
    error: unknown,
    hasAdvanced: boolean,
  ): void {
    // The next start takes it up again. Ending the studio is no failure of the transfer's.
    if (this.#isStopped) return;
    const { id, projectId, direction, attemptCount, maxAttempts } = transfer;
    const noRoom = direction === "download" && isDiskFull(error) ? NO_ROOM : undefined;
    // It may go on in a minute, or in hours: until then, it doesn't seem to run.
    if (this.#isShown || noRoom) {
      this.#tellProgress(transfer, { bytesTransferred: 0, transferState: "pending", refusal: noRoom });
    }
    const message = errorMessage(error);
    if (transfer.generatedProvenance) {
      const errorClass = /hash/i.test(message) ? "hash" : "transfer";
      recordSoundAuthoringMetric({ event: "generated_asset_transfer_failure", direction, errorClass });
    }
    const now = Date.now();
    const status = getErrorStatus(error);
    if (message.includes("auth_required")) {
      repo.pauseAssetTransferForAuth(id, now);
      return;
    }
    if (status === 401 || status === 403) {
      this.#refusals.set(projectId, { endsAt: now + REFUSAL_MS, transferIds: new Set([id]) });
      return;
    }
    let countsAsAttempt = true;
    let delayMs = computeTransferRetryDelayMs(attemptCount + 1);
    if (isConnectionFailure(error)) {
      const failure = this.#connectionFailures.add(id, hasAdvanced);
      ({ countsAsAttempt, delayMs } = failure);
      this.#restsUntil = now + failure.restMs;
    } else if (direction === "download" && isLocalWriteFailure(error)) {
      countsAsAttempt = false;
      delayMs = LOCAL_WRITE_DELAY_MS;
    }
    const isUploadLost =
      [404, 410].includes(status) || /expired/i.test(message) || message.includes("Storage object verification failed");
    repo.retryAssetTransfer(
      {
        transferId: id,
        error: message,
        nextAttemptAt: now + delayMs,
        clearResumableUpload: direction === "upload" && isUploadLost,
        countsAsAttempt,
      },
      now,
    );
    if (countsAsAttempt && attemptCount + 1 >= maxAttempts) {
      this.#connectionFailures.forget(id);
      const refusal = refusalText(error);
      this.#tellProgress(transfer, { bytesTransferred: transfer.bytesTransferred, transferState: "failed", refusal });
    }
  }

  #reportProgress(repo: SqliteLocalProjectRepository, transfer: ClaimedAssetTransfer, bytesTransferred: number): void {
    if (this.#isStopped) return;
    repo.updateAssetTransferProgress(transfer.id, bytesTransferred, Date.now());
    this.#tellProgress(transfer, { bytesTransferred, transferState: "active" });
  }

  #tellCompletion(transfer: ClaimedAssetTransfer, { remoteState }: ProjectAsset): void {
    const { id, projectId, byteLength } = transfer;
    this.#connectionFailures.noteArrival(id);
    this.#restsUntil = 0;
    this.#tellProgress(transfer, { remoteState, bytesTransferred: byteLength, transferState: "completed" });
    this.#tellPages(localProjectEvents.assetTransferComplete, { projectId });
  }

  #tellProgress(
    { projectId, assetId, direction, byteLength }: ClaimedAssetTransfer,
    progress: Pick<AssetTransferProgress, "remoteState" | "bytesTransferred" | "transferState" | "refusal">,
  ): void {
    const payload = { projectId, assetId, direction, byteLength, ...progress };
    this.#isShown = progress.transferState === "active";
    this.#tellPages(localProjectEvents.assetTransferProgress, payload);
  }
}

const projectRootOf = (repo: SqliteLocalProjectRepository, projectId: string): string =>
  resolveProjectRoot(repo.getProjectsBaseDir(), projectId);
