/*
 * Shows the chosen option on a button and, while open, the whole list in a portal beside it. The
 * parent owns the value; the state here is only whether the list is open and which row is
 * highlighted. Opening puts the highlight on the chosen row, arrow keys and pointer movement shift
 * it, and Enter or a click ends in `choose`, which closes the list before it reports a changed
 * value.
 */
import "./values.css";
import { type CSSProperties, type KeyboardEvent, useId, useState } from "react";
import { isGoingByTab } from "../../keyboard/index.ts";
import { useKeptFocus } from "../Button.tsx";
import { Icon } from "../Icon.tsx";
import { MENU_PANEL_CLASS, MENU_TRAILING_ICON_CLASS, menuItemClassName } from "../menu/menuClasses.ts";
import { useDismissOnOutsidePress, usePopoverPosition } from "../menu/popupHooks.ts";
import { ThemedPortal } from "../modal/ThemedPortal.tsx";

const MINIMUM_WIDTH_PX = 112;

export interface RackDropdownProps<Value extends string | number> {
  readonly label: string;
  readonly value: Value;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  /**
   * When false, or when there are no options, the button is disabled.
   */
  readonly enabled: boolean;
  readonly accent: string;
  readonly ariaLabel: string;
  readonly title?: string;
  readonly automationActive?: boolean;
  readonly onChange: (value: Value) => void;
}

/** A parameter of the rack that is one of several, beside those that are numbers. */
export function RackDropdown<Value extends string | number>(props: RackDropdownProps<Value>) {
  const { label, value, options, enabled, accent, ariaLabel, automationActive = false, onChange } = props;
  const [isOpen, setOpen] = useState(false);
  // The highlighted row, which is not yet the choice. Row ids and `aria-activedescendant` are
  // built from the same index, so they must keep the same form.
  const [activeIndex, setActiveIndex] = useState(0);
  const { triggerRef, panelRef, top, left, width } = usePopoverPosition(isOpen, MINIMUM_WIDTH_PX);
  const id = useId();
  // The button is named beside the panel because its own click closes the list: if a press on it
  // counted as outside, the list would close and the click would open it again.
  useDismissOnOutsidePress(isOpen, closeAndRestoreFocus, [triggerRef, panelRef]);

  // A value that matches no option gives -1, which becomes 0: the button then shows the first
  // label, though no row has the check mark.
  const currentIndex = Math.max(
    0,
    options.findIndex((option) => option.value === value),
  );
  function open() {
    setActiveIndex(currentIndex);
    setOpen(true);
  }
  // Focus inside the list would be lost when its rows are removed, so it returns to the button,
  // without scrolling the page there.
  function closeAndRestoreFocus() {
    setOpen(false);
    triggerRef.current?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  }
  // Choosing the present value again only closes the list. An index past the end does the same.
  function choose(index: number) {
    const option = options[index];
    closeAndRestoreFocus();
    if (option && option.value !== value) onChange(option.value);
  }
  function onButtonKey(event: KeyboardEvent) {
    // Enter and Space need no case here, since a native button turns them into a click.
    if (isOpen || (event.key !== "ArrowDown" && event.key !== "ArrowUp")) return;
    event.preventDefault();
    open();
  }
  function onListKey(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step && event.key !== "Enter") return;
    event.preventDefault();
    // React events pass through a portal to the component's React parents, so handlers around the
    // dropdown would otherwise act on the same key.
    event.stopPropagation();
    // Stops at the ends without wrapping: of four options, ArrowDown on index 3 stays at 3.
    if (step) setActiveIndex(Math.min(options.length - 1, Math.max(0, activeIndex + step)));
    else choose(activeIndex);
  }

  const isDisabled = !enabled || options.length === 0;
  const kept = useKeptFocus({ disabled: isDisabled, onClick: isOpen ? closeAndRestoreFocus : open });

  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        {...kept}
        title={props.title}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-label={`${ariaLabel} ${options[currentIndex]?.label ?? ""}`.trim()}
        aria-description={automationActive ? "Automation active" : undefined}
        className={`scrub choice ring-in ${automationActive ? "automated" : ""}`}
        style={{ "--accent": accent } as CSSProperties}
        onKeyDown={isDisabled ? undefined : onButtonKey}
      >
        <span className="caption cut">{label}</span>{" "}
        <span className="value">
          <span className="cut">{options[currentIndex]?.label}</span>
          <Icon name="chevron-down" size={12} />
        </span>
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="listbox"
            tabIndex={-1}
            aria-label={ariaLabel}
            aria-activedescendant={`${id}${activeIndex}`}
            className={`${MENU_PANEL_CLASS} popup scroll`}
            style={{ top, left, minWidth: width, maxHeight: `calc(100vh - ${top}px - 10px)` }}
            onKeyDown={onListKey}
          >
            {options.map((option, index) => (
              <button
                key={option.value}
                id={`${id}${index}`}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={option.value === value}
                className={menuItemClassName({ active: index === activeIndex })}
                // Not when the list opens below a pointer that rests: the keyboard has the highlight then.
                onPointerMove={({ movementX, movementY }) => (movementX || movementY) && setActiveIndex(index)}
                onClick={() => choose(index)}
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
