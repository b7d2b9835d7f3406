/*
 * Shows the button for more actions on a user's preset and, while open, a menu in a portal. The
 * open state lives here, but the parent is told of each change through onOpenChange, so opening
 * and closing have to go through show. Choosing an entry closes the menu before its action runs.
 */
import {
  handleMenuKeyNavigation,
  Icon,
  MENU_PANEL_CLASS,
  MENU_SEPARATOR_CLASS,
  menuItemClassName,
  ThemedPortal,
  useDismissOnOutsidePress,
  usePopoverPosition,
  useReturnFocus,
} from "@corvane/page/ui";
import { useState } from "react";
import { preventDefault } from "./InstrumentOptionRow.tsx";

/**
 * Serves for the placing as well as for the menu's minimum width, so the two have to stay equal.
 */
const MENU_WIDTH_PX = 168;
const BUTTON_WIDTH_PX = 20;
/**
 * Lines up the right edges of menu and button, but keeps this distance from the window's left
 * edge: a left of 700 gives 700 + 20 - 168 = 552, while 100 would give -48 and becomes 8.
 */
const WINDOW_MARGIN_PX = 8;

interface UserPresetActionsMenuProps {
  readonly presetName: string;
  readonly disabled: boolean;
  readonly tabIndex: number;
  readonly onRename: () => void;
  readonly onDuplicate: () => void;
  readonly onExport: () => void;
  readonly onDelete: () => void;
  readonly onOpenChange: (isOpen: boolean) => void;
}

export function UserPresetActionsMenu(props: UserPresetActionsMenuProps) {
  const { presetName, disabled, tabIndex, onOpenChange } = props;
  const [isOpen, setOpen] = useState(false);
  const { triggerRef, panelRef, top, left } = usePopoverPosition(isOpen, MENU_WIDTH_PX);
  useReturnFocus(isOpen, panelRef);
  // The trigger counts as inside. Otherwise pressing it would close the open menu and the click
  // that follows would open it again.
  useDismissOnOutsidePress(isOpen, () => show(false), [triggerRef, panelRef]);

  function show(isShown: boolean) {
    setOpen(isShown);
    onOpenChange(isShown);
  }
  const item = (label: string, act: () => void, tone?: "danger") => (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      className={menuItemClassName({ tone })}
      onClick={() => {
        show(false);
        act();
      }}
    >
      {label}
    </button>
  );
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        title="More actions"
        aria-label={`More actions for ${presetName}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        tabIndex={tabIndex}
        className="icon-btn small"
        onMouseDown={preventDefault}
        onClick={() => show(!isOpen)}
      >
        <Icon name="ellipsis" size={14} />
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label={`Actions for ${presetName}`}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup`}
            style={{
              top,
              left: Math.max(WINDOW_MARGIN_PX, left + BUTTON_WIDTH_PX - MENU_WIDTH_PX),
              minWidth: MENU_WIDTH_PX,
            }}
            onKeyDown={handleMenuKeyNavigation}
          >
            {item("Rename", props.onRename)}
            {item("Duplicate", props.onDuplicate)}
            {item("Export", props.onExport)}
            <hr className={MENU_SEPARATOR_CLASS} />
            {item("Delete", props.onDelete, "danger")}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
