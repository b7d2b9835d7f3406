import "./scroll.css";
import type { CSSProperties } from "react";

interface ZoomSliderProps {
  readonly axis: "horizontal" | "vertical";
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly value: number;
  readonly onChange: (value: number) => void;
  /** For assistive technology. */
  readonly label: string;
  /** These in pixels. */
  readonly length: number;
  readonly crossSize: number;
  readonly thumbSize?: number;
  readonly disabled?: boolean;
}

const TRACK_INSET_PX = 6;

/** A drawn slider under an invisible native one, which takes the pointer and the keyboard. */
export function ZoomSlider(props: ZoomSliderProps) {
  const { axis, min, max, step, value, onChange, label, length, crossSize, thumbSize = 8, disabled = false } = props;
  const shown = Math.min(max, Math.max(min, value));
  const share = max > min ? (shown - min) / (max - min) : 0;
  const at = TRACK_INSET_PX + (axis === "vertical" ? 1 - share : share) * (length - 2 * TRACK_INSET_PX);
  const [width, height] = axis === "horizontal" ? [length, crossSize] : [crossSize, length];
  const measures = { "--at": `${at}px`, "--thumb": `${thumbSize}px`, "--length": `${length}px`, width, height };
  return (
    <span className={`zoom-slider ${axis}`} style={measures as CSSProperties}>
      <input
        type="range"
        aria-label={label}
        aria-orientation={axis}
        min={min}
        max={max}
        step={step}
        value={shown}
        disabled={disabled}
        onChange={(event) => onChange(event.target.valueAsNumber)}
      />
    </span>
  );
}
