/*
 * Turns transfer events and stored counts into a status line, decides when the counts are worth
 * reading again, and passes finished or failed transfers on to publication. Events come from the
 * desktop bridge through one subscription helper, which the publication part builds on. The
 * refresher keeps its own state and is fed by its caller. Where there is no bridge, the summary is
 * null and subscriptions do nothing.
 */
import type { AssetTransferComplete, AssetTransferProgress, ProjectAssetSyncSummary } from "@corvane/agent";
import { pageLogger } from "../../log/pageLogger.ts";
import { getLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import type { ProjectPublicationCoordinator } from "../sync/publication/publicationCoordinator.ts";
import type { PublicationResult } from "../sync/publication/publicationResult.ts";

// The main process brings a project's sounds to the hosted service and back. Here the page follows that.

const REFRESH_DEBOUNCE_MS = 2000;
const BYTE_UNITS = ["B", "KB", "MB", "GB"] as const;

/** `"2 assets uploading · 3 MB local"`. Null when there is nothing to say. */
export function summarizeAssetTransfers(
  summary: ProjectAssetSyncSummary | null,
  progress: AssetTransferProgress | null,
): string | null {
  const parts = [activeTransferText(progress)];
  if (summary) {
    const { localCollectedBytes: local, cloudReadyBytes: synced } = summary;
    parts.push(
      countedAssets(summary.pendingUploadCount + summary.activeUploadCount, "uploading"),
      countedAssets(summary.pendingDownloadCount + summary.activeDownloadCount, "downloading"),
      countedTransfers(summary.failedTransferCount),
      local > 0 ? `${formatByteSize(local)} local` : null,
      synced > 0 ? `${formatByteSize(synced)} synced` : null,
    );
  }
  // Parts with nothing to say are null and drop out here. If none is left, the joined text is
  // empty and becomes null.
  return parts.filter(Boolean).join(" · ") || null;
}

const countedAssets = (count: number, doing: string): string | null =>
  count > 0 ? `${count} ${count === 1 ? "asset" : "assets"} ${doing}` : null;

const countedTransfers = (count: number): string | null =>
  count > 0 ? `${count} asset ${count === 1 ? "transfer" : "transfers"} failed` : null;

/**
 * A pending transfer speaks up only if it was refused, and then the refusal is the text. Completed
 * and failed ones give null, as the summary's counts cover failures.
 */
function activeTransferText(progress: AssetTransferProgress | null): string | null {
  if (progress?.transferState === "pending") return progress.refusal ?? null;
  // A length of zero would make the division below meaningless.
  if (progress?.transferState !== "active" || progress.byteLength <= 0) return null;
  // 1 of 3 bytes gives 33. The cap holds the figure at 100 should more bytes be counted than the
  // length says.
  const percent = Math.min(100, Math.round((progress.bytesTransferred / progress.byteLength) * 100));
  return `${progress.direction === "upload" ? "Uploading" : "Downloading"} asset (${percent}%)`;
}

/**
 * Divides by 1024 until the value is below that or the units run out. NaN, infinite, zero and
 * negative sizes all read as 0 B.
 */
export function formatByteSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return "0 B";
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < BYTE_UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  // One decimal is kept below 10, except for plain bytes: 1536 gives 1.5 KB, 10240 gives 10 KB.
  const rounded = value >= 10 || unit === 0 ? Math.round(value) : Math.round(value * 10) / 10;
  return `${rounded} ${BYTE_UNITS[unit]}`;
}

interface AssetTransferRefresher {
  handleProgress(progress: AssetTransferProgress): void;
  dispose(): void;
}

/** Reads the summary anew when a transfer begins or ends, and in between only now and then. */
export function createAssetTransferRefresher({
  refreshSummary,
  onProgressSnapshot,
  debounceMs = REFRESH_DEBOUNCE_MS,
}: {
  readonly refreshSummary: (projectId: string) => void;
  /** Null when a transfer has ended. */
  readonly onProgressSnapshot?: (progress: AssetTransferProgress | null) => void;
  /**
   * Counted from the first update after the last read. Later updates don't push it back, so a
   * steady stream still gets its reads.
   */
  readonly debounceMs?: number;
}): AssetTransferRefresher {
  // Transfers already seen as active, by asset and direction. An upload and a download of the same
  // asset count as two.
  const active = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function stopTimer(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  return {
    handleProgress(progress) {
      const { projectId, assetId, direction, transferState } = progress;
      const key = `${assetId}:${direction}`;
      onProgressSnapshot?.(transferState === "completed" ? null : progress);
      if (transferState === "completed") {
        // The read below makes the waiting one needless.
        stopTimer();
        active.delete(key);
        refreshSummary(projectId);
      } else if (transferState === "active" && !active.has(key)) {
        active.add(key);
        refreshSummary(projectId);
      } else {
        // A timer that is already running stays as it is, so many updates share one read.
        timer ??= setTimeout(() => {
          // Cleared before the read, so that the next update can start a new wait.
          timer = undefined;
          refreshSummary(projectId);
        }, debounceMs);
      }
    },
    dispose() {
      // No delayed read comes after this. The owner must call it when it is done, or a running
      // timer still calls back.
      stopTimer();
      active.clear();
    },
  };
}

/**
 * Never rejects: a failed read is logged and gives null, the same answer as a missing bridge or
 * summary.
 */
export async function loadAssetSyncSummary(projectId: string): Promise<ProjectAssetSyncSummary | null> {
  try {
    return (await getLocalProjectBridge()?.getProjectAssetSyncSummary(projectId)) ?? null;
  } catch (error) {
    pageLogger.warn("[assetTransferSync] Failed to load asset sync summary:", error);
    return null;
  }
}

/** Answers the operation that ends it. */
export function subscribeAssetTransfers({
  onProgress,
  onComplete,
}: {
  readonly onProgress?: (progress: AssetTransferProgress) => void;
  readonly onComplete?: (transfer: AssetTransferComplete) => void;
}): () => void {
  const bridge = getLocalProjectBridge();
  // An entry is undefined where the callback was left out or there is no bridge, and stopping
  // skips it.
  const stops = [
    onProgress && bridge?.onAssetTransferProgress(onProgress),
    onComplete && bridge?.onAssetTransferComplete(onComplete),
  ];
  return () => {
    for (const stop of stops) stop?.();
  };
}

/** Lets publications go on when their sounds have arrived, and ends the wait for one that won't. */
export function resumePublicationOnUploads({
  publicationCoordinator,
  finalizeWhenReady = true,
  onResult,
}: {
  readonly publicationCoordinator: Pick<
    ProjectPublicationCoordinator,
    "resumePublicationAfterUploads" | "blockPublicationOnFailedUpload"
  >;
  readonly finalizeWhenReady?: boolean;
  readonly onResult?: (result: PublicationResult) => unknown;
}): () => void {
  // Takes a step that has already been started and reports its result, unless that is null. Errors
  // from the step and from onResult end in the log, which is why the callers below needn't await
  // it.
  async function follow(step: Promise<PublicationResult | null>): Promise<void> {
    try {
      const result = await step;
      if (result) await onResult?.(result);
    } catch (error) {
      pageLogger.warn("[assetTransferSync] Failed to resume publication after upload:", error);
    }
  }
  // Taken off the coordinator and called on their own, so neither may depend on being called as
  // its method.
  const { resumePublicationAfterUploads, blockPublicationOnFailedUpload } = publicationCoordinator;
  return subscribeAssetTransfers({
    onComplete: ({ projectId }) => void follow(resumePublicationAfterUploads({ projectId, finalizeWhenReady })),
    onProgress(progress) {
      if (progress.transferState === "failed") void follow(blockPublicationOnFailedUpload(progress));
    },
  });
}
