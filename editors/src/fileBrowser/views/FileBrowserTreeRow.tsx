/*
 * Draws one node of the tree and, while it is expanded, its children by the same component, so a
 * root brings its whole open branch. What a row shows comes from its node and from the focus,
 * selection and preview handed down through all levels; what the user does goes out through the
 * shared handlers. A row's line is an element of its own beside the group of its children, so a
 * click on a child doesn't pass through the line of its parent. The comparison at the end decides
 * which rows can skip a draw.
 */
import { Icon } from "@corvane/page/ui";
import { type CSSProperties, memo } from "react";
import { type FilePreviewSnapshot, previewStateForKey } from "../preview/filePreviewPlayer.ts";
import type { FileBrowserNode, FileBrowserRow } from "../state/browserRows.ts";
import { folderNotice } from "../state/dirFailure.ts";
import {
  type BrowserRowHandlers,
  isFileRow,
  RowIcon,
  rowDataProps,
  rowFocusProps,
  rowMouseProps,
} from "./browserRowView.tsx";
import { FilePreviewButton } from "./FilePreviewButton.tsx";

/** From the edge of the dock. */
const TREE_BASE_PADDING_PX = 8;
/**
 * Added for each level below the first: a row of level 1 is indented by 8 px, one of level 3 by 8
 * + 12 × 2 = 32. The notice inside that level 3 folder gets 8 + 12 × 3 + 10 = 54.
 */
const TREE_INDENT_PX = 12;
/** With it, a folder's notice stands in line with the folder's icon. */
const NOTICE_SHIFT_PX = 10;

/**
 * The cast is needed because React's style type knows no custom properties.
 */
const indentBy = (pixels: number) => ({ "--indent": `${pixels}px` }) as CSSProperties;

export interface TreeRowHandlers extends BrowserRowHandlers {
  toggle(row: FileBrowserRow): void;
  openRootMenu(row: FileBrowserRow, x: number, y: number): void;
}

interface FileBrowserTreeRowProps {
  readonly node: FileBrowserNode;
  readonly focusedKey: string | null;
  /**
   * Expanded rows compare this set by identity, so a changed selection has to come as a new set;
   * one changed in place would leave them as they were.
   */
  readonly selectedKeys: ReadonlySet<string>;
  readonly preview: FilePreviewSnapshot;
  readonly handlers: TreeRowHandlers;
}

/**
 * The children are drawn through this memoized name and not through TreeRow, so each nested row is
 * compared for itself even when its parent is drawn anew.
 */
export const FileBrowserTreeRow = memo(TreeRow, isDrawnAlike);

function TreeRow(props: FileBrowserTreeRowProps) {
  const { node, focusedKey, selectedKeys, preview, handlers } = props;
  const { row, dir, children } = node;
  const { key, name, level, missing, expandable, expanded } = row;
  const isSelected = selectedKeys.has(key);
  const ownPreview = previewStateForKey(preview, key);
  // The notice stands in the group below the line, which is there only while the folder is
  // expanded.
  const notice = expanded ? folderNotice(dir, row.relPath) : null;
  return (
    <div
      role="treeitem"
      aria-label={missing ? `${name}, unavailable` : name}
      aria-level={level}
      aria-posinset={row.posInSet}
      aria-setsize={row.setSize}
      aria-expanded={expandable ? expanded : undefined}
      aria-selected={isSelected}
      tabIndex={key === focusedKey ? 0 : -1}
      className="file-browser-item"
      data-testid="file-browser-row"
      {...rowDataProps(row, ownPreview)}
      {...rowFocusProps(row, handlers)}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the tree takes the keys. */}
      <div
        className={`file-browser-line ${missing ? "missing" : ""}`}
        style={indentBy(TREE_BASE_PADDING_PX + TREE_INDENT_PX * (level - 1))}
        {...rowMouseProps(row, handlers)}
        onDoubleClick={() => (expandable || missing ? handlers.toggle(row) : handlers.activate([row]))}
        onContextMenu={(event) => {
          // Rows that aren't roots keep the menu of the web browser.
          if (row.kind !== "root") return;
          event.preventDefault();
          // Selects the root first, whatever keys are held, so the menu opens on a selected row.
          handlers.click(row, "single");
          handlers.openRootMenu(row, event.clientX, event.clientY);
        }}
      >
        <Disclosure row={row} handlers={handlers} />
        <RowIcon row={row} />
        <span className="cut grow" title={name}>
          {name}
        </span>
        {missing && <span className="file-browser-unavailable">Unavailable</span>}
        {isFileRow(row) && (
          <FilePreviewButton row={row} preview={ownPreview} selected={isSelected} onToggle={handlers.preview} />
        )}
      </div>
      {expanded && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form.
        <div role="group">
          {children.map((child) => (
            <FileBrowserTreeRow {...props} key={child.row.key} node={child} />
          ))}
          {notice && (
            <div
              role="none"
              className={`file-browser-notice ${notice.isError ? "error" : ""}`}
              style={indentBy(TREE_BASE_PADDING_PX + TREE_INDENT_PX * level + NOTICE_SHIFT_PX)}
              data-testid="file-browser-notice"
            >
              {notice.text}
            </div>
          )}
        </div>
      )}
    </div>
  );
}

/**
 * A row that can't be expanded still gets an empty span of the same class, so that the icon
 * follows the same kind of element in each line.
 */
function Disclosure({ row, handlers }: { readonly row: FileBrowserRow; readonly handlers: TreeRowHandlers }) {
  if (!row.expandable) return <span className="file-browser-turn" />;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys do the same.
    // biome-ignore lint/a11y/useKeyWithClickEvents: see above.
    <span
      className={`file-browser-turn ${row.expanded ? "open" : ""}`}
      onClick={(event) => {
        // Otherwise the line would take the same click again with a mode read from the event, and
        // a held modifier key could change the selection made here.
        event.stopPropagation();
        handlers.click(row, "single");
        handlers.toggle(row);
      }}
      // Two quick clicks have opened and closed the folder already.
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <Icon name="chevron-right" size={12} />
    </span>
  );
}

/** A collapsed row has only itself to show; in an expanded one, anything may concern a row inside. */
function isDrawnAlike(a: FileBrowserTreeRowProps, b: FileBrowserTreeRowProps): boolean {
  // True lets React skip the draw. The handlers are compared by identity, which works because the
  // tree makes them once.
  if (a.handlers !== b.handlers || !isSameNode(a.node, b.node)) return false;
  // Reading these from one side is enough: isSameNode has just shown that both rows agree in them.
  const { key, expanded } = a.node.row;
  // The rows inside get their props only through this one. If it were skipped, they would keep an
  // old focus, selection or preview.
  if (expanded) {
    return a.focusedKey === b.focusedKey && a.selectedKeys === b.selectedKeys && a.preview === b.preview;
  }
  // Only what concerns this row counts. When the focus moves from A to B, the test differs for
  // those two, while a third collapsed row compares false with false and is skipped. The preview
  // is compared by ===, so previewStateForKey has to give the same value for an unchanged row.
  return (
    (a.focusedKey === key) === (b.focusedKey === key) &&
    a.selectedKeys.has(key) === b.selectedKeys.has(key) &&
    previewStateForKey(a.preview, key) === previewStateForKey(b.preview, key)
  );
}

/**
 * Nodes may be built anew with the same content. For two collapsed ones it is enough that the
 * fields of the rows match, since dir and children aren't drawn. Once either is expanded those
 * matter, and different objects count as changed without a closer look.
 */
function isSameNode(a: FileBrowserNode, b: FileBrowserNode): boolean {
  if (a === b) return true;
  if (a.row.expanded || b.row.expanded) return false;
  return (Object.keys(a.row) as (keyof FileBrowserRow)[]).every((field) => a.row[field] === b.row[field]);
}
