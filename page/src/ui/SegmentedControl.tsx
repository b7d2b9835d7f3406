import type { ReactNode } from "react";
import { handleChoiceKeys, reachableValue } from "./rovingFocus.ts";

interface SegmentedOption<Value> {
  readonly value: Value;
  readonly label: ReactNode;
  /** Where the label is a picture. */
  readonly ariaLabel?: string;
  readonly title?: string;
  readonly disabled?: boolean;
}

export interface SegmentedControlProps<Value> {
  /** The group's name for assistive technology. */
  readonly label: string;
  readonly value: Value;
  readonly options: readonly SegmentedOption<Value>[];
  readonly onChange: (value: Value) => void;
  readonly disabled?: boolean;
  /** "bar" for 28 px, "small" for 22 px; a class of the view that places it. */
  readonly className?: string;
}

/** Chooses one of two to five. */
export function SegmentedControl<Value extends string | number>(props: SegmentedControlProps<Value>) {
  const { label, value, options, onChange, disabled = false, className = "" } = props;
  const reachable = reachableValue(options, value);
  return (
    <div role="radiogroup" aria-label={label} className={`bed fill ${className}`} onKeyDown={handleChoiceKeys}>
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a native radio button can't look like a segment.
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          aria-label={option.ariaLabel}
          title={option.title}
          tabIndex={option.value === reachable ? 0 : -1}
          disabled={disabled || option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}

/** The sections of one card. The view shows the chosen one. */
export function Tabs<Value extends string>({ label, value, options, onChange }: SegmentedControlProps<Value>) {
  const reachable = reachableValue(options, value);
  return (
    <div role="tablist" aria-label={label} className="tabs" onKeyDown={handleChoiceKeys}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          tabIndex={option.value === reachable ? 0 : -1}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
