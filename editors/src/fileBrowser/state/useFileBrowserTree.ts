/*
 * Gathers what the browser's views need into one controller: tree state, rows, operations and
 * search. The kept store owns the state, and this hook only subscribes to it and derives from it,
 * so unmounting loses nothing.
 */
import { useEffect, useMemo } from "react";
import { useStore } from "zustand";
import { type FileBrowserNode, type FileBrowserRow, resolveFocusedKey } from "./browserRows.ts";
import type { FileBrowserTreeOperations, FileBrowserTreeView } from "./createFileBrowserTree.ts";
import type { FileBrowserTreeState } from "./fileBrowserTree.ts";
import type { KeptFileBrowser } from "./keptFileBrowser.ts";
import { type FileBrowserSearch, useFileBrowserSearch } from "./useFileBrowserSearch.ts";

export interface FileBrowserTreeController extends FileBrowserTreeOperations, Omit<FileBrowserTreeView, "tree"> {
  readonly state: FileBrowserTreeState;
  readonly tree: readonly FileBrowserNode[];
  readonly rows: readonly FileBrowserRow[];
  readonly focusedKey: string | null;
  readonly selectedKeys: ReadonlySet<string>;
  readonly search: FileBrowserSearch;
}

/** The user's folders. They keep their state while the browser is closed, and are read again when it opens. */
export function useFileBrowserTree(kept: KeptFileBrowser, open: boolean): FileBrowserTreeController {
  const { tree: browser } = kept;
  // Two things are called tree: the store's is the state, renamed here, and the one from readRows
  // is the nodes made from it.
  const { tree: state, ...view } = useStore(browser.store);
  const { tree, rows } = browser.readRows(state);
  const selectedKeys = useMemo(() => new Set(state.selectedKeys), [state.selectedKeys]);
  const search = useFileBrowserSearch(kept, state.roots);
  // Runs on mount if the browser is open, and again whenever it goes from closed to open. Closing
  // calls nothing.
  useEffect(() => {
    if (open) browser.open();
  }, [browser, open]);
  const focusedKey = resolveFocusedKey(rows, state.focusedKey);
  return { ...browser.operations, ...view, state, tree, rows, focusedKey, selectedKeys, search };
}
