import { useEffect, useMemo } from "react";
import { useStore } from "zustand";
import type { FileBrowserClient } from "../../media/index.ts";
import { type FileBrowserNode, type FileBrowserRow, resolveFocusedKey } from "./browserRows.ts";
import {
  createFileBrowserTree,
  type FileBrowserTreeOperations,
  type FileBrowserTreeView,
} from "./createFileBrowserTree.ts";
import type { FileBrowserTreeState } from "./fileBrowserTree.ts";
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
export function useFileBrowserTree(client: FileBrowserClient, open: boolean): FileBrowserTreeController {
  const browser = useMemo(() => createFileBrowserTree(client), [client]);
  const { tree: state, ...view } = useStore(browser.store);
  const { tree, rows } = browser.readRows(state);
  const selectedKeys = useMemo(() => new Set(state.selectedKeys), [state.selectedKeys]);
  const search = useFileBrowserSearch(client, state.roots);
  useEffect(() => {
    if (open) browser.open();
  }, [browser, open]);
  const focusedKey = resolveFocusedKey(rows, state.focusedKey);
  return { ...browser.operations, ...view, state, tree, rows, focusedKey, selectedKeys, search };
}
