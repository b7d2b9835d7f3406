/*
 * Draws the folder tree and turns keys pressed in it into calls on the tree's controller or on the
 * callbacks in the props. The mouse takes another way: the rows share one handlers object, made
 * once, which looks up the newest props in a ref when it is called. So a memoized row can skip a
 * draw and still act on the current state. The focus lives in the controller as a key, and
 * useRowFocus brings the DOM focus after it.
 */
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { FilePreviewSnapshot } from "../preview/filePreviewPlayer.ts";
import type { FileBrowserRow } from "../state/browserRows.ts";
import { dragSelectionRows } from "../state/browserSelection.ts";
import { isTreeNavigationKey, treeKeyAction } from "../state/treeKeys.ts";
import type { FileBrowserTreeController } from "../state/useFileBrowserTree.ts";
import { FileBrowserTreeRow, type TreeRowHandlers } from "./FileBrowserTreeRow.tsx";
import { useRowFocus } from "./useRowFocus.ts";

const MENU_SHIFT_PX = 16;

interface FileBrowserTreeProps {
  readonly browser: FileBrowserTreeController;
  readonly preview: FilePreviewSnapshot;
  readonly onRootMenu: (row: FileBrowserRow, x: number, y: number) => void;
  readonly onActivate: (rows: readonly FileBrowserRow[]) => void;
  readonly onPreview: (row: FileBrowserRow) => void;
  readonly onFocusLost: () => void;
}

export function FileBrowserTree(props: FileBrowserTreeProps) {
  const { browser, preview } = props;
  const { tree, rows, focusedKey, selectedKeys } = browser;
  const list = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  // Without a dependency list this runs after each draw, and as a layout effect before the browser
  // paints, so a click on what is seen meets the props it was drawn from.
  useLayoutEffect(() => {
    latest.current = props;
  });
  // A new object on each draw would make isDrawnAlike fail for every row, and the memo would save
  // nothing.
  const [handlers] = useState(() => treeRowHandlers(latest));
  useRowFocus(list, focusedKey);

  function onKeyDown(event: KeyboardEvent) {
    const { key, shiftKey, altKey } = event;
    if (altKey) return;
    const focused = rows.find((row) => row.key === focusedKey);
    // Shift+F10 is the other usual key for a context menu. Only roots have a menu here, so with
    // another row focused the key isn't taken as a request for one.
    const asksForMenu = key === "ContextMenu" || (key === "F10" && shiftKey);
    if (!isTreeNavigationKey(key) && !(asksForMenu && focused?.kind === "root")) return;
    // From here on the key is the tree's: the page doesn't scroll by it, and no handler further up
    // answers it as well.
    event.preventDefault();
    event.stopPropagation();
    if (asksForMenu) {
      // The key comes from the focused treeitem, whose first child is its line. The item's own box
      // also holds the rows of an open folder, so its bottom would lie below all of them. A line
      // with left 100 and bottom 220 puts the menu at 116, 220.
      const { left, bottom } = (event.target as Element).firstElementChild!.getBoundingClientRect();
      return props.onRootMenu(focused!, left + MENU_SHIFT_PX, bottom);
    }
    // treeKeyAction only decides what the key means for these rows; the change itself is made by
    // the call in the matching case.
    const action = treeKeyAction(rows, focusedKey, key, shiftKey);
    switch (action.type) {
      case "move":
        return browser.move(action.row, action.extend);
      case "expand":
        return void browser.expand(action.row);
      case "collapse":
        return browser.collapse(action.row);
      case "activate":
        // Activates the same rows that a drag of this row would take along, as both ask
        // dragSelectionRows.
        return props.onActivate(dragSelectionRows(rows, selectedKeys, action.row));
      case "preview":
        return props.onPreview(action.row);
    }
  }

  return (
    <div
      ref={list}
      role="tree"
      aria-label="Browser folders"
      aria-multiselectable
      className="file-browser-tree scroll"
      data-testid="file-browser-tree"
      onKeyDown={onKeyDown}
    >
      {tree.map((node) => (
        <FileBrowserTreeRow
          key={node.row.key}
          node={node}
          focusedKey={focusedKey}
          selectedKeys={selectedKeys}
          preview={preview}
          handlers={handlers}
        />
      ))}
    </div>
  );
}

/**
 * Each handler must read latest.current inside its own call. Taken out up here, the props of the
 * first draw would be used for good.
 */
const treeRowHandlers = (latest: RefObject<FileBrowserTreeProps>): TreeRowHandlers => ({
  click: (row, mode) => latest.current.browser.click(row, mode),
  focus: (key) => latest.current.browser.focus(key),
  toggle: (row) => latest.current.browser.toggle(row),
  activate: (rows) => latest.current.onActivate(rows),
  preview: (row) => latest.current.onPreview(row),
  dragged(row) {
    // Looked up when the drag begins: a collapsed row isn't drawn again when only other rows are
    // selected, so it can't know the whole selection itself.
    const { rows, selectedKeys } = latest.current.browser;
    return dragSelectionRows(rows, selectedKeys, row);
  },
  openRootMenu: (row, x, y) => latest.current.onRootMenu(row, x, y),
  loseFocus: () => latest.current.onFocusLost(),
});
