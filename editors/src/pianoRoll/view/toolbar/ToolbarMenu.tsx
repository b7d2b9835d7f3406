/*
 * Shows a button that opens a menu in a portal, for actions, a choice of one, or switches. The
 * open state lives here, while what is checked belongs to the caller and comes with the items.
 * Opening moves the focus to the first item, and shared hooks take care of the position, of
 * presses outside and of giving the focus back.
 */
import {
  focusFirstMenuItem,
  handleMenuKeyNavigation,
  Icon,
  MENU_PANEL_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
  ThemedPortal,
  useDismissOnOutsidePress,
  usePopoverPosition,
  useReturnFocus,
} from "@corvane/page/ui";
import { type ReactNode, useEffect, useState } from "react";

export interface ToolbarMenuItem {
  /**
   * Also the React key of the item, so labels must differ within one menu.
   */
  readonly label: string;
  readonly checked?: boolean;
  /**
   * Sets the button's native disabled state, so it can't be clicked or focused, unlike a blocked
   * item.
   */
  readonly disabled?: boolean;
  /** It can still be read, and says by its tooltip why it does nothing. */
  readonly isBlocked?: boolean;
  readonly title?: string;
  readonly onSelect: () => void;
}

interface ToolbarMenuProps {
  readonly label: string;
  readonly title?: string;
  readonly items: readonly ToolbarMenuItem[];
  /** What the button shows. */
  readonly children: ReactNode;
  /** Things to do, one of several, or switches. */
  readonly kind?: "action" | "radio" | "checkbox";
  /** For switches, of which one often wants more than one. */
  readonly keepsOpen?: boolean;
}

const ITEM_ROLES = { action: "menuitem", radio: "menuitemradio", checkbox: "menuitemcheckbox" } as const;

export function ToolbarMenu(props: ToolbarMenuProps) {
  const { label, title, items, children, kind = "checkbox", keepsOpen = false } = props;
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  const { triggerRef, panelRef, top, left, width } = usePopoverPosition(isOpen, 0);
  useReturnFocus(isOpen, panelRef);
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);
  // The panel exists only once the open state has been rendered, so the focus can move no earlier
  // than in an effect.
  useEffect(() => {
    if (isOpen) focusFirstMenuItem(panelRef.current);
  }, [isOpen, panelRef]);
  // The panel is fixed by its right edge and grows to the left. In a window 1000 wide, a left of
  // 700 and a width of 80 give a right of 220, so the panel ends at 780, which is left plus width.
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="pick"
        aria-label={label}
        title={title}
        aria-haspopup="menu"
        data-tools=""
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {children}
        <Icon name="chevron-down" size={12} />
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label={label}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup`}
            style={{ top, right: window.innerWidth - left - width }}
            onKeyDown={handleMenuKeyNavigation}
          >
            {items.map((item) => (
              <button
                key={item.label}
                type="button"
                role={ITEM_ROLES[kind]}
                {...(kind !== "action" && { "aria-checked": Boolean(item.checked) })}
                aria-disabled={item.isBlocked || undefined}
                disabled={item.disabled}
                title={item.title}
                tabIndex={item.isBlocked ? 0 : -1}
                className={menuItemClassName()}
                onClick={() => {
                  // A blocked item can still be clicked, since aria-disabled only announces the
                  // state. Its onSelect is called all the same and must do nothing by itself.
                  if (!keepsOpen) close();
                  item.onSelect();
                }}
              >
                <span className="grow cut">{item.label}</span>
                {item.checked && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
              </button>
            ))}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
