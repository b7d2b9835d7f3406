import { createStore } from "zustand/vanilla";
import { createFileBrowserClient, type FileBrowserClient } from "../../media/index.ts";
import { createFileBrowserTree } from "./createFileBrowserTree.ts";
import {
  type FileBrowserSearchAction,
  fileBrowserSearchReducer,
  initialBrowserSearchState,
} from "./fileBrowserSearch.ts";

export type KeptFileBrowser = ReturnType<typeof createKeptFileBrowser>;

let kept: KeptFileBrowser | null = null;

/**
 * What is open in the browser, for the life of the page: its dock goes whenever another project is opened, or the editors
 * make room for something else. Null in a page without folders.
 */
export function keepFileBrowser(): KeptFileBrowser | null {
  const client = kept ? null : createFileBrowserClient();
  if (client) kept = createKeptFileBrowser(client);
  return kept;
}

function createKeptFileBrowser(client: FileBrowserClient) {
  const store = createStore(() => initialBrowserSearchState);
  const dispatch = (action: FileBrowserSearchAction) =>
    store.setState((state) => fileBrowserSearchReducer(state, action));
  return { client, tree: createFileBrowserTree(client), search: { store, dispatch } };
}
