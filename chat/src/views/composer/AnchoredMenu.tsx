import {
  focusCheckedOrFirstMenuItem,
  handleMenuKeyNavigation,
  MENU_PANEL_CLASS,
  useDismissOnOutsidePress,
  useReturnFocus,
} from "@corvane/page/ui";
import { type ReactNode, useEffect, useRef, useState } from "react";

interface AnchoredMenuProps {
  /** Names the button, and the menu unless that has a name of its own. */
  readonly label: string;
  /** What is chosen now: the name doesn't say it. */
  readonly description?: string;
  readonly menuLabel?: string;
  readonly title?: string;
  /** On which side of the button the menu stands. */
  readonly side: "above" | "below";
  readonly className: string;
  readonly disabled?: boolean;
  /** What the button shows. */
  readonly face: ReactNode;
  /** The menu's rows. */
  readonly children: (close: () => void) => ReactNode;
}

/** A button with a menu that stands beside it in the page. */
export function AnchoredMenu({
  label,
  menuLabel = label,
  description,
  title,
  side,
  className,
  disabled,
  face,
  children,
}: AnchoredMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const close = () => setOpen(false);
  useReturnFocus(isOpen, panel);
  useDismissOnOutsidePress(isOpen, close, [trigger, panel]);
  useEffect(() => {
    if (isOpen) focusCheckedOrFirstMenuItem(panel.current);
  }, [isOpen]);
  return (
    <div className="anchored-menu">
      <button
        ref={trigger}
        type="button"
        aria-label={label}
        aria-description={description}
        title={title}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={disabled}
        className={className}
        onClick={() => setOpen(!isOpen)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown") return;
          event.preventDefault();
          setOpen(true);
        }}
      >
        {face}
      </button>
      {isOpen && (
        <div
          ref={panel}
          role="menu"
          aria-label={menuLabel}
          tabIndex={-1}
          className={`${MENU_PANEL_CLASS} ${side}`}
          onKeyDown={handleMenuKeyNavigation}
        >
          {children(close)}
        </div>
      )}
    </div>
  );
}
