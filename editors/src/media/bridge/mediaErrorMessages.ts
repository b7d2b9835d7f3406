import { errorMessageOf } from "@corvane/page/log";

export const MEDIA_ERROR_MESSAGES = Object.freeze({
  picker_unavailable: "Audio import is only available in Corvane Desktop",
  picker_failed: "Audio picker failed",
  cleanup_unavailable: "Asset cleanup is unavailable in this desktop build",
  cleanup_failed: "Asset cleanup failed",
  recording_unavailable: "Audio recording is only available in Corvane Desktop",
  capture_start_failed: "Failed to start audio capture",
  capture_cancelled: "Capture cancelled",
  capture_abort_failed: "Failed to abort native audio capture",
  capture_commit_failed: "Failed to commit recorded audio",
  unknown: "Media operation failed",
});

export type MediaErrorCode = keyof typeof MEDIA_ERROR_MESSAGES;

/** The texts that the main process writes for the user begin so. */
const WRITTEN_FOR_THE_USER =
  /^(audio (import|capture|file|picker)|unsupported audio|media (operation|request|capture)|no active audio|the take couldn't)/i;
const NAMES_A_PATH = /\\|\/(Users|home|tmp|var|private)\//;

/** The user's disk is nobody's business, not even in a notice. */
export const namesLocalPath = (text: string): boolean => NAMES_A_PATH.test(text);

/** What of a failure the user may read: never a path of their disk, and nothing written for developers. */
export function publicMediaErrorMessage(error: unknown, fallback: MediaErrorCode = "unknown"): string {
  const text = typeof error === "string" || error instanceof Error ? errorMessageOf(error, "").trim() : "";
  const isKnown = Object.values<string>(MEDIA_ERROR_MESSAGES).includes(text);
  const isPublic = WRITTEN_FOR_THE_USER.test(text) && !namesLocalPath(text);
  return isKnown || isPublic ? text : MEDIA_ERROR_MESSAGES[fallback];
}
