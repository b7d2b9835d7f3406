import "./models.css";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Icon } from "../../ui/Icon.tsx";
import { MENU_PANEL_CLASS } from "../../ui/menu/menuClasses.ts";
import { useDismissOnOutsidePress, useMenuPanelKeyboard } from "../../ui/menu/popupHooks.ts";
import { ThemedPortal } from "../../ui/modal/ThemedPortal.tsx";
import { useAnchoredPopupPosition } from "../../ui/values/anchoredPopup.ts";

const PANEL_HEIGHT_PX = 280;

interface PickerButtonProps {
  /** For assistive technology. */
  readonly label: string;
  /** What the button shows: the value. */
  readonly text: string;
  /** A menu chooses one; a group holds boxes to check. */
  readonly role: "menu" | "group";
  readonly panelLabel?: string;
  readonly disabled?: boolean;
  /** Of the view that places it; the panel gets it with "-panel" behind. */
  readonly className: string;
  readonly children: (closeAndRestoreFocus: () => void) => ReactNode;
}

/** A button that opens a list below it, or above it where there is more room. */
export function PickerButton(props: PickerButtonProps) {
  const { label, text, role, panelLabel = label, disabled, className, children } = props;
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const { position } = useAnchoredPopupPosition(isOpen, trigger, panel);
  const close = () => setOpen(false);
  useDismissOnOutsidePress(isOpen, close, [trigger, panel]);
  const { onKeyDown, closeAndRestoreFocus } = useMenuPanelKeyboard({
    isOpen,
    panelRef: panel,
    triggerRef: trigger,
    onClose: close,
  });

  useEffect(() => {
    if (!isOpen) return undefined;
    // A group has no menu items, but boxes.
    panel.current?.querySelector("input")?.focus({ preventScroll: true });
    const onFocus = ({ target }: FocusEvent) => {
      const isInside = [trigger, panel].some(({ current }) => current?.contains(target as Node));
      if (!isInside) setOpen(false);
    };
    document.addEventListener("focusin", onFocus);
    return () => document.removeEventListener("focusin", onFocus);
  }, [isOpen]);

  return (
    <>
      <button
        ref={trigger}
        type="button"
        aria-label={`${label}: ${text}`}
        aria-haspopup={role === "menu" ? "menu" : undefined}
        aria-expanded={isOpen}
        disabled={disabled}
        className={`btn picker ${className}`}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="cut">{text}</span>
        <Icon name="chevron-down" size={12} className="after" />
      </button>
      {isOpen && (
        <ThemedPortal>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: it has the role that it is given. */}
          {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a name. */}
          <div
            ref={panel}
            role={role}
            aria-label={panelLabel}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup scroll ${className}-panel`}
            style={{ top: position.top, left: position.left, maxHeight: Math.min(PANEL_HEIGHT_PX, position.maxHeight) }}
            onKeyDown={onKeyDown}
          >
            {children(closeAndRestoreFocus)}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
