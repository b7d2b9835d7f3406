/*
 * Turns the state of the tree into rows that are ready to be drawn. Each expanded folder whose
 * entries are known adds them one level deeper, so building goes back and forth between a node and
 * its children until it meets a folder that is closed or not yet read. The nested nodes are then
 * flattened into the order in which ranges are measured. Search results get rows of the same
 * shape, but in a flat list.
 */
import type { FileBrowserEntry, FileBrowserRoot } from "@corvane/agent";
import { fileBrowserNodeKey, fileBrowserRootKey } from "./browserKeys.ts";
import type { FileBrowserTreeState, FolderListing } from "./fileBrowserTree.ts";

/** A visible line of the tree or of the search results. */
export interface FileBrowserRow {
  readonly key: string;
  readonly rootId: string;
  readonly relPath: string;
  readonly name: string;
  readonly kind: "root" | FileBrowserEntry["kind"];
  /** Roots have 1. */
  readonly level: number;
  readonly parentKey: string | null;
  readonly expandable: boolean;
  readonly expanded: boolean;
  /** A root whose folder can't be reached. */
  readonly missing: boolean;
  /** The place among its siblings, from 1. */
  readonly posInSet: number;
  readonly setSize: number;
}

export interface FileBrowserNode {
  readonly row: FileBrowserRow;
  /** What is known of an expanded folder; null before it was first asked for. */
  readonly dir: FolderListing | null;
  readonly children: readonly FileBrowserNode[];
}

export interface FileBrowserSearchRow extends FileBrowserRow {
  /**
   * The root's name and the folder's path in it: "Loops/drums" for "drums/kick.wav" in a root
   * named "Loops", and just "Loops" for a file that lies directly in that root.
   */
  readonly folderPath: string;
}

type TreeContent = Pick<FileBrowserTreeState, "roots" | "expanded" | "dirs">;

export const buildRootRows = (state: TreeContent): readonly FileBrowserNode[] =>
  state.roots.map(({ id, name, status }, index) => {
    // A root that can't be reached is drawn closed, even if its key still has a flag in the
    // expanded record.
    const missing = status === "missing";
    const key = fileBrowserRootKey(id);
    return buildNode(state, {
      key,
      rootId: id,
      relPath: "",
      name,
      kind: "root",
      level: 1,
      parentKey: null,
      expandable: !missing,
      expanded: !missing && key in state.expanded,
      missing,
      posInSet: index + 1,
      setSize: state.roots.length,
    });
  });

export const buildEntryRows = (
  state: TreeContent,
  rootId: string,
  parentKey: string,
  entries: readonly FileBrowserEntry[],
  level: number,
): readonly FileBrowserNode[] =>
  entries.map(({ name, relPath, kind }, index) => {
    const key = fileBrowserNodeKey(rootId, relPath);
    const expandable = kind === "dir";
    return buildNode(state, {
      key,
      rootId,
      relPath,
      name,
      kind,
      level,
      parentKey,
      expandable,
      expanded: expandable && key in state.expanded,
      missing: false,
      posInSet: index + 1,
      setSize: entries.length,
    });
  });

function buildNode(state: TreeContent, row: FileBrowserRow): FileBrowserNode {
  // A closed folder gets null even when its listing is still kept, so the recursion doesn't go
  // into what isn't seen. An open one without entries, because it is loading or has failed, ends
  // it too.
  const dir = (row.expanded && state.dirs[row.key]) || null;
  return { row, dir, children: buildEntryRows(state, row.rootId, row.key, dir?.entries ?? [], row.level + 1) };
}

/** In the order in which they are seen. */
export const flattenVisibleRows = (nodes: readonly FileBrowserNode[]): readonly FileBrowserRow[] =>
  nodes.flatMap(({ row, children }) => [row, ...flattenVisibleRows(children)]);

/** What had the focus may be gone; then the first row has it. */
export const resolveFocusedKey = (rows: readonly FileBrowserRow[], focusedKey: string | null): string | null =>
  (rows.find(({ key }) => key === focusedKey) ?? rows[0])?.key ?? null;

/** Files of roots that were removed meanwhile are left out. */
export function buildSearchRows(
  results: readonly FileBrowserEntry[],
  roots: readonly FileBrowserRoot[],
): readonly FileBrowserSearchRow[] {
  const rootNames = new Map(roots.map(({ id, name }) => [id, name]));
  // Filtered before the rows are made, so that the positions have no gaps and the set's size
  // counts only what is shown.
  const known = results.filter(({ rootId = "" }) => rootNames.has(rootId));
  return known.map(({ rootId = "", relPath, name, kind }, index) => ({
    key: fileBrowserNodeKey(rootId, relPath),
    rootId,
    relPath,
    name,
    kind,
    level: 1,
    parentKey: null,
    expandable: false,
    expanded: false,
    missing: false,
    posInSet: index + 1,
    setSize: known.length,
    folderPath: [rootNames.get(rootId), parentRelPath(relPath)].filter(Boolean).join("/"),
  }));
}

/**
 * "drums/kick.wav" gives "drums". Without a slash lastIndexOf answers -1, and slice(0, -1) would
 * cut off just the last letter; the 0 makes the result empty instead.
 */
export const parentRelPath = (relPath: string): string => relPath.slice(0, Math.max(relPath.lastIndexOf("/"), 0));
