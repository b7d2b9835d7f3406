import { isAudioFileExtension, MIDI_FILE_EXTENSIONS } from "@corvane/agent-contracts";

// What the page and the main process must see alike in the user's folders.

export const FILE_BROWSER_SEARCH_MAX_RESULTS = 500;
export const FILE_BROWSER_MIDI_EXTENSIONS: readonly string[] = MIDI_FILE_EXTENSIONS;

export type FileBrowserFileKind = "audio" | "midi";

export interface FileBrowserEntry {
  name: string;
  /** From the root, with slashes. */
  relPath: string;
  kind: "dir" | FileBrowserFileKind;
  /** Only in search results. */
  rootId?: string;
}

/** Null for a file that can be neither imported nor listened to. */
export function classifyFileBrowserFileName(name: string): FileBrowserFileKind | null {
  const dot = name.lastIndexOf(".");
  if (dot <= 0) return null;
  const extension = name.slice(dot + 1).toLowerCase();
  if (isAudioFileExtension(extension)) return "audio";
  return FILE_BROWSER_MIDI_EXTENSIONS.includes(extension) ? "midi" : null;
}

/** As the user's language has it: where Ö is a letter of its own, it comes after Z. */
const names = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/** Folders first, and "Track 2" before "Track 10". */
export function compareFileBrowserEntries(a: FileBrowserEntry, b: FileBrowserEntry): number {
  return (
    Number(b.kind === "dir") - Number(a.kind === "dir") ||
    names.compare(a.name, b.name) ||
    compareCodePoints(a.name, b.name) ||
    names.compare(a.relPath, b.relPath) ||
    compareCodePoints(a.relPath, b.relPath)
  );
}

/** Settles what people would call equal. */
function compareCodePoints(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

/** "Café" is found as "CAFE". */
export function foldFileBrowserText(text: string): string {
  return text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
}

export function fileBrowserQueryTerms(query: string): string[] {
  return foldFileBrowserText(query)
    .split(/\s+/)
    .filter((term) => term !== "");
}

/** In any order, and anywhere in the name. */
export function matchesFileBrowserTerms(name: string, terms: readonly string[]): boolean {
  const folded = foldFileBrowserText(name);
  return terms.every((term) => folded.includes(term));
}
