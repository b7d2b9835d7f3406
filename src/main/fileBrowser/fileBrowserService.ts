/*
 * Keeps the list of added folders and answers listings, searches and file lookups within them. A
 * caller names a folder by its id and a path relative to it; the path is parsed first, then the
 * root is read from the store and resolved to its real place, and only then is the target looked
 * up beneath it. Nothing about roots is cached, so every call sees the list and the disk as they
 * are at that time. Additions and removals pass through one queue, because each reads the whole
 * list and writes it back.
 */
import { randomUUID } from "node:crypto";
import type { Dirent, Stats } from "node:fs";
import { opendir, realpath, stat } from "node:fs/promises";
import { basename } from "node:path";
import {
  type AddedFileBrowserRoot,
  classifyFileBrowserFileName,
  compareFileBrowserEntries,
  type FileBrowserEntry,
  type FileBrowserListing,
  type FileBrowserRoot,
  type FileBrowserSuggestion,
} from "@corvane/agent";
import {
  classifySymlink,
  isShownName,
  parseRelPath,
  readRootStatus,
  realFolder,
  resolveSegments,
  toBrowserEntry,
} from "./confinedPaths.ts";
import { errorCodeOf, FileBrowserError, folderDenied, isPermissionError } from "./fileBrowserError.ts";
import { firstInOrder } from "./firstInOrder.ts";
import type { FileBrowserRootsStore, StoredFileBrowserRoot } from "./rootsStore.ts";
import { type FileBrowserSearchLimits, type FileBrowserSearchOutcome, searchFileBrowserRoots } from "./searchRoots.ts";
import type { FileBrowserSuggestionLocation } from "./suggestions.ts";

export const FILE_BROWSER_MAX_ENTRIES_PER_DIR = 5000;
/**
 * Links are resolved in batches of this size: 130 links make batches of 64, 64 and 2. A folder
 * full of links thus can't start an unbounded number of file system calls at once.
 */
const SYMLINK_RESOLVE_CONCURRENCY = 64;
/**
 * How many items Node buffers for each read of the folder.
 */
const READ_AHEAD = 500;

export interface FileBrowserServiceOptions {
  store: FileBrowserRootsStore;
  suggestionLocations?: () => FileBrowserSuggestionLocation[];
  maxEntriesPerDir?: number;
  searchLimits?: FileBrowserSearchLimits;
}

/** The folders that the user has added, and what is in them. It never writes into one. */
export class FileBrowserService {
  readonly #store: FileBrowserRootsStore;
  readonly #suggestionLocations: () => FileBrowserSuggestionLocation[];
  readonly #maxEntriesPerDir: number;
  readonly #searchLimits: FileBrowserSearchLimits | undefined;
  /**
   * The tail of the queue of changes. It must not reject, or the changes that wait for it would be
   * skipped.
   */
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor({
    store,
    suggestionLocations = () => [],
    maxEntriesPerDir = FILE_BROWSER_MAX_ENTRIES_PER_DIR,
    searchLimits,
  }: FileBrowserServiceOptions) {
    this.#store = store;
    this.#suggestionLocations = suggestionLocations;
    this.#maxEntriesPerDir = maxEntriesPerDir;
    this.#searchLimits = searchLimits;
  }

  async listRoots(): Promise<FileBrowserRoot[]> {
    return Promise.all((await this.#store.read()).map(toPublicRoot));
  }

  /**
   * The picker is awaited outside the queue, so a dialog left open doesn't hold up other changes.
   */
  async addRoot(pickDirectory: () => Promise<string | undefined>): Promise<{ cancelled: true } | AddedFileBrowserRoot> {
    const path = await pickDirectory();
    return path === undefined ? { cancelled: true } : this.#addPath(path);
  }

  removeRoot(rootId: string): Promise<boolean> {
    return this.#serialize(async () => {
      const roots = await this.#store.read();
      const others = roots.filter(({ id }) => id !== rootId);
      // An unknown id leaves the length as it was, and nothing is written.
      if (others.length === roots.length) return false;
      await this.#store.write(others);
      return true;
    });
  }

  /** Those that are there, and not added yet. */
  async listSuggestions(): Promise<FileBrowserSuggestion[]> {
    // Compared by real path, so a suggested place that is a link to an added folder isn't offered
    // again.
    const known = new Set(await realRootPaths(await this.#store.read()));
    const suggestions: FileBrowserSuggestion[] = [];
    for (const { id, name, path } of this.#suggestionLocations()) {
      const folder = await realDirectory(path);
      if (folder === null || known.has(folder)) continue;
      // Two suggested places may lead to the same folder; the first one wins.
      known.add(folder);
      suggestions.push({ id, name });
    }
    return suggestions;
  }

  /**
   * The caller passes only an id, and the path comes from the service's own locations. Whether the
   * folder exists is left to #addPath, which fails with not_found.
   */
  async addSuggestion(suggestionId: string): Promise<AddedFileBrowserRoot> {
    const location = this.#suggestionLocations().find(({ id }) => id === suggestionId);
    if (!location) throw new FileBrowserError("suggestion_not_found", "Unknown suggested folder");
    return this.#addPath(location.path, location.name);
  }

  async listDir(rootId: string, relPath: string): Promise<FileBrowserListing> {
    const segments = parseRelPath(relPath);
    const { realRoot, realTarget } = await this.#resolveWithinRoot(rootId, segments);
    const status = await statTarget(realTarget);
    if (!status?.isDirectory()) throw new FileBrowserError("not_a_directory", "Path is not a folder");

    // Built from the parsed segments and not from relPath as given: for "b//./" the segments are
    // just "b", so x.wav becomes "b/x.wav".
    const relPathOf = (name: string) => [...segments, name].join("/");
    const links: string[] = [];
    const entries: FileBrowserEntry[] = [];
    const add = (entry: FileBrowserEntry | null) => entry && entries.push(entry);
    await readFolder(realTarget, (item) => {
      if (!isShownName(item.name)) return;
      // A link needs further calls to the disk to tell what it leads to, and this callback is
      // synchronous. Its name is therefore set aside for the loop below.
      if (item.isSymbolicLink()) links.push(item.name);
      else add(toBrowserEntry(item.name, relPathOf(item.name), item));
    });
    for (let start = 0; start < links.length; start += SYMLINK_RESOLVE_CONCURRENCY) {
      const batch = links.slice(start, start + SYMLINK_RESOLVE_CONCURRENCY);
      const resolved = batch.map((name) => classifySymlink(realRoot, realTarget, name, relPathOf(name)));
      for (const entry of await Promise.all(resolved)) add(entry);
    }
    // All entries are gathered before the cut, so the limit applies to the sorted list and not to
    // the order in which the disk gave them. It bounds the answer, not the reading. With the
    // default, 5000 entries aren't truncated and 5001 are.
    return {
      entries: await firstInOrder(entries, compareFileBrowserEntries, this.#maxEntriesPerDir),
      truncated: entries.length > this.#maxEntriesPerDir,
    };
  }

  async search(query: string, signal?: AbortSignal): Promise<FileBrowserSearchOutcome> {
    return searchFileBrowserRoots(await this.#store.read(), query, this.#searchLimits, signal);
  }

  /** The real path of a file that the studio can use. */
  async resolveFilePath(rootId: string, relPath: string): Promise<string> {
    const segments = parseRelPath(relPath);
    // The name that was asked for decides, not that of a link's target. The root itself has no
    // segments and so no name.
    const name = segments.at(-1);
    if (name === undefined || !classifyFileBrowserFileName(name)) {
      throw new FileBrowserError("not_found", "Path is not a supported file");
    }
    const { realTarget } = await this.#resolveWithinRoot(rootId, segments);
    if (!(await statTarget(realTarget))?.isFile()) throw new FileBrowserError("not_found", "Path is not a file");
    return realTarget;
  }

  /**
   * An id that isn't in the list gives root_not_found, while a listed folder that can't be reached
   * gives root_missing. The segments are resolved against the real root, since links inside can be
   * judged only by comparing real paths.
   */
  async #resolveWithinRoot(rootId: string, segments: readonly string[]) {
    const root = (await this.#store.read()).find(({ id }) => id === rootId);
    if (!root) throw new FileBrowserError("root_not_found", "Unknown folder");
    const realRoot = await realFolder(root.path);
    if (realRoot === null) throw new FileBrowserError("root_missing", "Folder is unavailable");
    return { realRoot, realTarget: await resolveSegments(realRoot, segments) };
  }

  #addPath(path: string, label?: string): Promise<AddedFileBrowserRoot> {
    return this.#serialize(async () => {
      // The real path is what gets compared and stored, so a folder picked through a link counts
      // as the folder itself.
      const folder = await realpath(path).catch((error) => {
        if (isPermissionError(error)) throw folderDenied(error);
        throw new FileBrowserError("not_found", "Selected folder is not accessible", { cause: error });
      });
      if (!(await statTarget(folder))?.isDirectory()) {
        throw new FileBrowserError("not_a_directory", "Selected path is not a folder");
      }
      // Has to be read inside the queued change: a list read earlier could lack a folder that the
      // change before this one added, and the write would lose it.
      const roots = await this.#store.read();
      // The real paths keep the order of the roots, so an index in one fits the other. With no
      // match indexOf gives -1, and roots[-1] is undefined.
      const known = roots[(await realRootPaths(roots)).indexOf(folder)];
      if (known) return { cancelled: false, root: await toPublicRoot(known), alreadyAdded: true };
      const root = { id: randomUUID(), path: folder, addedAt: Date.now(), ...(label && { label }) };
      await this.#store.write([...roots, root]);
      return { cancelled: false, root: await toPublicRoot(root), alreadyAdded: false };
    });
  }

  /** Changes of the list come one after another, whatever became of the last. */
  #serialize<Result>(change: () => Promise<Result>): Promise<Result> {
    // The caller receives this promise with its failure, while the tail below swallows it. If one
    // write fails, its caller learns of it and the next change still runs.
    const turn = this.#lastChange.then(change);
    this.#lastChange = turn.catch(() => {});
    return turn;
  }
}

async function toPublicRoot({ id, path, label }: StoredFileBrowserRoot): Promise<FileBrowserRoot> {
  // The root of a disk such as "/" has no base name, so its path serves as the name.
  return { id, name: label ?? (basename(path) || path), status: await readRootStatus(path) };
}

/** A folder that is gone keeps the path that it had. */
function realRootPaths(roots: readonly StoredFileBrowserRoot[]): Promise<string[]> {
  return Promise.all(roots.map(({ path }) => realpath(path).catch(() => path)));
}

/**
 * Any failure counts as absent, a refused permission included, so one unreadable place doesn't
 * spoil the whole list of suggestions.
 */
async function realDirectory(path: string): Promise<string | null> {
  try {
    const folder = await realpath(path);
    return (await stat(folder)).isDirectory() ? folder : null;
  } catch {
    return null;
  }
}

/** Null when it has vanished meanwhile. */
async function statTarget(path: string): Promise<Stats | null> {
  return stat(path).catch((error) => {
    // A refusal is thrown and not turned into null, because callers would otherwise report "not a
    // folder" for one that merely can't be read.
    if (isPermissionError(error)) throw folderDenied(error);
    return null;
  });
}

/** Item by item, since a folder may have any number of them. */
async function readFolder(path: string, take: (item: Dirent) => void): Promise<void> {
  try {
    for await (const item of await opendir(path, { bufferSize: READ_AHEAD })) take(item);
  } catch (error) {
    if (isPermissionError(error)) throw folderDenied(error);
    // The folder may vanish or be replaced by a file between the check and the reading. Those two
    // cases become not_found, and any other fault passes through unchanged.
    if (!["ENOENT", "ENOTDIR"].includes(errorCodeOf(error) ?? "")) throw error;
    throw new FileBrowserError("not_found", "Folder could not be read", { cause: error });
  }
}
