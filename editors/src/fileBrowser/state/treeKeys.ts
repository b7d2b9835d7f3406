/*
 * Turns a key press in a list of browser rows into a description of what should happen, and
 * changes nothing itself. The caller asks isTreeNavigationKey first, passes its rows to
 * treeKeyAction and then carries out the answer. Moves go to neighbours in the flat array, so rows
 * must be in the order in which they are shown.
 */
import type { FileBrowserRow } from "./browserRows.ts";

type KeyAction<Row> =
  | { readonly type: "none" }
  | { readonly type: "move"; readonly row: Row; readonly extend: boolean }
  | { readonly type: "expand" | "collapse" | "activate" | "preview"; readonly row: Row };

export const NO_TREE_MOVE = { type: "none" } as const;

// The last two do nothing, but must not reach the editors, which would delete what is selected there.
const NAVIGATION_KEYS = [
  ...["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"],
  ...["Home", "End", "Enter", "Delete", "Backspace"],
];

export const isTreeNavigationKey = (key: string): boolean => NAVIGATION_KEYS.includes(key);

export function treeKeyAction<Row extends FileBrowserRow>(
  rows: readonly Row[],
  focusedKey: string | null,
  key: string,
  shift: boolean,
): KeyAction<Row> {
  // A focused key that is null or no longer among the rows gives index -1, so there is no row and
  // no action.
  const index = rows.findIndex((candidate) => candidate.key === focusedKey);
  const row = rows[index];
  if (!row) return NO_TREE_MOVE;
  switch (key) {
    case "ArrowDown":
      return treeMoveTo(rows[index + 1], row, shift);
    case "ArrowUp":
      return treeMoveTo(rows[index - 1], row, shift);
    case "Home":
      return treeMoveTo(rows[0], row, shift);
    case "End":
      return treeMoveTo(rows.at(-1), row, shift);
    case "ArrowRight":
      return goInto(row, rows[index + 1]);
    case "ArrowLeft":
      // An open folder closes on the first press; the next one goes up to the parent, without
      // extending the selection even with Shift.
      if (row.expanded) return { type: "collapse", row };
      return treeMoveTo(
        rows.find((candidate) => candidate.key === row.parentKey),
        row,
        false,
      );
    case "Enter":
      return { type: shift ? "preview" : "activate", row };
    default:
      return NO_TREE_MOVE;
  }
}

/**
 * Past either end the row is undefined, and Home on the first row finds that row itself: neither
 * counts as a move.
 */
export const treeMoveTo = <Row extends FileBrowserRow>(
  row: Row | undefined,
  current: Row,
  extend: boolean,
): KeyAction<Row> => (row && row !== current ? { type: "move", row, extend } : NO_TREE_MOVE);

function goInto<Row extends FileBrowserRow>(row: Row, next: Row | undefined): KeyAction<Row> {
  if (row.kind === "audio" || row.kind === "midi") return { type: "preview", row };
  // To expand a missing root is to look for it again.
  if (row.missing || (row.expandable && !row.expanded)) return { type: "expand", row };
  // The next row is a child only if it names this one as its parent. An open folder without
  // children therefore keeps the focus.
  return treeMoveTo(next?.parentKey === row.key ? next : undefined, row, false);
}
