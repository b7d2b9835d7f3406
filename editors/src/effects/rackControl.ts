// Lets the value of a rack control be typed and reset, each as one whole gesture.
import type { ScrubValueFieldProps } from "@corvane/page/ui";
import { findRackNumericSpec, positionToValue, type RackNumericSpec, valueToPosition } from "./rackNumericSpecs.ts";

type DraggedValue = Pick<
  ScrubValueFieldProps,
  "label" | "value" | "valueLabel" | "onChange" | "onDragStart" | "onDragEnd" | "onDragCancel"
>;
type TypedValue = Pick<
  ScrubValueFieldProps,
  "numericValue" | "numericMin" | "numericMax" | "numericStep" | "defaultValue" | "onExactValue" | "onReset"
>;

/** A control of an effect card. Its value and all that it reports are positions from 0 to 1. */
export interface RackControl extends DraggedValue, TypedValue {
  readonly paramKey?: string;
}

/** With the range that the parameter has; a control without one, or with an entry of its own, stays as it is. */
export function withSpecEntry<Control extends RackControl>(control: Control): Control & RackControl {
  const spec = control.paramKey === undefined ? undefined : findRackNumericSpec(control.paramKey);
  if (!spec || control.numericValue !== undefined) return control;
  const { min, max, fromUiValue = (position: number) => positionToValue(position, min, max) } = spec;
  // On its way to a position and back, 2.5 has become 2.4999999999999964.
  return withExactEntry(control, { ...spec, value: Number(fromUiValue(control.value).toPrecision(9)) });
}

interface ExactEntryNumbers extends Omit<RackNumericSpec, "fromUiValue"> {
  readonly value: number;
}

/** For a control that shows another number than its position stands for, such as what its automation says. */
export function withExactEntry<Control extends RackControl>(
  control: Control,
  numbers: ExactEntryNumbers,
): Control & RackControl {
  const { value, min, max, step, defaultValue } = numbers;
  const { toUiValue = (number: number) => valueToPosition(number, min, max) } = numbers;
  function put(number: number) {
    const position = toUiValue(number);
    control.onDragStart?.(position);
    control.onChange(position);
    control.onDragEnd?.(position);
  }
  return {
    ...control,
    numericValue: value,
    numericMin: min,
    numericMax: max,
    numericStep: step,
    defaultValue: toUiValue(defaultValue),
    onExactValue: put,
    onReset: () => put(defaultValue),
  };
}
