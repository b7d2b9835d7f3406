import "./scroll.css";
import type { CSSProperties, KeyboardEvent } from "react";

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

/** Of the whole range. The pointer's steps are finer than what a zoom is rounded to: by keys, they would lead nowhere. */
const KEY_STEP = 1 / 20;
const KEYS: Readonly<Record<string, number>> = { ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1 };

/** A drawn slider under an invisible native one, which takes the pointer and the keyboard. */
export function ZoomSlider(props: ZoomSliderProps) {
  const { axis, min, max, step, value, onChange, label, length, crossSize, thumbSize = 8, disabled = false } = props;
  const shown = Math.min(max, Math.max(min, value));
  const share = max > min ? (shown - min) / (max - min) : 0;
  const at = TRACK_INSET_PX + (axis === "vertical" ? 1 - share : share) * (length - 2 * TRACK_INSET_PX);
  const [width, height] = axis === "horizontal" ? [length, crossSize] : [crossSize, length];
  const measures = { "--at": `${at}px`, "--thumb": `${thumbSize}px`, "--length": `${length}px`, width, height };
  function onKeyDown(event: KeyboardEvent) {
    const direction = KEYS[event.key];
    if (direction === undefined) return;
    event.preventDefault();
    onChange(Math.min(max, Math.max(min, shown + direction * KEY_STEP * (max - min))));
  }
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
        onKeyDown={onKeyDown}
      />
    </span>
  );
}
