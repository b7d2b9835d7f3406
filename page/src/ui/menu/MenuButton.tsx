/*
 * Turns an icon into a button that opens a short menu of actions. Whether it is open is the
 * component's own state, and the panel is mounted in a portal only for that time. The popover hook
 * ties trigger and panel together by their refs and yields the position, which is then shifted to
 * the left. Choosing an item closes the menu and then runs the item's action.
 */
import { type ReactNode, useState } from "react";
import { ThemedPortal } from "../modal/ThemedPortal.tsx";
import { MENU_PANEL_CLASS, menuItemClassName } from "./menuClasses.ts";
import { handleMenuKeyNavigation } from "./menuItems.ts";
import { useDismissOnOutsidePress, usePopoverPosition, useReturnFocus } from "./popupHooks.ts";

const MINIMUM_WIDTH_PX = 160;
/** The panel reaches to the left, since the button stands at the right end of its row. */
const PANEL_SHIFT_PX = 132;
/**
 * The least distance from the left edge of the window, which wins over the shift: a `left` of 500
 * puts the panel at 368, but a `left` of 100 would give -32 and becomes 8.
 */
const WINDOW_MARGIN_PX = 8;

interface MenuButtonProps {
  /** For assistive technology. */
  readonly label: string;
  /**
   * The label is also the React key, so no two items of one menu may share it.
   */
  readonly items: readonly { readonly label: string; readonly onSelect: () => void }[];
  /** What the button shows: an icon. */
  readonly children: ReactNode;
}

export function MenuButton({ label, items, children }: MenuButtonProps) {
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  const { triggerRef, panelRef, top, left } = usePopoverPosition(isOpen, MINIMUM_WIDTH_PX);
  useReturnFocus(isOpen, panelRef);
  // Both refs are needed: a press on the trigger that counted as outside would close the menu just
  // before the click toggles it open again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        aria-label={label}
        title={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        className="icon-btn menu-button"
        onClick={() => setOpen(!isOpen)}
      >
        {children}
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label={label}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup`}
            style={{ top, left: Math.max(WINDOW_MARGIN_PX, left - PANEL_SHIFT_PX), minWidth: MINIMUM_WIDTH_PX }}
            onKeyDown={handleMenuKeyNavigation}
          >
            {items.map((item) => (
              <button
                key={item.label}
                type="button"
                role="menuitem"
                tabIndex={-1}
                className={menuItemClassName()}
                onClick={() => {
                  // `close` comes first, so the menu is already on its way out when the action
                  // opens something else.
                  close();
                  item.onSelect();
                }}
              >
                <span className="cut">{item.label}</span>
              </button>
            ))}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
