/*
 * Shows what a search found as a listbox that can be used by mouse and keyboard, with a line of
 * status below. Rows report through one lasting set of handlers, which pass everything on to the
 * search or to the panel's callbacks; keys go through treeKeyAction instead. If new results take
 * away the focused row, its index is noted and the focus goes to the row now in that place, or to
 * the search field.
 */
import { type KeyboardEvent, memo, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { type FilePreviewSnapshot, previewStateForKey } from "../preview/filePreviewPlayer.ts";
import type { FileBrowserRow, FileBrowserSearchRow } from "../state/browserRows.ts";
import { dragSelectionRows } from "../state/browserSelection.ts";
import { searchStatusText } from "../state/fileBrowserSearch.ts";
import { isTreeNavigationKey, treeKeyAction } from "../state/treeKeys.ts";
import type { FileBrowserSearch } from "../state/useFileBrowserSearch.ts";
import {
  type BrowserRowHandlers,
  isFileRow,
  RowIcon,
  rowDataProps,
  rowFocusProps,
  rowMouseProps,
} from "./browserRowView.tsx";
import { FilePreviewButton } from "./FilePreviewButton.tsx";
import { isFocusFree, useRowFocus } from "./useRowFocus.ts";

interface FileBrowserResultsProps {
  readonly id: string;
  readonly search: FileBrowserSearch;
  readonly preview: FilePreviewSnapshot;
  /** The keyboard leaves the list for the search field. */
  readonly onExitTop: () => void;
  readonly onActivate: (rows: readonly FileBrowserRow[]) => void;
  readonly onPreview: (row: FileBrowserRow) => void;
}

export function FileBrowserResults(props: FileBrowserResultsProps) {
  const { id, search, preview, onExitTop } = props;
  const { rows, focusedKey, selectedKeys, status } = search;
  const list = useRef<HTMLDivElement>(null);
  // Index of the row that reported losing the focus, kept until the layout effect below uses it;
  // null if there is none.
  const lostIndex = useRef<number | null>(null);
  const latest = useRef(props);
  // The handlers read the props from this ref, so it is brought up to date after each render,
  // before the user can press anything.
  useLayoutEffect(() => {
    latest.current = props;
  });
  // Made once for each mount. New handlers on every render would defeat the memo on the rows.
  const [handlers] = useState(() => resultRowHandlers(latest, lostIndex));
  useRowFocus(list, focusedKey);

  // What had the focus may not be among the new results: what now stands in its place takes it.
  useLayoutEffect(() => {
    const index = lostIndex.current;
    // Cleared before the checks, so that a loss dealt with or passed over now has no effect on a
    // later render.
    lostIndex.current = null;
    if (index === null || !isFocusFree()) return;
    // If the seventh row, index 6, had the focus and four rows are left, min(6, 3) picks the last.
    // With no rows there is no list either, so no heir is found and the focus goes to the search
    // field.
    const heir = list.current?.querySelectorAll<HTMLElement>("[role=option]")[Math.min(index, rows.length - 1)];
    if (heir) heir.focus();
    else onExitTop();
  });

  function onKeyDown(event: KeyboardEvent) {
    const { key, shiftKey, altKey } = event;
    if (altKey || !isTreeNavigationKey(key)) return;
    event.preventDefault();
    event.stopPropagation();
    // Has to come before treeKeyAction, which has no move to offer above the first row. With Shift
    // the focus stays in the list.
    if (key === "ArrowUp" && !shiftKey && focusedKey === rows[0]?.key) return onExitTop();
    // Expand and collapse can come back too, but are not acted on here. The key has been stopped
    // all the same.
    const action = treeKeyAction(rows, focusedKey, key, shiftKey);
    if (action.type === "move") search.move(action.row, action.extend);
    // Enter hands over the same rows that a drag from this row would carry, while a double click
    // hands over just its own row.
    if (action.type === "activate") props.onActivate(dragSelectionRows(rows, selectedKeys, action.row));
    if (action.type === "preview") props.onPreview(action.row);
  }

  // The line of status is rendered even when its text is empty: screen readers announce changes in
  // a live region more reliably if it is already in the page.
  const text = searchStatusText(search, rows.length);
  const tone = status === "failed" ? "error" : "";
  return (
    <div className="file-browser-found scroll">
      {rows.length > 0 && (
        <div
          ref={list}
          id={id}
          role="listbox"
          aria-label="Search results"
          aria-multiselectable
          aria-busy={status === "searching"}
          tabIndex={-1}
          data-testid="file-browser-results"
          onKeyDown={onKeyDown}
        >
          {rows.map((row) => (
            <FileBrowserResultRow
              key={row.key}
              row={row}
              isFocused={row.key === focusedKey}
              isSelected={selectedKeys.has(row.key)}
              preview={previewStateForKey(preview, row.key)}
              handlers={handlers}
            />
          ))}
        </div>
      )}
      <p
        role="status"
        className={`file-browser-status ${rows.length === 0 ? "alone" : ""} ${text === "" ? "silent" : ""} ${tone}`}
        data-testid="file-browser-search-status"
      >
        {text}
      </p>
    </div>
  );
}

/**
 * Each handler looks up latest.current when it is called, not when it is made. Taking the props
 * out beforehand would tie all rows to the search of the first render.
 */
const resultRowHandlers = (
  latest: RefObject<FileBrowserResultsProps>,
  lostIndex: RefObject<number | null>,
): BrowserRowHandlers => ({
  click: (row, mode) => latest.current.search.click(row, mode),
  focus: (key) => latest.current.search.focus(key),
  activate: (rows) => latest.current.onActivate(rows),
  preview: (row) => latest.current.onPreview(row),
  dragged(row) {
    const { rows, selectedKeys } = latest.current.search;
    return dragSelectionRows(rows, selectedKeys, row);
  },
  loseFocus(row) {
    // Positions count from 1 and the effect's index from 0, so the third row is noted as 2.
    lostIndex.current = row.posInSet - 1;
  },
});

interface FileBrowserResultRowProps {
  readonly row: FileBrowserSearchRow;
  readonly isFocused: boolean;
  readonly isSelected: boolean;
  readonly preview: FilePreviewSnapshot;
  readonly handlers: BrowserRowHandlers;
}

/**
 * Spoken as part of a row's label, as in "kick.wav, audio file in Drums". The Record type demands
 * a name for each kind, so a new kind does not compile without one.
 */
const KIND_NAMES: Readonly<Record<FileBrowserRow["kind"], string>> = {
  root: "folder",
  dir: "folder",
  midi: "MIDI file",
  audio: "audio file",
};

/** An answer brings new rows, of which most are what they were. */
const FileBrowserResultRow = memo(function FileBrowserResultRow(props: FileBrowserResultRowProps) {
  // Focus and selection arrive as flags for this row, not as the whole set. Moving the focus
  // changes the flag of the old row and the new one, and the memo can pass over the others. The
  // focused row alone has tabIndex 0, so Tab stops once in the list's rows.
  const { row, isFocused, isSelected, preview, handlers } = props;
  const { name, folderPath, kind } = row;
  return (
    <div
      role="option"
      aria-label={`${name}, ${KIND_NAMES[kind]} in ${folderPath}`}
      aria-selected={isSelected}
      aria-posinset={row.posInSet}
      aria-setsize={row.setSize}
      tabIndex={isFocused ? 0 : -1}
      className="file-browser-line result ring-in"
      data-testid="file-browser-result"
      {...rowDataProps(row, preview)}
      {...rowFocusProps(row, handlers)}
      {...rowMouseProps(row, handlers)}
      onDoubleClick={() => handlers.activate([row])}
    >
      <RowIcon row={row} />
      <span className="grow">
        <span className="cut" title={name}>
          {name}
        </span>
        <span title={folderPath} className="cut util label" data-testid="file-browser-result-folder">
          {folderPath}
        </span>
      </span>
      {isFileRow(row) && (
        <FilePreviewButton row={row} preview={preview} selected={isSelected} onToggle={handlers.preview} />
      )}
    </div>
  );
});
