import type { EdgeFailure } from "@corvane/agent";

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
  | "disk_full"
  | "read_only"
  | "engine_down"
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

export function fileBrowserFailureOf(error: unknown): EdgeFailure | undefined {
  return error instanceof FileBrowserError ? { code: error.code, message: error.message } : undefined;
}

export const errorCodeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | null)?.code;

export const isPermissionError = (error: unknown): boolean => ["EACCES", "EPERM"].includes(errorCodeOf(error) ?? "");

export function folderDenied(cause: unknown): FileBrowserError {
  return new FileBrowserError("permission_denied", "Permission to read this folder was denied", { cause });
}
