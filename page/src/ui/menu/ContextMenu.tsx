/*
 * Shows a list of actions in a portal, at a point its owner chooses, and takes the keyboard while
 * it is visible. The owner keeps the open state: `anchor` carries it, and the panel stays mounted
 * when that is `null`. The position hook measures and places the panel, and its `visibility` tells
 * when the first row may take the focus. Pointer and keyboard meet in the click handler of a row.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { Icon } from "../Icon.tsx";
import type { IconName } from "../iconShapes.ts";
import { ThemedPortal } from "../modal/ThemedPortal.tsx";
import { MENU_ITEM_ICON_CLASS, MENU_PANEL_CLASS, MENU_SECTION_LABEL_CLASS, menuItemClassName } from "./menuClasses.ts";
import { focusFirstMenuItem, handleMenuKeyNavigation } from "./menuItems.ts";
import { type AnchorPoint, useAnchoredMenuPosition, useDismissOnOutsidePress, useReturnFocus } from "./popupHooks.ts";

export interface ContextMenuEntry {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly onSelect: () => void;
  readonly disabled?: boolean;
  readonly danger?: boolean;
}

interface ContextMenuProps {
  readonly label: string;
  /** Where it was asked for; none keeps it hidden. */
  readonly anchor: AnchorPoint | null;
  readonly title?: string;
  readonly items: readonly ContextMenuEntry[];
  readonly onClose: () => void;
  readonly testId?: string;
}

export function ContextMenu({ label, anchor, title, items, onClose, testId }: ContextMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const isOpen = anchor !== null;
  useReturnFocus(isOpen, menu);
  const position = useAnchoredMenuPosition(menu, anchor);
  useDismissOnOutsidePress(isOpen, onClose, [menu]);
  // An anchor alone isn't enough: the browser gives no focus to an element with `visibility:
  // hidden`, so the effect below has to wait until the position shows the panel.
  const isVisible = isOpen && position.visibility !== "hidden";
  useLayoutEffect(() => {
    // Focus that already lies inside the menu stays where it is.
    if (isVisible && !menu.current?.contains(document.activeElement)) focusFirstMenuItem(menu.current);
  }, [isVisible]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // Navigation comes first; of the keys it leaves over, Enter and Space go on, and others keep
    // their usual effect.
    if (handleMenuKeyNavigation(event) || (event.key !== "Enter" && event.key !== " ")) return;
    // Also keeps the browser from pressing the button once more.
    event.preventDefault();
    // React events bubble through a portal to the parents in the component tree, which would
    // otherwise see this key as well.
    event.stopPropagation();
    // The panel itself can hold the focus, with no row to click.
    if (event.target !== menu.current) (event.target as HTMLElement).click();
  }

  return (
    <ThemedPortal>
      <div
        ref={menu}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        data-testid={testId}
        className={`${MENU_PANEL_CLASS} popup`}
        style={position}
        onKeyDown={onKeyDown}
        onContextMenu={(event) => event.preventDefault()}
      >
        {title && <div className={MENU_SECTION_LABEL_CLASS}>{title}</div>}
        {items.map(({ id, label: text, icon, onSelect, disabled, danger }) => (
          <button
            key={id}
            type="button"
            role="menuitem"
            tabIndex={-1}
            disabled={disabled}
            className={menuItemClassName({ tone: danger ? "danger" : "default" })}
            onClick={() => {
              // Closing first means that `onClose` can't undo what the action sets up, such as
              // another popup.
              onClose();
              onSelect();
            }}
          >
            <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
            <span className="cut">{text}</span>
          </button>
        ))}
      </div>
    </ThemedPortal>
  );
}
