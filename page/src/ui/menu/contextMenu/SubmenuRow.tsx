/*
 * Draws a row that opens a submenu, and the submenu itself while the shared state names this item.
 * Hovering shows it without moving the focus, while a click or ArrowRight also sends the focus
 * inside. A disabled row still opens under the pointer, but neither click nor key does anything.
 */
import { type KeyboardEvent, useRef } from "react";
import { menuItemClassName } from "../menuClasses.ts";
import { type ContextMenuRowProps, describeContextMenuItem, RowContent } from "./ContextMenuRow.tsx";
import { ContextSubmenu } from "./ContextSubmenu.tsx";
import type { OpenSubmenu } from "./useOpenSubmenu.ts";

interface SubmenuRowProps extends ContextMenuRowProps {
  readonly submenus: OpenSubmenu;
}

export function SubmenuRow({ item, hasIcons, onSelect, submenus }: SubmenuRowProps) {
  const row = useRef<HTMLButtonElement>(null);
  const isOpen = submenus.open?.id === item.id;
  const onPointerMove = () => submenus.show(item.id);

  function openWithKey(event: KeyboardEvent) {
    if (event.key !== "ArrowRight" || item.disabled) return;
    event.preventDefault();
    event.stopPropagation();
    submenus.show(item.id, { takesFocus: true });
  }

  // The submenu is the button's sibling, not its child: React passes events of a portal on to its
  // parents, so a click or ArrowRight inside would otherwise reach the row's own handlers.
  return (
    <>
      <button
        {...describeContextMenuItem(item)}
        ref={row}
        onPointerMove={onPointerMove}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        className={menuItemClassName({ tone: item.danger ? "danger" : "default", active: isOpen })}
        onClick={({ detail }) => {
          if (item.disabled) return;
          // The order matters for a pointer click. This call asks for the focus but stops
          // following the pointer; the second one follows it again and, as the id is the same,
          // keeps takesFocus as it is. The other way round, the submenu wouldn't close when the
          // pointer leaves.
          submenus.show(item.id, { takesFocus: true });
          // No pointer has clicked where there is no detail: it was Enter.
          if (detail > 0) onPointerMove();
        }}
        onKeyDown={openWithKey}
      >
        <RowContent item={item} hasIcons={hasIcons} />
      </button>
      {isOpen && (
        <ContextSubmenu
          onPointerMove={onPointerMove}
          label={item.label}
          items={item.submenu ?? []}
          parent={row}
          takesFocus={submenus.open?.takesFocus === true}
          onSelect={onSelect}
          onClose={submenus.hide}
        />
      )}
    </>
  );
}
