/*
 * Draws a menu row that opens a nested menu beside it, by pointer or by key. Both ways set the
 * same open state, but only the keyboard moves the focus into the submenu, which `focusOnOpen`
 * remembers until the panel is mounted. Leaving with the pointer starts a timer that closes the
 * submenu, and coming back stops it. ArrowRight on the row and ArrowLeft in the submenu lead in
 * and out.
 */
import { type CSSProperties, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Icon } from "../Icon.tsx";
import type { IconName } from "../iconShapes.ts";
import { MENU_ITEM_ICON_CLASS, MENU_PANEL_CLASS, MENU_TRAILING_ICON_CLASS, menuItemClassName } from "./menuClasses.ts";
import { focusFirstMenuItem, handleMenuKeyNavigation } from "./menuItems.ts";

/** How long a submenu waits for the pointer to come back. */
export const SUBMENU_CLOSE_DELAY_MS = 180;

interface MenuSubmenuItemProps {
  readonly icon: IconName;
  readonly label: string;
  /** The submenu's rows. */
  readonly children: ReactNode;
  /** Which of its edges lies at the row. */
  readonly align?: "top" | "bottom";
  /** The submenu's name, when it isn't the row's. */
  readonly submenuLabel?: string;
  readonly testId?: string;
}

export function MenuSubmenuItem(props: MenuSubmenuItemProps) {
  const { icon, label, children, align = "top", submenuLabel = label, testId } = props;
  const [isOpen, setOpen] = useState(false);
  const row = useRef<HTMLButtonElement>(null);
  const submenu = useRef<HTMLDivElement>(null);
  const focusOnOpen = useRef(false);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A timer that is still waiting must not set the state of a row that is gone.
  useEffect(() => () => clearTimeout(closing.current), []);
  useEffect(() => {
    // The panel exists only after the render that opened it, so `enter` can't focus its rows
    // itself.
    if (isOpen && focusOnOpen.current) focusFirstMenuItem(submenu.current);
    // Cleared after every change, so that a later opening by pointer leaves the focus alone.
    focusOnOpen.current = false;
  }, [isOpen]);

  function open() {
    // Back after 100 ms, the pointer finds the timer still running; without this the submenu would
    // close under it at 180 ms.
    clearTimeout(closing.current);
    setOpen(true);
  }
  function enter() {
    // When it is already open, `isOpen` doesn't change and the effect wouldn't run.
    if (isOpen) return focusFirstMenuItem(submenu.current);
    focusOnOpen.current = true;
    open();
  }
  function openWithKey(event: KeyboardEvent) {
    if (event.key !== "ArrowRight") return;
    event.preventDefault();
    // The row lies inside another menu, whose key handler would get the same press.
    event.stopPropagation();
    enter();
  }
  function onSubmenuKeyDown(event: KeyboardEvent<HTMLElement>) {
    // ArrowLeft is taken out before the shared navigation sees the key.
    if (event.key !== "ArrowLeft") return void handleMenuKeyNavigation(event);
    event.preventDefault();
    event.stopPropagation();
    setOpen(false);
    // The focused row disappears with the panel, so the focus goes to the row that stays.
    row.current?.focus();
  }

  return (
    <div
      className="submenu"
      onPointerEnter={open}
      onPointerLeave={() => {
        // The panel lies inside the same element as the row, so moving from one to the other is no
        // leaving unless the pointer crosses a gap between them.
        closing.current = setTimeout(() => setOpen(false), SUBMENU_CLOSE_DELAY_MS);
      }}
    >
      <button
        ref={row}
        type="button"
        role="menuitem"
        tabIndex={-1}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-testid={testId}
        className={menuItemClassName({ active: isOpen })}
        // No pointer has clicked where there is no detail: it was Enter.
        onClick={({ detail }) => (detail === 0 ? enter() : open())}
        onKeyDown={openWithKey}
      >
        <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
        <span className="cut">{label}</span>
        <Icon name="chevron-right" size={14} className={MENU_TRAILING_ICON_CLASS} />
      </button>
      {isOpen && (
        <div
          ref={submenu}
          role="menu"
          aria-label={submenuLabel}
          className={`${MENU_PANEL_CLASS} submenu-panel ${align}`}
          style={{ "--agent-pop-origin": `left ${align}` } as CSSProperties}
          onKeyDown={onSubmenuKeyDown}
        >
          {children}
        </div>
      )}
    </div>
  );
}
