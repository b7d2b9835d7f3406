/*
 * Computes the next state of the tree from answers about roots and folders and from what the user
 * does, without side effects. Expanded flags, listings, focus and selection all go by the same
 * keys, so when a root or folder disappears, what belongs to it has to go from each of them;
 * forget does that in one step. A listing is accepted only while its folder is expanded, so
 * expanding has to come before loading. Actions on the selection alone go to the reducer that the
 * search shares.
 */
import type { FileBrowserEntry, FileBrowserListing, FileBrowserRoot } from "@corvane/agent";
import {
  childKeyUnder,
  fileBrowserNodeKey,
  fileBrowserRootKey,
  isDescendantKey,
  isKeyInRoot,
  omitKeys,
} from "./browserKeys.ts";
import { type BrowserSelection, NO_SELECTION, reduceSelection, type SelectionAction } from "./browserSelection.ts";
import type { DirFailureCode } from "./dirFailure.ts";

/**
 * While a folder is read again, its old entries stay beside the loading flag. After a failure they
 * are null and the error is set.
 */
export interface FolderListing {
  /** Null until the folder has been read. */
  readonly entries: readonly FileBrowserEntry[] | null;
  readonly truncated: boolean;
  readonly loading: boolean;
  readonly error: DirFailureCode | null;
}

export interface FileBrowserTreeState extends BrowserSelection {
  readonly roots: readonly FileBrowserRoot[];
  readonly rootsLoaded: boolean;
  /** By key. A folder in a collapsed one keeps its flag and opens again with it. */
  readonly expanded: Readonly<Record<string, true>>;
  /**
   * By key as well. Collapsing a folder doesn't remove its listing, so its entries are there at
   * once when it opens again.
   */
  readonly dirs: Readonly<Record<string, FolderListing>>;
}

export const INITIAL_FILE_BROWSER_TREE: FileBrowserTreeState = {
  roots: [],
  rootsLoaded: false,
  expanded: {},
  dirs: {},
  ...NO_SELECTION,
};

interface FolderAddress {
  readonly rootId: string;
  readonly relPath: string;
}

export type FileBrowserTreeAction =
  | { readonly type: "rootsLoaded"; readonly roots: readonly FileBrowserRoot[] }
  | { readonly type: "rootAdded"; readonly root: FileBrowserRoot }
  | { readonly type: "rootRemoved"; readonly rootId: string }
  | { readonly type: "expand" | "collapse"; readonly key: string }
  | ({ readonly type: "dirLoading" } & FolderAddress)
  | ({ readonly type: "dirLoaded" } & FolderAddress & FileBrowserListing)
  | ({ readonly type: "dirFailed"; readonly failure: DirFailureCode } & FolderAddress)
  | SelectionAction;

/** What changes nothing answers the same state, so that nothing is drawn again. */
export function fileBrowserTreeReducer(
  state: FileBrowserTreeState,
  action: FileBrowserTreeAction,
): FileBrowserTreeState {
  switch (action.type) {
    case "rootsLoaded":
      return applyRoots(state, action.roots);
    case "rootAdded":
      return applyAddedRoot(state, action.root);
    case "rootRemoved":
      return removeBrowserRoot(state, action.rootId);
    case "expand":
      return expandFolder(state, action.key);
    case "collapse":
      return collapseFolder(state, action.key);
    // The folder may have been collapsed or its root removed while the request was running; such
    // an answer changes nothing.
    case "dirLoading":
    case "dirLoaded":
    case "dirFailed":
      return isDirExpanded(state, action.rootId, action.relPath) ? applyListing(state, action) : state;
    default:
      return reduceSelection(state, action);
  }
}

/** Only of such a folder is it of interest what lies in it. */
export const isDirExpanded = (state: FileBrowserTreeState, rootId: string, relPath: string): boolean =>
  state.roots.some(({ id }) => id === rootId) && fileBrowserNodeKey(rootId, relPath) in state.expanded;

function applyRoots(state: FileBrowserTreeState, roots: readonly FileBrowserRoot[]): FileBrowserTreeState {
  const gone = state.roots.filter(({ id }) => !roots.some((root) => root.id === id));
  // Removed one at a time, so that the focus is handed on each time: of a, b and c with the focus
  // in a, losing a and b moves it first to b and then to c.
  const rest = gone.reduce((next, { id }) => removeBrowserRoot(next, id), state);
  // The new list has to be in the state before the marking, which changes the status of the roots
  // that it finds there.
  return markMissing({ ...rest, rootsLoaded: true, roots }, roots);
}

function applyAddedRoot(state: FileBrowserTreeState, root: FileBrowserRoot): FileBrowserTreeState {
  const isKnown = state.roots.some(({ id }) => id === root.id);
  // A root that is already known is replaced where it stands, so it neither appears twice nor
  // changes its place.
  const roots = isKnown ? state.roots.map((known) => (known.id === root.id ? root : known)) : [...state.roots, root];
  const key = fileBrowserRootKey(root.id);
  // The new root gets the focus and is the only thing selected, so a range can begin at it.
  const added = { ...state, roots, rootsLoaded: true, focusedKey: key, anchorKey: key, selectedKeys: [key] };
  return markMissing(added, [root]);
}

const markMissing = (state: FileBrowserTreeState, roots: readonly FileBrowserRoot[]): FileBrowserTreeState =>
  roots.filter(({ status }) => status === "missing").reduce((next, { id }) => markBrowserRootMissing(next, id), state);

/** The root itself stays, and can be asked for again. */
export function markBrowserRootMissing(state: FileBrowserTreeState, rootId: string): FileBrowserTreeState {
  // The flags and listings go for the root's own folder too, but only the rows below it are gone.
  // A focus that was on one of those moves up to the root.
  const rootKey = fileBrowserRootKey(rootId);
  const isInside = (key: string) => isDescendantKey(key, rootKey);
  return {
    ...forget(state, (key) => isKeyInRoot(key, rootId), isInside, rootKey),
    roots: state.roots.map((root) => (root.id === rootId ? { ...root, status: "missing" } : root)),
  };
}

export function removeBrowserRoot(state: FileBrowserTreeState, rootId: string): FileBrowserTreeState {
  const index = state.roots.findIndex(({ id }) => id === rootId);
  if (index < 0) return state;
  const roots = state.roots.toSpliced(index, 1);
  // After the removal the same index points to the root that came next. If the last one was
  // removed there is none, and the new last one takes the focus; with no roots left it becomes
  // null.
  const heir = roots[index] ?? roots.at(-1);
  const isGone = (key: string) => isKeyInRoot(key, rootId);
  return { ...forget(state, isGone, isGone, heir ? fileBrowserRootKey(heir.id) : null), roots };
}

function expandFolder(state: FileBrowserTreeState, key: string): FileBrowserTreeState {
  // The status of the root decides for every folder in it, as the folder's key begins with the
  // root's.
  const root = state.roots.find(({ id }) => isKeyInRoot(key, id));
  if (key in state.expanded || root?.status !== "available") return state;
  return { ...state, expanded: { ...state.expanded, [key]: true } };
}

function collapseFolder(state: FileBrowserTreeState, key: string): FileBrowserTreeState {
  if (!(key in state.expanded)) return state;
  const expanded = omitKeys(state.expanded, (other) => other === key);
  // The folders below keep their flags, but their rows are no longer seen. They leave the
  // selection, and a focus among them moves to the folder that was closed.
  return { ...deselect(state, (other) => isDescendantKey(other, key), key), expanded };
}

function applyListing(
  state: FileBrowserTreeState,
  action: Extract<FileBrowserTreeAction, FolderAddress>,
): FileBrowserTreeState {
  const { rootId, relPath } = action;
  const key = fileBrowserNodeKey(rootId, relPath);
  const keep = (listing: FolderListing) => ({ ...state, dirs: { ...state.dirs, [key]: listing } });
  switch (action.type) {
    case "dirLoading": {
      // The entries of the last reading stay in view until the new answer comes. A first reading
      // begins with null.
      const { entries = null, truncated = false } = state.dirs[key] ?? {};
      return keep({ entries, truncated, loading: true, error: null });
    }
    case "dirLoaded":
      return applyDirLoaded(state, rootId, relPath, action);
    case "dirFailed": {
      const { failure } = action;
      // A root that the other side doesn't know is removed altogether, while one whose folder
      // can't be reached stays as missing. For the empty path, which is the root's own folder,
      // "not_found" means the latter.
      if (failure === "root_not_found") return removeBrowserRoot(state, rootId);
      if (failure === "root_missing" || (failure === "not_found" && relPath === "")) {
        return markBrowserRootMissing(state, rootId);
      }
      // The old entries are dropped, so that no rows remain under a folder that couldn't be read.
      return keep({ entries: null, truncated: false, loading: false, error: failure });
    }
  }
}

/** What lay in folders that are gone is forgotten with them. */
function applyDirLoaded(
  state: FileBrowserTreeState,
  rootId: string,
  relPath: string,
  { entries, truncated }: FileBrowserListing,
): FileBrowserTreeState {
  const folderKey = fileBrowserNodeKey(rootId, relPath);
  const kinds = new Map(entries.map((entry) => [fileBrowserNodeKey(rootId, entry.relPath), entry.kind]));
  // Leads from a key at any depth to the entry directly in this folder: below "r:a", the key
  // "r:a/b/c.wav" is judged by what "r:a/b" is now. It is undefined if that entry is no longer
  // listed.
  const kindOnTheWay = (key: string) => kinds.get(childKeyUnder(key, folderKey));
  const isInside = (key: string) => isDescendantKey(key, folderKey);
  // The tests differ: a flag or a listing survives only if the entry on the way to it is a folder
  // now, while a row leaves the selection when that entry isn't listed at all.
  const rest = forget(
    state,
    (key) => isInside(key) && kindOnTheWay(key) !== "dir",
    (key) => isInside(key) && !kindOnTheWay(key),
    folderKey,
  );
  // Answers true for the other roots as well, so that only the root that was read can change its
  // status.
  const isAvailable = ({ id, status }: FileBrowserRoot) => id !== rootId || status === "available";
  return {
    ...rest,
    dirs: { ...rest.dirs, [folderKey]: { entries, truncated, loading: false, error: null } },
    roots:
      relPath !== "" || state.roots.every(isAvailable)
        ? state.roots
        : state.roots.map((root) => (isAvailable(root) ? root : { ...root, status: "available" })),
  };
}

/**
 * Folders and rows are tested separately, because a folder's contents can be forgotten while its
 * row stays. The heir gets the focus only if the focused row is gone.
 */
function forget(
  state: FileBrowserTreeState,
  isFolderGone: (key: string) => boolean,
  isRowGone: (key: string) => boolean,
  focusHeir: string | null,
): FileBrowserTreeState {
  const expanded = omitKeys(state.expanded, isFolderGone);
  return { ...deselect(state, isRowGone, focusHeir), expanded, dirs: omitKeys(state.dirs, isFolderGone) };
}

function deselect(
  state: FileBrowserTreeState,
  isGone: (key: string) => boolean,
  focusHeir: string | null,
): FileBrowserTreeState {
  // The heir takes just the focus and isn't selected. An anchor that is gone becomes null instead
  // of moving, and so the next range click selects its row alone.
  const { focusedKey, selectedKeys, anchorKey } = state;
  return {
    ...state,
    focusedKey: focusedKey !== null && isGone(focusedKey) ? focusHeir : focusedKey,
    selectedKeys: selectedKeys.some(isGone) ? selectedKeys.filter((key) => !isGone(key)) : selectedKeys,
    anchorKey: anchorKey !== null && isGone(anchorKey) ? null : anchorKey,
  };
}
