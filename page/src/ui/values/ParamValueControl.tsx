import "./values.css";
import { useState } from "react";
import { type ControlScale, resolveControlScale } from "./curves/controlScale.ts";
import { ExactEntry } from "./ExactEntry.tsx";
import { useDeviceEditDragHandlers } from "./editGesture.ts";
import { clampToRange, createParamWheel, followParam, type ParamRange, paramAfterKey } from "./paramValue.ts";
import { RangeMark } from "./RangeMark.tsx";
import { useValueControl } from "./useValueControl.ts";
import { splitTrailingUnit, ValueWithUnit } from "./ValueWithUnit.tsx";

export interface ParamValueControlProps {
  readonly label: string;
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly format: (value: number) => string;
  /** Reads what is typed, where the format gives names instead of numbers. */
  readonly read?: (typed: string) => number | null;
  readonly onChange: (value: number) => void;
  /** Who gives one of these two brackets the edit himself; otherwise it belongs to the track's gesture. */
  readonly onDragStart?: (value: number) => void;
  readonly onDragEnd?: (value: number) => void;
  readonly onDragCancel?: () => void;
  readonly enabled?: boolean;
  readonly step?: number;
  readonly coarseStep?: number;
  readonly scale?: ControlScale | "linear" | "log";
  /** Only whole steps. */
  readonly snapToStep?: boolean;
  readonly textEntryDisabled?: boolean;
  readonly centered?: boolean;
  /** Its name over its value, as the rack's parameters have it, not in one line. */
  readonly stacked?: boolean;
  /** As wide as its text, not as its cell. */
  readonly fitContent?: boolean;
  readonly rangeMark?: boolean;
  /** For assistive technology, where the label is too short. */
  readonly ariaLabel?: string;
  readonly title?: string;
  readonly testId?: string;
}

/** A parameter of an instrument in one line: drag it up and down, scroll, step or type it. */
export function ParamValueControl(props: ParamValueControlProps) {
  const { label, min, max, format, enabled = true, step, coarseStep, snapToStep = false } = props;
  const { textEntryDisabled = false, centered = false, stacked = false, fitContent = false, ariaLabel = label } = props;
  const value = clampToRange(props.value, { min, max });
  const text = format(value);
  const range: ParamRange = {
    min,
    max,
    scale: resolveControlScale(props.scale, min, max),
    fineStep: step ?? (max - min) / 100,
    coarseStep: coarseStep ?? (max - min) / 20,
    snapStep: snapToStep ? (step ?? 1) : undefined,
  };

  const [turnWheel] = useState(createParamWheel);
  const { isDragging, entry, edit, elementProps } = useValueControl({
    value,
    reading: { role: "spinbutton", label: ariaLabel, min, max, now: value, text },
    isEnabled: enabled,
    canType: !textEntryDisabled,
    startDrag: (press) => followParam(press, value, range),
    valueAfterWheel: (event) => turnWheel(event, value, range),
    valueAfterKey: (event) => paramAfterKey(event, value, range),
    onChange: props.onChange,
    ...useDeviceEditDragHandlers(props),
  });

  const look = stacked ? "scrub" : "param";
  const state = [centered && "centered", fitContent && "fit", isDragging && "dragging", entry.isOpen && "typing"];
  return (
    <div
      {...elementProps}
      title={props.title}
      data-testid={props.testId}
      className={[look, "ring-in", ...state].filter(Boolean).join(" ")}
    >
      <span className="caption">{label}</span>
      {entry.isOpen ? (
        <ExactEntry
          label={ariaLabel}
          value={value}
          min={min}
          max={max}
          step={step ?? (max - min <= 1 ? 0.01 : 1)}
          text={text}
          read={props.read}
          onClose={entry.close}
          onCommit={edit}
        />
      ) : (
        <ValueWithUnit text={text} split={splitTrailingUnit} />
      )}
      {props.rangeMark && <RangeMark value={value} min={min} max={max} label={label} active={isDragging} />}
    </div>
  );
}
