/*
 * Draws the rows of a context menu from plain item records. `ContextMenuRows` walks the list, sets
 * the separators and leaves each row to its caller; `ContextMenuRow` is the ordinary button for
 * one item. Its attributes and its content are exported separately, so that another kind of row
 * can be built from the same parts. Nothing here holds state: a click goes out through `onSelect`
 * with the item.
 */
import { Fragment, type MouseEvent, type ReactNode } from "react";
import { Icon } from "../../Icon.tsx";
import { formatCommandShortcut } from "../../shortcuts/commandShortcuts.ts";
import {
  MENU_ITEM_ICON_CLASS,
  MENU_SEPARATOR_CLASS,
  MENU_SHORTCUT_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
} from "../menuClasses.ts";
import { type ContextMenuItem, contextMenuIcon, hasSeparatorBefore } from "./contextMenuItems.ts";

interface ContextMenuRowsProps {
  readonly items: readonly ContextMenuItem[];
  /**
   * Called once for each item. The fragment around the result carries `item.id` as its key, so the
   * ids must be unique and the returned row needs no key.
   */
  readonly children: (item: ContextMenuItem) => ReactNode;
}

/** The items with the lines between them. */
export const ContextMenuRows = ({ items, children }: ContextMenuRowsProps) =>
  items.map((item, index) => (
    <Fragment key={item.id}>
      {hasSeparatorBefore(item, index) && <hr className={MENU_SEPARATOR_CLASS} />}
      {children(item)}
    </Fragment>
  ));

export interface ContextMenuRowProps {
  readonly item: ContextMenuItem;
  /** Some row of the menu has an icon, so that the others leave its place free. */
  readonly hasIcons: boolean;
  /**
   * Clicks on disabled items arrive here, too: `aria-disabled` only announces the state, and the
   * browser goes on sending clicks.
   */
  readonly onSelect: (item: ContextMenuItem) => void;
}

export function ContextMenuRow({ item, hasIcons, onSelect }: ContextMenuRowProps) {
  return (
    <button
      {...describeContextMenuItem(item)}
      className={menuItemClassName({ tone: item.danger ? "danger" : "default" })}
      onClick={() => onSelect(item)}
    >
      <RowContent item={item} hasIcons={hasIcons} />
    </button>
  );
}

/**
 * The place before the label is filled by an icon, a colour swatch or, if other rows have icons,
 * an empty spacer that keeps the labels in line. A swatch takes the place of the spacer, but not
 * of an icon: an item with both shows both.
 */
export function RowContent({ item, hasIcons }: Omit<ContextMenuRowProps, "onSelect">) {
  const icon = contextMenuIcon(item);
  // An item without a command has no shortcut, and its column is left out.
  const shortcut = item.command && formatCommandShortcut(item.command);
  // A `checked` of `false` draws no tick, although `describeContextMenuItem` still makes the row a
  // radio item; only `undefined` makes it a plain one.
  return (
    <>
      {icon && <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />}
      {!icon && !item.swatchColor && hasIcons && <i className="context-menu-no-icon" />}
      {item.swatchColor && <i className="context-menu-swatch" style={{ background: item.swatchColor }} />}
      <span className="grow cut">{item.label}</span>
      {shortcut && <span className={MENU_SHORTCUT_CLASS}>{shortcut}</span>}
      {item.checked && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
      {item.submenu && <Icon name="chevron-right" size={14} className={MENU_TRAILING_ICON_CLASS} />}
    </>
  );
}

/** What a row is to the browser and to assistive technology. Disabled ones still take the pointer. */
export const describeContextMenuItem = ({ checked, disabled }: ContextMenuItem) =>
  ({
    type: "button",
    role: checked === undefined ? "menuitem" : "menuitemradio",
    "aria-checked": checked,
    "aria-disabled": disabled || undefined,
    tabIndex: -1,
    // A press would take the focus out of the menu.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
  }) as const;
