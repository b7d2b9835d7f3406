/*
 * Holds the rules by which clicks and moves change the focus, the selection and the anchor of a
 * range. The functions are generic in the state, so a larger state that contains these fields
 * comes back with its others as they were. The state knows only keys, not their order, and so the
 * actions that can select a range bring the visible rows with them.
 */
import { detectKeyboardPlatform } from "@corvane/page/keyboard";
import type { FileBrowserRow } from "./browserRows.ts";

export interface BrowserSelection {
  readonly focusedKey: string | null;
  readonly selectedKeys: readonly string[];
  /** Where a range begins. */
  readonly anchorKey: string | null;
}

export const NO_SELECTION: BrowserSelection = { focusedKey: null, selectedKeys: [], anchorKey: null };

export type ClickMode = "single" | "toggle" | "range";

/** The tree and the results are selected in alike. */
export type SelectionAction =
  | { readonly type: "click"; readonly key: string; readonly mode: ClickMode; readonly rows: readonly FileBrowserRow[] }
  | { readonly type: "move"; readonly key: string; readonly extend: boolean; readonly rows: readonly FileBrowserRow[] }
  | { readonly type: "focus"; readonly key: string }
  | { readonly type: "clearSelection" };

export function reduceSelection<State extends BrowserSelection>(state: State, action: SelectionAction): State {
  switch (action.type) {
    case "click":
      return applyClickSelection(state, action.key, action.mode, action.rows);
    case "move":
      return applyMoveSelection(state, action.key, action.extend, action.rows);
    case "focus":
      return state.focusedKey === action.key ? state : { ...state, focusedKey: action.key };
    case "clearSelection":
      return clearBrowserSelection(state);
  }
}

export function applyClickSelection<State extends BrowserSelection>(
  state: State,
  key: string,
  mode: ClickMode,
  rows: readonly FileBrowserRow[],
): State {
  const { selectedKeys, anchorKey } = state;
  // The anchor stays, so that the next range is measured from the same row: with the anchor on b,
  // a range click on d selects b to d, and one on a after that selects a and b.
  if (mode === "range") return { ...state, focusedKey: key, selectedKeys: keysBetween(rows, anchorKey, key) };
  const others = selectedKeys.filter((selected) => selected !== key);
  // If the filter took nothing out, the key wasn't selected yet and is added at the end; otherwise
  // toggling leaves it out.
  const toggled = others.length < selectedKeys.length ? others : [...selectedKeys, key];
  return { ...state, focusedKey: key, anchorKey: key, selectedKeys: mode === "toggle" ? toggled : [key] };
}

export function applyMoveSelection<State extends BrowserSelection>(
  state: State,
  key: string,
  extend: boolean,
  rows: readonly FileBrowserRow[],
): State {
  if (!extend) return applyClickSelection(state, key, "single", rows);
  // The first extended move may find no anchor and then begins at the row that had the focus until
  // now. It is stored, so that further moves stretch or shrink the same range.
  const anchorKey = state.anchorKey ?? state.focusedKey ?? key;
  return { ...state, focusedKey: key, anchorKey, selectedKeys: keysBetween(rows, anchorKey, key) };
}

/**
 * The focus stays where it is.
 */
export const clearBrowserSelection = <State extends BrowserSelection>(state: State): State =>
  state.selectedKeys.length === 0 ? state : { ...state, selectedKeys: [], anchorKey: null };

/** Both ends are in it. Without an anchor that can be seen, it is the key alone. */
function keysBetween(rows: readonly FileBrowserRow[], anchorKey: string | null, key: string): readonly string[] {
  const end = rows.findIndex((row) => row.key === key);
  // A key that isn't among the visible rows selects nothing.
  if (end < 0) return [];
  const anchor = rows.findIndex((row) => row.key === anchorKey);
  const start = anchor < 0 ? end : anchor;
  // The range may run upwards, and slice leaves out its end, hence the + 1: an anchor at 4 and a
  // key at 2 give the rows 2, 3 and 4, from top to bottom.
  return rows.slice(Math.min(start, end), Math.max(start, end) + 1).map((row) => row.key);
}

export function clickModeFromEvent(event: Pick<MouseEvent, "shiftKey" | "ctrlKey" | "metaKey">): ClickMode {
  // Shift wins when it is held together with another of these keys.
  if (event.shiftKey) return "range";
  return (detectKeyboardPlatform() === "mac" ? event.metaKey : event.ctrlKey) ? "toggle" : "single";
}

/** What is opened or dragged with a row: the whole selection, if the row belongs to it. */
export function dragSelectionRows<Row extends FileBrowserRow>(
  rows: readonly Row[],
  selectedKeys: ReadonlySet<string>,
  row: Row,
): readonly Row[] {
  // The rows come in the order in which they are seen, not in which they were selected, and
  // selected keys without a row are left out.
  const selected = selectedKeys.has(row.key) ? rows.filter(({ key }) => selectedKeys.has(key)) : [];
  return selected.length > 0 ? selected : [row];
}
