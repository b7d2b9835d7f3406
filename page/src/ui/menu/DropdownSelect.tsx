/*
 * Offers a choice of one value from a list, with optional further actions below it. The trigger
 * shows the current choice and toggles the list, which is mounted in a portal only while open. The
 * component keeps just the open state; the value belongs to the parent, so a choice travels out
 * through `onSelect` and comes back as a prop. Options and actions are drawn by the same `row`
 * function, which closes the list before it runs what was chosen.
 */
import { type ReactNode, useState } from "react";
import { Icon } from "../Icon.tsx";
import { ThemedPortal } from "../modal/ThemedPortal.tsx";
import { MENU_PANEL_CLASS, MENU_SEPARATOR_CLASS, MENU_TRAILING_ICON_CLASS, menuItemClassName } from "./menuClasses.ts";
import { handleMenuKeyNavigation } from "./menuItems.ts";
import { useDismissOnOutsidePress, usePopoverPosition, useReturnFocus } from "./popupHooks.ts";

const MINIMUM_WIDTH_PX = 132;

interface DropdownSelectProps<Value extends string> {
  readonly value: Value;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly onSelect: (value: Value) => void;
  /** For assistive technology. */
  readonly label: string;
  /** What else the list offers, after a line. */
  readonly actions?: readonly { readonly label: string; readonly onSelect: () => void }[];
}

export function DropdownSelect<Value extends string>(props: DropdownSelectProps<Value>) {
  // Without `actions` the empty default leaves out the dividing line, too.
  const { value, options, onSelect, label, actions = [] } = props;
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  // `top` also limits the height of the panel: in a window 800 pixels high, a `top` of 300 leaves
  // 800 - 300 - 10 = 490 pixels, and a longer list scrolls.
  const { triggerRef, panelRef, top, left, width } = usePopoverPosition(isOpen, MINIMUM_WIDTH_PX);
  useReturnFocus(isOpen, panelRef);
  // The trigger counts as inside. If a press on it closed the list, the click that follows would
  // open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);

  // `key` has to be unique among its siblings in one array: options pass their value, actions
  // their label. Actions are never marked as selected.
  const row = (key: string, text: string, isSelected: boolean, choose: () => void): ReactNode => (
    <button
      key={key}
      type="button"
      role="option"
      tabIndex={-1}
      aria-selected={isSelected}
      className={menuItemClassName({ active: isSelected })}
      onClick={() => {
        close();
        choose();
      }}
    >
      <span className="cut">{text}</span>
      {isSelected && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
    </button>
  );

  // A value that no option has is shown as it stands.
  const shown = options.find((option) => option.value === value)?.label ?? value;
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        aria-label={`${label}: ${shown}`}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        className="pick"
        onClick={() => setOpen(!isOpen)}
      >
        <b className="cut">{shown}</b>
        <Icon name="chevron-down" size={12} />
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="listbox"
            aria-label={label}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup scroll`}
            style={{ top, left, minWidth: width, maxHeight: `calc(100vh - ${top}px - 10px)` }}
            onKeyDown={handleMenuKeyNavigation}
          >
            {options.map((option) =>
              row(option.value, option.label, option.value === value, () => {
                // Choosing the current value again only closes the list, so the parent hears of
                // real changes alone.
                if (option.value !== value) onSelect(option.value);
              }),
            )}
            {actions.length > 0 && <hr className={MENU_SEPARATOR_CLASS} />}
            {actions.map((action) => row(action.label, action.label, false, action.onSelect))}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
