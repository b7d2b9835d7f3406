/*
 * Keeps what is searched for and what was found, and says in a line how the search stands. A new
 * query only sets the status to "searching"; the answer comes in later as an action of its own.
 * Actions that aren't about the search itself go to the reducer for selections, which the tree
 * uses too.
 */
import type { FileBrowserEntry, FileBrowserSearchAnswer } from "@corvane/agent";
import { FILE_BROWSER_SEARCH_MAX_RESULTS } from "@corvane/agent";
import { type BrowserSelection, NO_SELECTION, reduceSelection, type SelectionAction } from "./browserSelection.ts";

export interface FileBrowserSearchState extends BrowserSelection {
  /** As typed. */
  readonly query: string;
  readonly status: "idle" | "searching" | "done" | "failed";
  readonly results: readonly FileBrowserEntry[];
  readonly stoppedBy: FileBrowserSearchAnswer["stoppedBy"];
}

export const initialBrowserSearchState: FileBrowserSearchState = {
  query: "",
  status: "idle",
  results: [],
  stoppedBy: null,
  ...NO_SELECTION,
};

export type FileBrowserSearchAction =
  | { readonly type: "query"; readonly query: string }
  | ({ readonly type: "received" } & Pick<FileBrowserSearchAnswer, "results" | "stoppedBy">)
  | { readonly type: "failed" }
  | SelectionAction;

export function fileBrowserSearchReducer(
  state: FileBrowserSearchState,
  action: FileBrowserSearchAction,
): FileBrowserSearchState {
  switch (action.type) {
    // Spaces at the ends don't make a new search: from "kick" to "kick " only the text changes,
    // while from "kick" to "kicks" the status becomes "searching".
    case "query": {
      const { query } = action;
      if (query === state.query) return state;
      // A blank query drops the results and the selection, but keeps the spaces that were typed.
      if (query.trim() === "") return { ...initialBrowserSearchState, query };
      // What was found stays until the next answer, so that the list doesn't flicker.
      return query.trim() === state.query.trim() ? { ...state, query } : { ...state, query, status: "searching" };
    }
    // An answer doesn't say which query it is for and is applied as it comes, so only the one for
    // the current query may be dispatched. The selection goes, as its keys belong to the old
    // results.
    case "received": {
      const { results, stoppedBy } = action;
      return { ...state, ...NO_SELECTION, status: "done", results, stoppedBy };
    }
    case "failed":
      return { ...state, ...NO_SELECTION, status: "failed", results: [], stoppedBy: null };
    default:
      return reduceSelection(state, action);
  }
}

/** Empty when the list says it all. */
export function searchStatusText(
  { status, stoppedBy }: Pick<FileBrowserSearchState, "status" | "stoppedBy">,
  rowCount: number,
): string {
  if (status === "failed") return "Couldn't search your folders";
  if (status !== "done" && rowCount === 0) return "Searching…";
  // Asked before the row count, because a search that stopped early can't claim that there are no
  // matches.
  if (stoppedBy === "visited") {
    return "Search stopped early. Try a more specific name or search a smaller folder.";
  }
  if (rowCount === 0) return "No matches";
  return stoppedBy === "results"
    ? `Showing the first ${FILE_BROWSER_SEARCH_MAX_RESULTS.toLocaleString("en-US")} matches`
    : "";
}
