import type { CSSProperties, KeyboardEventHandler, PointerEventHandler } from "react";

/** The thickness of every separator. Layouts add it to their widths. */
export const RESIZE_SEPARATOR_SIZE = 8;

interface ResizeSeparatorProps {
  /** For assistive technology. */
  readonly label: string;
  /** A vertical one parts left from right. */
  readonly orientation: "vertical" | "horizontal";
  readonly isDragging: boolean;
  readonly disabled?: boolean;
  readonly onPointerDown: PointerEventHandler<HTMLDivElement>;
  readonly onKeyDown?: KeyboardEventHandler<HTMLDivElement>;
  /** The size that it sets. Only with it can the keyboard reach the separator. */
  readonly value?: { readonly now: number; readonly min: number; readonly max: number };
  readonly hairline?: "start" | "center" | "end" | "none";
}

/** The gap between two panels, as a handle. The view that owns the panels does the dragging. */
export function ResizeSeparator(props: ResizeSeparatorProps) {
  const {
    label,
    orientation,
    isDragging,
    disabled = false,
    onPointerDown,
    onKeyDown,
    value,
    hairline = "center",
  } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line can't be dragged.
    <div
      role="separator"
      // Who gives a panel more room goes on with what is chosen.
      data-tools=""
      aria-label={label}
      aria-orientation={orientation}
      aria-disabled={disabled}
      aria-valuenow={value?.now}
      aria-valuemin={value?.min}
      aria-valuemax={value?.max}
      tabIndex={value && !disabled ? 0 : undefined}
      className={`separator ${orientation} ${isDragging ? "dragging" : ""}`}
      style={{ "--separator-size": `${RESIZE_SEPARATOR_SIZE}px` } as CSSProperties}
      onPointerDown={disabled ? undefined : onPointerDown}
      onKeyDown={disabled ? undefined : onKeyDown}
    >
      {(hairline !== "none" || isDragging) && <i className={`hairline ${hairline}`} />}
    </div>
  );
}
