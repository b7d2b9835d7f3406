/*
 * Brings whatever a folder request was rejected with down to a fixed set of codes, and puts the
 * state of a folder's listing into the line of text that is shown for it.
 */
import { EdgeError } from "@corvane/agent";
import type { FolderListing } from "./fileBrowserTree.ts";

const DIR_FAILURES = [
  "root_not_found",
  "root_missing",
  "path_escape",
  "not_found",
  "not_a_directory",
  "permission_denied",
] as const;

export type DirFailureCode = (typeof DIR_FAILURES)[number] | "unreadable";

export function dirFailureCode(error: unknown): DirFailureCode {
  const code = declaredFailureCode(error);
  // Looking the code up in the list also gives it its narrow type. Codes that aren't in the list,
  // and errors that declare none, become "unreadable".
  return DIR_FAILURES.find((declared) => declared === code) ?? "unreadable";
}

export const declaredFailureCode = (error: unknown): string | null =>
  error instanceof EdgeError ? error.failure.code : null;

const FAILURE_TEXTS: Readonly<Partial<Record<DirFailureCode, string>>> = {
  not_found: "This folder no longer exists",
  not_a_directory: "This isn't a folder",
  path_escape: "This folder is outside its root",
  permission_denied: "Corvane doesn't have permission to open this folder",
};

interface FolderNotice {
  readonly text: string;
  readonly isError: boolean;
}

/** The line under an expanded folder whose entries don't say all. */
export function folderNotice(listing: FolderListing | null, relPath: string): FolderNotice | null {
  const tell = (text: string) => ({ text, isError: false });
  if (!listing) return tell("Loading…");
  const { entries, truncated, loading, error } = listing;
  // Names from older systems can have letters in an encoding of their own: such folders are listed, but not found.
  if (error === "not_found" && relPath.includes("\uFFFD")) {
    return { text: "Its name has letters that can't be read here: rename it", isError: true };
  }
  // Codes without a text of their own, such as "unreadable", get the general one.
  if (error) return { text: FAILURE_TEXTS[error] ?? "Couldn't open this folder", isError: true };
  // Entries that are null and entries that are empty are treated alike. When a folder that has
  // entries is read again, no "Loading…" appears, since the old entries are still in view.
  if (!entries?.length) return tell(loading ? "Loading…" : "No audio or MIDI files");
  return truncated ? tell(`Showing the first ${entries.length.toLocaleString("en-US")} items`) : null;
}
