/*
 * Searches the added folders level by level, with one list serving as the queue of folders still
 * to be read. Matching names are collected on the way and sorted at the end. The walk ends when
 * the queue runs out, a limit is passed or the signal aborts. The visited count and the results
 * are shared by all roots, so the limits hold for the whole search.
 */
import type { Dir } from "node:fs";
import { opendir } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import {
  compareFileBrowserEntries,
  FILE_BROWSER_SEARCH_MAX_RESULTS,
  type FileBrowserEntry,
  fileBrowserQueryTerms,
  matchesFileBrowserTerms,
} from "@corvane/agent";
import { classifySymlink, isShownName, realFolder, toBrowserEntry } from "./confinedPaths.ts";
import type { StoredFileBrowserRoot } from "./rootsStore.ts";

export const FILE_BROWSER_SEARCH_MAX_VISITED = 50_000;
export const FILE_BROWSER_SEARCH_YIELD_EVERY = 500;

export interface FileBrowserSearchLimits {
  maxResults?: number;
  maxVisited?: number;
  yieldEvery?: number;
}

export interface FileBrowserSearchOutcome {
  results: FileBrowserEntry[];
  /** Null when everything was looked at. */
  stoppedBy: "results" | "visited" | null;
  aborted: boolean;
}

interface Folder {
  rootId: string;
  realRoot: string;
  realPath: string;
  relPath: string;
}

/** Looks for files and folders by their names, those near the roots first. */
export async function searchFileBrowserRoots(
  roots: readonly StoredFileBrowserRoot[],
  query: string,
  limits: FileBrowserSearchLimits = {},
  signal?: AbortSignal,
): Promise<FileBrowserSearchOutcome> {
  const { maxResults = FILE_BROWSER_SEARCH_MAX_RESULTS, maxVisited = FILE_BROWSER_SEARCH_MAX_VISITED } = limits;
  // At least 1, because a remainder by 0 is NaN, which never equals 0, and the search would then
  // never yield.
  const yieldEvery = Math.max(1, limits.yieldEvery ?? FILE_BROWSER_SEARCH_YIELD_EVERY);
  const terms = fileBrowserQueryTerms(query);
  const results: FileBrowserEntry[] = [];
  // A query without terms ends before the disk is touched.
  if (terms.length === 0) return { results, stoppedBy: null, aborted: false };

  const folders = await availableRoots(roots);
  let visited = 0;
  // The loop also reaches folders pushed while it runs. With roots A and B, it reads A, B, then
  // the subfolders of A, then those of B.
  for (const folder of folders) {
    if (signal?.aborted) break;
    const stoppedBy = await searchFolder(folder);
    if (stoppedBy) return finish(stoppedBy);
  }
  return finish(null);

  function finish(stoppedBy: FileBrowserSearchOutcome["stoppedBy"]): FileBrowserSearchOutcome {
    // What an aborted search has found so far is dropped.
    if (signal?.aborted) return { results: [], stoppedBy: null, aborted: true };
    return { results: results.sort(compareFileBrowserEntries), stoppedBy, aborted: false };
  }

  async function searchFolder(folder: Folder): Promise<FileBrowserSearchOutcome["stoppedBy"]> {
    // A folder that is gone or can't be opened is passed over, and the search goes on.
    const dir = await opendir(folder.realPath).catch(() => null);
    if (!dir) return null;
    try {
      while (!signal?.aborted) {
        const item = await readNext(dir);
        if (!item) break;
        // Asked only once a further item has been read, so a tree of exactly maxVisited items
        // still counts as fully searched. Hidden names count as visited too.
        if (visited >= maxVisited) return "visited";
        visited += 1;
        if (visited % yieldEvery === 0) await setImmediate();
        const { name } = item;
        if (!isShownName(name)) continue;

        const { rootId, realRoot, realPath } = folder;
        const relPath = folder.relPath === "" ? name : `${folder.relPath}/${name}`;
        const isMatch = matchesFileBrowserTerms(name, terms);
        const isLink = item.isSymbolicLink();
        // Links are not walked into, so one whose name doesn't match needn't be resolved.
        if (isLink && !isMatch) continue;
        const entry = isLink
          ? await classifySymlink(realRoot, realPath, name, relPath)
          : toBrowserEntry(name, relPath, item);
        // Folders are queued whether or not their own names match. Links to folders are left out,
        // so a link to a parent can't send the search in circles.
        if (entry?.kind === "dir" && !isLink) folders.push({ ...folder, realPath: join(realPath, name), relPath });
        if (!entry || !isMatch) continue;
        // Comes after the match test: with a limit of 2, the third match stops the search, while
        // exactly two leave it complete.
        if (results.length >= maxResults) return "results";
        results.push({ ...entry, rootId });
      }
      return null;
    } finally {
      await dir.close().catch(() => {});
    }
  }
}

/** A folder that can't be read to its end ends there. */
const readNext = (dir: Dir) => dir.read().catch(() => null);

export async function availableRoots(roots: readonly StoredFileBrowserRoot[]): Promise<Folder[]> {
  const folders = await Promise.all(
    roots.map(async ({ id, path }) => {
      // A root that can't be reached gives an empty list, which flat() removes. The others keep
      // their order.
      const real = await realFolder(path);
      return real === null ? [] : [{ rootId: id, realRoot: real, realPath: real, relPath: "" }];
    }),
  );
  return folders.flat();
}
