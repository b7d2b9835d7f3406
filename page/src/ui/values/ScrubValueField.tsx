import type { CSSProperties, KeyboardEvent } from "react";
import type { GesturePress } from "../gesture.ts";
import { clamp01 } from "./clamp01.ts";
import { rangeMarkGeometry } from "./curves/controlScale.ts";
import { ExactEntry } from "./ExactEntry.tsx";
import { DEAD_ZONE_PX, type FollowPointer, fullTravelPx, useValueControl, wheelTravel } from "./useValueControl.ts";
import { ValueWithUnit } from "./ValueWithUnit.tsx";

export interface ScrubValueFieldProps {
  /** From 0 to 1. The caller knows what it stands for. */
  readonly value: number;
  readonly valueLabel: string;
  /** The number that the label shows, with the range in which it can be typed. */
  readonly numericValue?: number;
  readonly numericMin?: number;
  readonly numericMax?: number;
  readonly numericStep?: number;
  /** Where a double click takes the value, unless there is `onReset`. */
  readonly defaultValue?: number;
  readonly enabled: boolean;
  readonly accent: string;
  readonly label: string;
  readonly ariaLabel: string;
  /** In place of its name and value. */
  readonly title?: string;
  readonly automationActive?: boolean;
  readonly onChange: (value: number) => void;
  /** Takes a typed number in its own range. Without it the number counts as a position. */
  readonly onExactValue?: (value: number) => void;
  readonly onReset?: () => void;
  readonly onDragStart?: (value: number) => void;
  readonly onDragEnd?: (value: number) => void;
  readonly onDragCancel?: () => void;
}

/** A parameter of the rack: its name over its value over its range. */
export function ScrubValueField(props: ScrubValueFieldProps) {
  const { valueLabel, enabled, accent, label, ariaLabel, automationActive = false } = props;
  const { defaultValue, onExactValue, onReset, onDragEnd, onDragCancel } = props;
  const value = clamp01(props.value);
  const { numericValue = value, numericMin = 0, numericMax = 1, numericStep = 0.01 } = props;

  const { isDragging, entry, edit, elementProps } = useValueControl({
    value,
    reading: {
      role: "slider",
      label: ariaLabel,
      min: numericMin,
      max: numericMax,
      now: numericValue,
      text: valueLabel,
    },
    isEnabled: enabled,
    canType: true,
    startDrag: (press) => followScrub(press, value),
    valueAfterWheel: (event) => clamp01(value + wheelTravel(event)),
    valueAfterKey: (event) => scrubKey(event, value, numericStep / (numericMax - numericMin)),
    onChange: props.onChange,
    onDragStart: props.onDragStart,
    onDragEnd,
    onDragCancel: onDragCancel ? () => onDragCancel() : takeBack,
  });

  /** Nobody else puts back what a cancelled drag has changed until then. */
  function takeBack(startValue: number) {
    props.onChange(startValue);
    onDragEnd?.(startValue);
  }
  function reset() {
    if (!enabled) return;
    entry.close();
    if (onReset) onReset();
    else if (defaultValue !== undefined) edit(clamp01(defaultValue));
  }

  // A range with zero inside fills from there.
  const from = rangeMarkGeometry(numericMin, numericMin, numericMax)?.width ?? 0;
  const state = [isDragging && "dragging", entry.isOpen && "typing", automationActive && "automated"];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its role is among the properties.
    <div
      {...elementProps}
      aria-description={automationActive ? "Automation active" : undefined}
      title={props.title ?? `${ariaLabel}: ${valueLabel}`}
      className={["scrub ring-in", ...state].filter(Boolean).join(" ")}
      style={{ "--accent": accent, "--at": value, "--from": from } as CSSProperties}
      onDoubleClick={reset}
    >
      <span className="caption cut">{label}</span>
      {entry.isOpen ? (
        <ExactEntry
          label={ariaLabel}
          value={numericValue}
          min={numericMin}
          max={numericMax}
          step={numericStep}
          text={valueLabel}
          onClose={entry.close}
          onCommit={(typed) => (onExactValue ? onExactValue(typed) : edit(clamp01(typed)))}
        />
      ) : (
        <>
          <ValueWithUnit text={valueLabel} />
          <i className="range" />
        </>
      )}
    </div>
  );
}

/** Counts the whole distance from the press, also what it took to become a drag. */
export function followScrub({ clientY: startY }: Pick<GesturePress, "clientY">, start: number): FollowPointer {
  let hasMoved = false;
  return (point) => {
    const up = startY - point.clientY;
    hasMoved ||= Math.abs(up) > DEAD_ZONE_PX;
    return hasMoved ? clamp01(start + up / fullTravelPx(point)) : undefined;
  };
}

const UP_KEYS = ["ArrowUp", "ArrowRight"];
const DOWN_KEYS = ["ArrowDown", "ArrowLeft"];

/** A value of few steps would round what is less than one of them back to where it was. */
function scrubKey({ key, shiftKey }: KeyboardEvent, value: number, leastStep: number): number | undefined {
  const step = Math.max(leastStep, shiftKey ? 0.01 : 0.05);
  if (UP_KEYS.includes(key)) return clamp01(value + step);
  if (DOWN_KEYS.includes(key)) return clamp01(value - step);
  if (key === "PageUp") return clamp01(value + Math.max(leastStep, 0.1));
  if (key === "PageDown") return clamp01(value - Math.max(leastStep, 0.1));
  if (key === "Home") return 0;
  return key === "End" ? 1 : undefined;
}
