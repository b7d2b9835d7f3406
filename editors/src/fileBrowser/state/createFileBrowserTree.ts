/*
 * Sends the requests for roots and folders to the client and turns the answers into actions for
 * the tree's reducer. One store holds the tree together with the suggestions, the notice and the
 * adding flag. Opening loads the roots and, once that list is applied, the expanded folders of
 * those that are available; expanding, adding and removing start requests of their own. As these
 * can overlap, counters decide whether an answer still counts when it arrives. Rows are derived
 * from the tree by one cached reader, which clicks and moves use too.
 */
import type { FileBrowserRoot, FileBrowserSuggestion } from "@corvane/agent";
import { createStore } from "zustand/vanilla";
import type { FileBrowserClient } from "../../media/index.ts";
import { fileBrowserNodeKey, fileBrowserRootKey, isKeyInRoot } from "./browserKeys.ts";
import { buildRootRows, type FileBrowserNode, type FileBrowserRow, flattenVisibleRows } from "./browserRows.ts";
import type { ClickMode } from "./browserSelection.ts";
import { declaredFailureCode, dirFailureCode } from "./dirFailure.ts";
import {
  type FileBrowserTreeAction,
  type FileBrowserTreeState,
  fileBrowserTreeReducer,
  INITIAL_FILE_BROWSER_TREE,
} from "./fileBrowserTree.ts";

export type FileBrowserTreeClient = Omit<FileBrowserClient, "search" | "importAudio" | "readMidi" | "previewLoad">;

export interface FileBrowserTreeView {
  readonly tree: FileBrowserTreeState;
  /** Well-known folders of the user that aren't roots yet. */
  readonly suggestions: readonly FileBrowserSuggestion[];
  /** What the last request couldn't do, for the user. */
  readonly notice: string | null;
  readonly adding: boolean;
}

export type FileBrowserTreeOperations = ReturnType<typeof createFileBrowserTree>["operations"];

/** Keeps the tree equal to what the main process says of the folders. For each of them only the last request counts. */
export function createFileBrowserTree(client: FileBrowserTreeClient) {
  const store = createStore<FileBrowserTreeView>(() => ({
    tree: INITIAL_FILE_BROWSER_TREE,
    suggestions: [],
    notice: null,
    adding: false,
  }));
  const treeOf = () => store.getState().tree;
  const dispatch = (action: FileBrowserTreeAction) =>
    store.setState((state) => {
      const tree = fileBrowserTreeReducer(state.tree, action);
      // The reducer answers the same tree when nothing changed; handing back the same state then
      // keeps the store from calling its subscribers.
      return tree === state.tree ? state : { tree };
    });
  const readRows = createRowsReader();

  let rootsRequest = 0;
  // Counts the requests for roots that haven't settled, superseded ones included. It tells
  // invalidateRoots whether a list is still on its way.
  let rootsInFlight = 0;
  // The number of the last request for each folder key. Numbers stay after the answer: if one
  // began again at 1, an old answer that is still on its way could pass for the new one.
  const folderRequests = new Map<string, number>();

  // An answer is "superseded" when the number has moved on since it was asked for. It is then
  // dropped without a notice, even if the request failed.
  async function loadRoots(): Promise<"applied" | "superseded" | "failed"> {
    rootsRequest += 1;
    const request = rootsRequest;
    rootsInFlight += 1;
    try {
      const roots = await client.listRoots();
      // If request 1 is still running when request 2 starts, rootsRequest is 2, and the answer to
      // 1 is dropped whichever of them arrives first.
      if (request !== rootsRequest) return "superseded";
      dispatch({ type: "rootsLoaded", roots });
      return "applied";
    } catch {
      if (request !== rootsRequest) return "superseded";
      store.setState({ notice: "Couldn't load your folders" });
      return "failed";
    } finally {
      // Superseded and failed requests have to be counted off too, or invalidateRoots would go on
      // seeing a list on its way.
      rootsInFlight -= 1;
    }
  }

  async function loadFolder(rootId: string, relPath: string): Promise<void> {
    const key = fileBrowserNodeKey(rootId, relPath);
    const request = (folderRequests.get(key) ?? 0) + 1;
    folderRequests.set(key, request);
    dispatch({ type: "dirLoading", rootId, relPath });
    // A rejected request becomes an action as well, so callers can start a folder without waiting
    // for it or catching its failure.
    const answer = await client.listDir(rootId, relPath).then(
      (listing) => ({ type: "dirLoaded", rootId, relPath, ...listing }) as const,
      (error) => ({ type: "dirFailed", rootId, relPath, failure: dirFailureCode(error) }) as const,
    );
    // This drops answers that a newer request has overtaken. Whether the folder is still expanded
    // is checked by the reducer.
    if (folderRequests.get(key) === request) dispatch(answer);
  }

  async function loadSuggestions(): Promise<void> {
    try {
      store.setState({ suggestions: await client.listSuggestions() });
    } catch {
      // They are an offer; the user can choose any folder without them.
    }
  }

  async function refresh(): Promise<void> {
    if ((await loadRoots()) !== "applied") return;
    const { roots, expanded } = treeOf();
    for (const { id, status } of roots) {
      if (status !== "available") continue;
      const keys = Object.keys(expanded).filter((key) => isKeyInRoot(key, id));
      // What follows the root's key is the path: with the root key "a:", the key "a:x/y" gives
      // "x/y", and the root's own key gives the empty path. The folders load side by side.
      for (const key of keys) void loadFolder(id, key.slice(fileBrowserRootKey(id).length));
    }
  }

  /** A list that is still on its way doesn't know of the change that was just made. */
  function invalidateRoots(): void {
    // Raising the number makes any list on its way superseded. A new one is fetched only if there
    // was such a list; otherwise the action that the caller dispatches next is enough to bring the
    // tree up to date.
    rootsRequest += 1;
    if (rootsInFlight > 0) void refresh();
  }

  async function expand({ key, kind, rootId, relPath }: FileBrowserRow): Promise<void> {
    if (kind === "root") {
      // A disk may have been plugged in or taken away since.
      if ((await loadRoots()) === "failed") return;
      // The roots are read from the store again, since the row dates from before the wait. A
      // superseded request goes on to this check too and goes by the roots that the tree has now.
      if (treeOf().roots.find(({ id }) => id === rootId)?.status !== "available") return;
    }
    // This has to come before the loading, because the reducer ignores the listing of a folder
    // that isn't expanded.
    dispatch({ type: "expand", key });
    await loadFolder(rootId, relPath);
  }

  const collapse = ({ key }: FileBrowserRow) => dispatch({ type: "collapse", key });

  // Both ways of adding a root go through here. The old notice goes at the start, and the flag is
  // taken back at the end even after a cancelled or failed request.
  async function add(request: () => Promise<{ cancelled: true } | { cancelled: false; root: FileBrowserRoot }>) {
    store.setState({ adding: true, notice: null });
    try {
      const added = await request();
      if (added.cancelled) return;
      const { root } = added;
      invalidateRoots();
      dispatch({ type: "rootAdded", root });
      void loadSuggestions();
      if (root.status !== "available") return;
      dispatch({ type: "expand", key: fileBrowserRootKey(root.id) });
      void loadFolder(root.id, "");
    } catch (error) {
      const isForbidden = declaredFailureCode(error) === "permission_denied";
      const notice = isForbidden
        ? "Corvane doesn't have permission to read that folder"
        : withReason("Couldn't add that folder", error);
      store.setState({ notice });
      void loadSuggestions();
    } finally {
      store.setState({ adding: false });
    }
  }

  // The root leaves the tree only after the client has removed it. If that fails it stays, and a
  // notice says so.
  async function removeRoot(rootId: string): Promise<void> {
    try {
      await client.removeRoot(rootId);
    } catch (error) {
      store.setState({ notice: withReason("Couldn't remove that folder", error) });
      return;
    }
    invalidateRoots();
    dispatch({ type: "rootRemoved", rootId });
    void loadSuggestions();
  }

  return {
    store,
    readRows,
    /** For whenever the browser opens. */
    open() {
      void loadSuggestions();
      void refresh();
    },
    operations: {
      addRoot: () => add(() => client.addRoot()),
      addSuggestion: (id: string) => add(() => client.addSuggestion(id)),
      removeRoot,
      expand,
      collapse,
      // Goes by the row that is passed in, not by the tree's present state.
      toggle: (row: FileBrowserRow) => (row.expanded ? collapse(row) : void expand(row)),
      // The rows are read at the moment of the click, so a range is measured in the tree as it is
      // now and not as the caller last saw it.
      click: ({ key }: FileBrowserRow, mode: ClickMode) =>
        dispatch({ type: "click", key, mode, rows: readRows(treeOf()).rows }),
      move: ({ key }: FileBrowserRow, extend: boolean) =>
        dispatch({ type: "move", key, extend, rows: readRows(treeOf()).rows }),
      focus: (key: string) => dispatch({ type: "focus", key }),
      clearSelection: () => dispatch({ type: "clearSelection" }),
      dismissNotice: () => store.setState({ notice: null }),
    },
  };
}

interface TreeRows {
  readonly tree: readonly FileBrowserNode[];
  readonly rows: readonly FileBrowserRow[];
}

/** Selecting and moving change no row, so they are built only when folders do. */
function createRowsReader(): (state: FileBrowserTreeState) => TreeRows {
  let last: { readonly of: FileBrowserTreeState; readonly rows: TreeRows } | null = null;
  return (state) => {
    const { roots, expanded, dirs } = state;
    // Comparing by identity is enough, because the reducer keeps these objects when only the focus
    // or the selection changes. On the first call there is nothing to compare with, and the rows
    // are built.
    if (last?.of.roots !== roots || last.of.expanded !== expanded || last.of.dirs !== dirs) {
      const tree = buildRootRows(state);
      last = { of: state, rows: { tree, rows: flattenVisibleRows(tree) } };
    }
    return last.rows;
  };
}

/**
 * By failure code. A code that has no entry here leaves the notice without a reason.
 */
const REASONS: Readonly<Record<string, string | undefined>> = {
  disk_full: "your disk is full",
  read_only: "the studio's folder can't be written to",
  // It was just chosen from a list, so it is most likely there under a name with letters in an old system's encoding.
  not_found: "it can't be found. If its name has letters that can't be read, rename it",
  not_a_directory: "it isn't a folder",
};

/**
 * With the code "disk_full", "Couldn't add that folder" becomes "Couldn't add that folder: your
 * disk is full".
 */
function withReason(text: string, error: unknown): string {
  const reason = REASONS[declaredFailureCode(error) ?? ""];
  return reason ? `${text}: ${reason}` : text;
}
