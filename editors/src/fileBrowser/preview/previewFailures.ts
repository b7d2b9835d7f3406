/*
 * Gathers the ways a preview can fail into a small set of codes and gives the words for them. The
 * player reduces whatever it catches to one of these codes, and the button's label is built from
 * the code it published.
 */
import type { FileBrowserRow } from "../state/browserRows.ts";
import { declaredFailureCode } from "../state/dirFailure.ts";
import type { FilePreviewSnapshot } from "./filePreviewPlayer.ts";

/**
 * The keys are the codes themselves, so a new failure cannot be added without a text.
 */
export const PREVIEW_FAILURE_TEXTS = {
  unsupported_type: "This file can't be previewed",
  too_large: "This file is too long to preview",
  undecodable: "Couldn't read this file",
  not_found: "This file could not be found",
  unavailable: "Preview isn't available right now",
  empty: "This MIDI file has no notes",
} as const;

export type PreviewFailureCode = keyof typeof PREVIEW_FAILURE_TEXTS;

export class FilePreviewError extends Error {
  override readonly name = "FilePreviewError";
  readonly code: PreviewFailureCode;

  constructor(code: PreviewFailureCode, options?: ErrorOptions) {
    super(PREVIEW_FAILURE_TEXTS[code], options);
    this.code = code;
  }
}

export function previewFailureCode(error: unknown): PreviewFailureCode {
  // Comes first because "empty" is known only from this class.
  if (error instanceof FilePreviewError) return error.code;
  const code = declaredFailureCode(error);
  switch (code) {
    case "unsupported_type":
    case "too_large":
    case "undecodable":
      return code;
    case "not_found":
    case "root_not_found":
    case "root_missing":
    case "path_escape":
    case "permission_denied":
      return "not_found";
    // Also takes errors without a known code, and "preview_busy" once the retries are used up.
    default:
      return "unavailable";
  }
}

export function previewButtonLabel(
  { name }: Pick<FileBrowserRow, "name">,
  { state, error }: Pick<FilePreviewSnapshot, "state" | "error">,
): string {
  // Must match what toggle does: it stops in these two states and starts in the others.
  if (state === "loading" || state === "playing") return `Stop preview of ${name}`;
  return error ? `${PREVIEW_FAILURE_TEXTS[error]}. Preview ${name} again` : `Preview ${name}`;
}
