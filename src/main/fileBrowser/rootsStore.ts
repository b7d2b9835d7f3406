import { isAbsolute } from "node:path";
import { isFiniteNumber, isNonEmptyText, isRecord } from "@corvane/sound-catalog";
import { createLazyPreferenceStore, type PreferenceStore } from "../userPreferences/preferenceStore.ts";

export const FILE_BROWSER_ROOTS_STORE_KEY = "fileBrowser.roots";

/** A folder that the user has added. */
export interface StoredFileBrowserRoot {
  id: string;
  /** The real path, as it was when the folder was added. */
  path: string;
  addedAt: number;
  /** Only for a suggested folder. */
  label?: string;
}

export interface FileBrowserRootsStore {
  read(): Promise<StoredFileBrowserRoot[]>;
  write(roots: readonly StoredFileBrowserRoot[]): Promise<void>;
}

export const createDefaultFileBrowserRootsStore = (): FileBrowserRootsStore =>
  createFileBrowserRootsStore(
    createLazyPreferenceStore({ name: "file-browser", fallbackDirName: "ravo-file-browser" }),
  );

export function createFileBrowserRootsStore(getStore: () => Promise<PreferenceStore>): FileBrowserRootsStore {
  return {
    read: async () => parseStoredFileBrowserRoots((await getStore()).get(FILE_BROWSER_ROOTS_STORE_KEY)),
    write: async (roots) => void (await getStore()).set(FILE_BROWSER_ROOTS_STORE_KEY, roots),
  };
}

/** Leaves out what can't be a folder, and all but the first of an id. */
export function parseStoredFileBrowserRoots(value: unknown): StoredFileBrowserRoot[] {
  const roots = new Map<string, StoredFileBrowserRoot>();
  for (const root of Array.isArray(value) ? value : []) {
    if (!isStoredRoot(root) || roots.has(root.id)) continue;
    const { id, path, addedAt, label } = root;
    roots.set(id, { id, path, addedAt, ...(isNonEmptyText(label) && { label }) });
  }
  return [...roots.values()];
}

function isStoredRoot(value: unknown): value is StoredFileBrowserRoot {
  return (
    isRecord(value) &&
    isNonEmptyText(value.id) &&
    typeof value.path === "string" &&
    isAbsolute(value.path) &&
    isFiniteNumber(value.addedAt)
  );
}
