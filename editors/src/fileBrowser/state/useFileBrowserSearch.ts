/*
 * Connects the kept search state to React: it sends the typed query to the client after a pause,
 * and turns the results into rows with the operations on them. Text, selection and focus live in
 * the store, so they outlast the component. A change of query sets the effect going, its answer is
 * dispatched to the store, and the store renders the hook again.
 */
import type { FileBrowserRoot } from "@corvane/agent";
import { useEffect, useMemo, useRef } from "react";
import { useStore } from "zustand";
import { buildSearchRows, type FileBrowserRow, type FileBrowserSearchRow, resolveFocusedKey } from "./browserRows.ts";
import type { ClickMode } from "./browserSelection.ts";
import type { FileBrowserSearchState } from "./fileBrowserSearch.ts";
import type { KeptFileBrowser } from "./keptFileBrowser.ts";

/**
 * Counts from the last change: a second letter typed 100 ms after the first cancels the first
 * timer, and only the longer query is sent.
 */
export const BROWSER_SEARCH_DEBOUNCE_MS = 150;

export interface FileBrowserSearch extends Pick<FileBrowserSearchState, "query" | "status" | "stoppedBy"> {
  /** There is something to search for, so the results take the tree's place. */
  readonly active: boolean;
  readonly rows: readonly FileBrowserSearchRow[];
  readonly focusedKey: string | null;
  readonly selectedKeys: ReadonlySet<string>;
  setQuery(query: string): void;
  click(row: FileBrowserRow, mode: ClickMode): void;
  move(row: FileBrowserRow, extend: boolean): void;
  focus(key: string): void;
  clearSelection(): void;
}

/** Searches all roots by name, shortly after the last key. */
export function useFileBrowserSearch(
  { client, search: { store, dispatch } }: Pick<KeptFileBrowser, "client" | "search">,
  roots: readonly FileBrowserRoot[],
): FileBrowserSearch {
  const state = useStore(store);
  const { query, status, stoppedBy, results } = state;
  const wanted = query.trim();
  const requests = useRef(0);
  // A string compares by content, so a new array with the same ids and statuses does not start
  // another search.
  const reach = JSON.stringify(roots.map((root) => [root.id, root.status]));

  // Also when the roots change: others have other files.
  useEffect(() => {
    if (wanted === "") return undefined;
    // Clearing the timer stops only a search that has not been sent. For one under way, the
    // cleanup lowers this flag, and its late answer or failure is dropped.
    let isLatest = true;
    const timer = setTimeout(async () => {
      requests.current += 1;
      const requestId = `search-${requests.current}`;
      try {
        const answer = await client.search(wanted, requestId);
        if (isLatest && answer.requestId === requestId) dispatch({ type: "received", ...answer });
      } catch {
        if (isLatest) dispatch({ type: "failed" });
      }
    }, BROWSER_SEARCH_DEBOUNCE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [client, dispatch, wanted, reach]);

  const rows = useMemo(() => buildSearchRows(results, roots), [results, roots]);
  const selectedKeys = useMemo(() => new Set(state.selectedKeys), [state.selectedKeys]);
  // Click and move send the rows on show along with the key, so these operations are made anew
  // whenever the rows change.
  const operations = useMemo(
    () => ({
      setQuery: (text: string) => dispatch({ type: "query", query: text }),
      click: ({ key }: FileBrowserRow, mode: ClickMode) => dispatch({ type: "click", key, mode, rows }),
      move: ({ key }: FileBrowserRow, extend: boolean) => dispatch({ type: "move", key, extend, rows }),
      focus: (key: string) => dispatch({ type: "focus", key }),
      clearSelection: () => dispatch({ type: "clearSelection" }),
    }),
    [dispatch, rows],
  );
  const focusedKey = resolveFocusedKey(rows, state.focusedKey);
  return { ...operations, query, active: wanted !== "", status, rows, stoppedBy, focusedKey, selectedKeys };
}
