import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useId,
  useLayoutEffect,
  useRef,
} from "react";
import { IconButton } from "../Button.tsx";
import { tabStopsOf, useReturnFocus } from "../menu/popupHooks.ts";
import { useEscapeKey } from "./escape.ts";
import { ThemedPortal } from "./ThemedPortal.tsx";

type ModalLayer = "default" | "elevated" | "confirm" | "overlay";

interface ModalProps extends ComponentProps<"div"> {
  readonly open: boolean;
  readonly onClose: () => void;
  readonly closeOnEscape?: boolean;
  readonly zIndex?: ModalLayer;
}

/** Of the header's description, which screen readers read with the dialog's name. */
const DescriptionId = createContext<string | undefined>(undefined);

/** Covers the window while open. A dialog names itself with `aria-labelledby` and its header's `titleId`. */
export function Modal({ open, ...rest }: ModalProps) {
  return open ? <OpenModal {...rest} /> : null;
}

function OpenModal({
  onClose,
  closeOnEscape = true,
  zIndex = "elevated",
  role = "dialog",
  onKeyDown,
  className = "",
  children,
  ...rest
}: Omit<ModalProps, "open">) {
  const container = useRef<HTMLDivElement>(null);
  const descriptionId = useId();
  useEscapeKey(() => closeOnEscape && onClose(), { modal: true });
  useReturnFocus(true, container);
  useLayoutEffect(() => {
    // What asked for the focus by itself has it already.
    if (!container.current?.contains(document.activeElement)) container.current?.focus({ preventScroll: true });
  }, []);
  return (
    <ThemedPortal>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it has the role that it is given. */}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: every role it is given is a dialog's. */}
      <div
        aria-describedby={descriptionId}
        {...rest}
        ref={container}
        role={role}
        aria-modal="true"
        tabIndex={-1}
        className={`modal ${zIndex} ${className}`}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (event.key === "Tab" && !event.defaultPrevented) keepFocusInside(event);
        }}
      >
        <DescriptionId value={descriptionId}>{children}</DescriptionId>
      </div>
    </ThemedPortal>
  );
}

/** Tab goes round within the dialog: nobody can see what is focused behind it. */
function keepFocusInside(event: KeyboardEvent<HTMLDivElement>) {
  const modal = event.currentTarget;
  const stops = tabStopsOf(modal);
  const from = event.shiftKey ? stops[0] : stops.at(-1);
  const to = event.shiftKey ? stops.at(-1) : stops[0];
  const { activeElement } = document;
  // The keys of a popup that was opened from here arrive here too, but it lies elsewhere on the page.
  if (!modal.contains(event.target as Node)) return;
  if (activeElement !== from && !(event.shiftKey && activeElement === modal) && to) return;
  event.preventDefault();
  to?.focus();
}

export function ModalBackdrop({ onClose }: { onClose?: () => void }) {
  return <div aria-hidden="true" className="modal-backdrop" onClick={onClose} />;
}

/** Centres its panel. Clicks beside the panel reach the backdrop. */
export function ModalViewport({ className = "", ...rest }: ComponentProps<"div">) {
  return <div {...rest} className={`modal-viewport ${className}`} />;
}

const SIZE_CLASSES = {
  xs: "xs",
  sm: "sm",
  md: "",
  lg: "lg",
  xl: "xl",
  "2xl": "two-xl",
  "4xl": "four-xl",
  "5xl": "five-xl",
} as const;

interface ModalPanelLook {
  readonly size?: keyof typeof SIZE_CLASSES;
  readonly surface?: "popover" | "shell" | "chip";
  readonly padded?: boolean;
}

function modalPanelClassName({ size = "md", surface = "popover", padded = true }: ModalPanelLook = {}): string {
  return ["agent-pop-in float dialog", SIZE_CLASSES[size], surface, padded && "padded"].filter(Boolean).join(" ");
}

export function ModalPanel({ size, surface, padded, className = "", ...rest }: ComponentProps<"div"> & ModalPanelLook) {
  return <div {...rest} className={`${modalPanelClassName({ size, surface, padded })} ${className}`} />;
}

interface ModalHeaderProps {
  readonly title: ReactNode;
  readonly titleId?: string;
  readonly description?: ReactNode;
  /** Without it there is no cross. */
  readonly onClose?: () => void;
  readonly closeLabel?: string;
  readonly children?: ReactNode;
}

export function ModalHeader({ title, titleId, description, onClose, closeLabel, children }: ModalHeaderProps) {
  const descriptionId = useContext(DescriptionId);
  return (
    <header className="dialog-header">
      {typeof title === "string" ? <h2 id={titleId}>{title}</h2> : title}
      {typeof description === "string" ? (
        <p id={descriptionId} className="dialog-description">
          {description}
        </p>
      ) : (
        description && (
          <div id={descriptionId} className="dialog-description">
            {description}
          </div>
        )
      )}
      {children}
      {onClose && <ModalCloseButton label={closeLabel} onClick={onClose} className="dialog-close" />}
    </header>
  );
}

export function ModalBody({ className = "", ...rest }: ComponentProps<"div">) {
  return <div {...rest} className={`dialog-body ${className}`} />;
}

export function ModalFooter({ className = "", ...rest }: ComponentProps<"footer">) {
  return <footer {...rest} className={`dialog-footer ${className}`} />;
}

export function ModalCloseButton({ label = "Close", ...rest }: ComponentProps<"button"> & { readonly label?: string }) {
  return <IconButton {...rest} icon="x" label={label} />;
}
