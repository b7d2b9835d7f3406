import type { DownloadProgress } from "@corvane/agent";

export function normalizeDownloadProgress(progress: DownloadProgress): DownloadProgress {
  return { ...progress, percent: percentOf(progress) };
}

function percentOf({ percent, transferred, total }: DownloadProgress): number {
  if (Number.isFinite(percent)) return Math.min(100, Math.max(0, percent!));
  if (typeof transferred !== "number" || !(total! > 0)) return 0;
  return Math.min(100, (transferred / total!) * 100);
}

/** A channel without releases looks like this, and that is no failure. The numbers may also be part of a port. */
const MISSING_FEED = /err_updater_channel_file_not_found|cannot find channel|\b40[34]\b|accessdenied|access denied/i;

export const isMissingFeedError = (message: string): boolean => MISSING_FEED.test(message);
