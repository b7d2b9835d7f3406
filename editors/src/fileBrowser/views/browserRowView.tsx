import { Icon, type IconName } from "@corvane/page/ui";
import type { DragEvent, MouseEvent } from "react";
import { type BrowserDragFile, endBrowserFileDrag, startBrowserFileDrag } from "../../media/index.ts";
import type { FilePreviewSnapshot } from "../preview/filePreviewPlayer.ts";
import type { FileBrowserRow } from "../state/browserRows.ts";
import { type ClickMode, clickModeFromEvent } from "../state/browserSelection.ts";

/** What a row of the tree or of the results can ask for. It stays the same object, so that rows needn't be drawn again. */
export interface BrowserRowHandlers {
  click(row: FileBrowserRow, mode: ClickMode): void;
  focus(key: string): void;
  activate(rows: readonly FileBrowserRow[]): void;
  preview(row: FileBrowserRow): void;
  /** All rows that a drag of this one takes along. */
  dragged(row: FileBrowserRow): readonly FileBrowserRow[];
  /** The element with the focus is about to be removed. */
  loseFocus(row: FileBrowserRow): void;
}

export const isFileRow = ({ kind }: Pick<FileBrowserRow, "kind">): boolean => kind === "audio" || kind === "midi";

export const browserDragRows = (rows: readonly FileBrowserRow[]): readonly BrowserDragFile[] =>
  rows.flatMap(({ rootId, relPath, kind }) => (kind === "audio" || kind === "midi" ? [{ rootId, relPath, kind }] : []));

/** The mouse on a row's line. */
export const rowMouseProps = (row: FileBrowserRow, handlers: BrowserRowHandlers) => ({
  draggable: isFileRow(row),
  onClick: (event: MouseEvent) => handlers.click(row, clickModeFromEvent(event)),
  onDragStart(event: DragEvent) {
    const files = browserDragRows(handlers.dragged(row));
    if (files.length === 0) event.preventDefault();
    else startBrowserFileDrag(event.dataTransfer, files);
  },
  onDragEnd: endBrowserFileDrag,
});

/** The focus on a row's item, and its loss when the item is removed. */
export const rowFocusProps = (row: FileBrowserRow, handlers: BrowserRowHandlers) => ({
  // Called whenever the row is drawn anew, too: who hears of it looks whether the focus is really free.
  ref: (item: HTMLElement | null) => () => {
    if (item === document.activeElement) handlers.loseFocus(row);
  },
  onFocus(event: { target: unknown; currentTarget: unknown }) {
    if (event.target === event.currentTarget) handlers.focus(row.key);
  },
});

export const rowDataProps = ({ kind, name }: FileBrowserRow, { state }: FilePreviewSnapshot) => ({
  "data-kind": kind,
  "data-name": name,
  "data-preview-state": isFileRow({ kind }) ? state : undefined,
});

export const RowIcon = ({ row }: { readonly row: FileBrowserRow }) => <Icon name={iconOf(row)} size={14} />;

function iconOf({ kind, missing, expanded }: FileBrowserRow): IconName {
  if (missing) return "triangle-alert";
  if (kind === "audio") return "file-audio";
  if (kind === "midi") return "file-music";
  return expanded ? "folder-open" : "folder";
}
