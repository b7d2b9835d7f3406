import { type CSSProperties, type KeyboardEvent, type MouseEventHandler, type PointerEvent, useRef } from "react";

interface RangeSliderProps {
  /** For assistive technology. */
  readonly label: string;
  readonly value: number;
  readonly onChange: (value: number) => void;
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
  readonly onGestureStart?: () => void;
  /** Also when the focus leaves, since the keyboard has no release. */
  readonly onGestureEnd?: () => void;
  readonly onGestureCancel?: () => void;
  readonly onClick?: MouseEventHandler<HTMLSpanElement>;
  /** It stands in something that can be dragged, which then leaves presses on it alone. */
  readonly noDrag?: boolean;
}

/** A drawn slider under an invisible native one, which takes the pointer and the keyboard. */
export function RangeSlider(props: RangeSliderProps) {
  const { label, value, onChange, min = 0, max = 1, step = 0.01, onClick, noDrag } = props;
  const { onGestureStart, onGestureEnd, onGestureCancel } = props;
  const shown = Math.min(max, Math.max(min, value));
  const dragAttribute = noDrag ? { "data-no-drag": "" } : {};
  /** Only a press that began a gesture has captured the pointer. */
  const release = ({ currentTarget, pointerId }: PointerEvent<HTMLInputElement>, then?: () => void) => {
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    currentTarget.releasePointerCapture(pointerId);
    then?.();
  };
  /** After Escape the native slider goes on following the pointer. */
  const drag = useRef<"none" | "held" | "cancelled">("none");
  function cancelOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape" || drag.current !== "held" || !onGestureCancel) return;
    event.preventDefault();
    drag.current = "cancelled";
    onGestureCancel();
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the input inside is what the keyboard reaches.
    // biome-ignore lint/a11y/useKeyWithClickEvents: see above.
    <span
      {...dragAttribute}
      className="slider"
      style={{ "--at": max === min ? 0 : (shown - min) / (max - min) } as CSSProperties}
      onClick={onClick}
    >
      <input
        {...dragAttribute}
        type="range"
        aria-label={label}
        min={min}
        max={max}
        step={step}
        value={shown}
        onChange={({ target }) => drag.current !== "cancelled" && onChange(target.valueAsNumber)}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          drag.current = "held";
          onGestureStart?.();
        }}
        onPointerUp={(event) => release(event, onGestureEnd)}
        onPointerCancel={(event) => release(event, onGestureCancel)}
        onLostPointerCapture={() => {
          drag.current = "none";
        }}
        onKeyDown={cancelOnEscape}
        onBlur={onGestureEnd}
      />
    </span>
  );
}
