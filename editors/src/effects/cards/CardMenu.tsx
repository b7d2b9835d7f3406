/*
 * Shows a button that toggles a list of choices, which is drawn through a portal and so isn't
 * clipped by the card. The caller owns the chosen value: a pick closes the list and goes out
 * through `onSelect`, and the check mark moves only when a new `value` comes in. The open state is
 * kept here and drives the hooks for position, focus and outside presses.
 */
import {
  handleMenuKeyNavigation,
  Icon,
  MENU_PANEL_CLASS,
  MENU_SECTION_LABEL_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
  POPUP_GAP_PX,
  ThemedPortal,
  useDismissOnOutsidePress,
  usePopoverPosition,
  useReturnFocus,
} from "@corvane/page/ui";
import { type ComponentProps, type CSSProperties, useState } from "react";

const ROW_PX = 28;
const PADDING_PX = 8;
/** From the window's edges. */
const MARGIN_PX = 8;

interface CardMenuProps<Value extends string> extends Omit<ComponentProps<"button">, "value" | "onSelect"> {
  readonly value: Value;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly onSelect: (value: Value) => void;
  readonly listLabel: string;
  readonly heading?: string;
  readonly accent?: string;
  /** A list above its trigger that names a width ends where the trigger ends; any other is as wide as the trigger. */
  readonly placement: "below" | "above";
  readonly width?: number;
}

/** A button in the head of a card that opens a list of choices. The rest of its properties are the button's. */
export function CardMenu<Value extends string>(props: CardMenuProps<Value>) {
  // What remains in `trigger` is spread before the menu's own ref, type, ARIA state and `onClick`,
  // so a caller can't override those.
  const { value, options, onSelect, listLabel, heading, accent, placement, width, ...trigger } = props;
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  const { triggerRef, panelRef, ...below } = usePopoverPosition(isOpen, 0);
  useReturnFocus(isOpen, panelRef);
  // The trigger is listed with the panel: if a press on it counted as outside, the list would
  // close and the click that follows would open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);

  // Reckoned rather than measured, since a list above needs its height before it is in the page:
  // two options and a heading give 3 * 28 + 8 = 92. The rows must really be that high.
  const height = (options.length + (heading ? 1 : 0)) * ROW_PX + PADDING_PX;
  function place(): CSSProperties {
    const box = triggerRef.current?.getBoundingClientRect();
    if (!box) return below;
    const top = placement === "below" ? below.top : box.top - POPUP_GAP_PX - height;
    // With a trigger that ends at 400 and a width of 144, the list starts at 256; near the left
    // edge it stops at the margin.
    const left = width === undefined ? below.left : Math.max(MARGIN_PX, box.right - width);
    return { top: Math.max(MARGIN_PX, top), left, width: width ?? below.width };
  }

  return (
    <>
      <button
        {...trigger}
        ref={triggerRef}
        type="button"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="listbox"
            tabIndex={-1}
            aria-label={listLabel}
            className={`${MENU_PANEL_CLASS} popup card-menu ${placement}`}
            style={place()}
            onKeyDown={handleMenuKeyNavigation}
          >
            {heading && <div className={MENU_SECTION_LABEL_CLASS}>{heading}</div>}
            {options.map((option) => (
              <button
                key={option.value}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={option.value === value}
                className={menuItemClassName()}
                onClick={() => {
                  close();
                  onSelect(option.value);
                }}
              >
                <span className="cut">{option.label}</span>
                {option.value === value && (
                  <span className={MENU_TRAILING_ICON_CLASS} style={{ color: accent }}>
                    <Icon name="check" size={14} />
                  </span>
                )}
              </button>
            ))}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
