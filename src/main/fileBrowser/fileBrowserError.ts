/*
 * Turns failures of the file browser into a code and a message that can be shown. Code here throws
 * a FileBrowserError with a fixed code, while faults from the disk or the audio engine are
 * recognised only when fileBrowserFailureOf translates them. The small helpers read Node's error
 * codes, so that a refused permission becomes the same error wherever a folder is read.
 */
import type { EdgeFailure } from "@corvane/agent";
import { isAudioHostDown } from "../audioSidecar/index.ts";
import { isDiskFull, isWriteRefused } from "../localProject/storageFaults.ts";

type FileBrowserErrorCode =
  | "root_not_found"
  | "root_missing"
  | "path_escape"
  | "not_found"
  | "not_a_directory"
  | "permission_denied"
  | "suggestion_not_found"
  | "unsupported_type"
  | "too_large"
  | "undecodable"
  | "incomplete"
  | "preview_unavailable"
  | "preview_busy";

/** A failure that the page knows by its code. The message holds no path. */
export class FileBrowserError extends Error {
  override readonly name = "FileBrowserError";
  readonly code: FileBrowserErrorCode;

  constructor(code: FileBrowserErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/**
 * The first match wins, so a full disk is reported as such before the error's own class is looked
 * at. Undefined means that the error has no known code.
 */
export function fileBrowserFailureOf(error: unknown): EdgeFailure | undefined {
  if (isDiskFull(error)) return { code: "disk_full", message: "The disk is full" };
  if (error instanceof FileBrowserError) return { code: error.code, message: error.message };
  if (isAudioHostDown(error)) return { code: "engine_down", message: "No audio engine" };
  return isWriteRefused(error) ? { code: "read_only", message: "The studio's folder can't be written to" } : undefined;
}

/**
 * Accepts any thrown value: null, undefined or a plain string gives undefined.
 */
export const errorCodeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | null)?.code;

export const isPermissionError = (error: unknown): boolean => ["EACCES", "EPERM"].includes(errorCodeOf(error) ?? "");

export function folderDenied(cause: unknown): FileBrowserError {
  return new FileBrowserError("permission_denied", "Permission to read this folder was denied", { cause });
}
