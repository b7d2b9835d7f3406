import { type ComponentProps, type FocusEvent, type MouseEvent, useState } from "react";
import { Icon, Spinner } from "./Icon.tsx";
import type { IconName } from "./iconShapes.ts";

const VARIANT_CLASSES = {
  primary: "primary",
  secondary: "",
  destructive: "danger",
  ghost: "quiet",
  pill: "primary",
  text: "quiet",
  "destructive-pill": "danger",
} as const;

const SIZE_CLASSES = { bar: "", toolbar: "tool", row: "small" } as const;

export type ButtonVariant = keyof typeof VARIANT_CLASSES;
/** 28, 24 and 20 px high. */
type ControlSize = keyof typeof SIZE_CLASSES;

/** For elements that look like a button but are something else, such as the trigger of a native list. */
export function buttonClassName(variant: ButtonVariant = "secondary", size: ControlSize = "bar"): string {
  return `btn ${VARIANT_CLASSES[variant]} ${SIZE_CLASSES[size]}`;
}

interface ButtonProps extends ComponentProps<"button"> {
  readonly variant?: ButtonVariant;
  readonly size?: ControlSize;
  readonly icon?: IconName;
  /** What it was pressed for still runs: it shows a spinner and can't be pressed again. */
  readonly isBusy?: boolean;
}

export function Button({ variant, size, icon, isBusy = false, className = "", children, ...rest }: ButtonProps) {
  const kept = useKeptFocus(rest);
  // Not "disabled", which would take the focus away from who pressed it.
  const busy = isBusy && { "aria-busy": true, "aria-disabled": true, onClick: swallowPress };
  return (
    <button type="button" {...rest} {...kept} {...busy} className={`${buttonClassName(variant, size)} ${className}`}>
      {isBusy ? <Spinner /> : icon && <Icon name={icon} size={14} />}
      {children}
    </button>
  );
}

/** As with a disabled button, what lies around it hears nothing of the press either. */
function swallowPress(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

type KeptProps = Pick<ComponentProps<"button">, "disabled" | "onClick" | "onFocus" | "onBlur">;

/**
 * For a button that greys out when it has done all that it can, such as Undo: the browser takes the focus away from what
 * is disabled, and the next key would go astray. So it can't be pressed, but is disabled only once the focus has gone on.
 */
export function useKeptFocus({ disabled = false, onClick, onFocus, onBlur }: KeptProps) {
  const [hasFocus, setHasFocus] = useState(false);
  const isKept = disabled && hasFocus;
  return {
    disabled: disabled && !hasFocus,
    ...(isKept && { "aria-disabled": true }),
    onClick: isKept ? swallowPress : onClick,
    onFocus(event: FocusEvent<HTMLButtonElement>) {
      setHasFocus(true);
      onFocus?.(event);
    },
    onBlur(event: FocusEvent<HTMLButtonElement>) {
      // What lies above the page, such as a file dialog, gives it back here, and can't to what is disabled.
      if (event.relatedTarget && !isInDialogAbove(event)) setHasFocus(false);
      onBlur?.(event);
    },
  };
}

function isInDialogAbove({ relatedTarget, currentTarget }: FocusEvent): boolean {
  const dialog = relatedTarget?.closest("[aria-modal=true]");
  return dialog != null && !dialog.contains(currentTarget);
}

/** For a button that looks like nothing else, such as a whole row. */
export function BareButton(props: ComponentProps<"button">) {
  return <button type="button" {...props} {...useKeptFocus(props)} />;
}

interface IconButtonProps extends Omit<ComponentProps<"button">, "children"> {
  readonly icon: IconName;
  /** Its name for assistive technology; also its tooltip, unless `title` says more. */
  readonly label: string;
  readonly size?: ControlSize;
}

export function IconButton({ icon, label, title = label, size = "bar", className = "", ...rest }: IconButtonProps) {
  const kept = useKeptFocus(rest);
  return (
    <button
      type="button"
      aria-label={label}
      title={title}
      {...rest}
      {...kept}
      className={`icon-btn ${SIZE_CLASSES[size]} ${className}`}
    >
      <Icon name={icon} size={size === "row" ? 14 : 16} />
    </button>
  );
}
