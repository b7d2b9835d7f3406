import { InspectorField, NUMBER_FIELD, readTypedNumber, stepsNumber, useSelectOnEntry } from "@corvane/page/ui";
import { useRef, useState } from "react";
import { formatSecondsFixed3 } from "./clipView.ts";

const SAME_VALUE = 1e-9;

interface AudioClipNumberFieldProps {
  readonly label: string;
  readonly unit: string;
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly disabled?: boolean;
  readonly disabledReason?: string;
  /** Ends when the value is stored or refused. */
  readonly onCommit: (value: number) => unknown;
  readonly format?: (value: number) => string;
}

/** A number that is typed, and written on Enter or when the field is left. */
export function AudioClipNumberField(props: AudioClipNumberFieldProps) {
  const {
    label,
    unit,
    value,
    min,
    max,
    step,
    disabled = false,
    disabledReason,
    onCommit,
    format = formatSecondsFixed3,
  } = props;
  const shown = format(value);
  /** What is typed or on its way; null shows the value. */
  const [draft, setDraft] = useState<string | null>(null);
  const committed = useRef<string | null>(null);
  const isEscaping = useRef(false);
  const entry = useSelectOnEntry();
  const [lastShown, setLastShown] = useState(shown);
  if (lastShown !== shown) {
    setLastShown(shown);
    setDraft(null);
  }

  function commit() {
    // Leaving a field untouched must not round the value to what is shown of it.
    if (draft === null || draft === shown || draft === committed.current) return;
    // The value is kept in the field's unit: 20 ms are 0.02 s.
    const typed = readTypedNumber(draft, { value: 1, text: `1 ${unit}`, min, max });
    // Who types -1 for a length doesn't want the shortest one there is.
    const isLengthOfNothing = min > 0 && typed <= 0;
    if (!Number.isFinite(typed) || isLengthOfNothing) {
      setDraft(null);
      return;
    }
    const wanted = Math.min(max, Math.max(min, typed));
    const text = format(wanted);
    setDraft(text);
    if (Math.abs(wanted - value) <= SAME_VALUE) return;
    committed.current = text;
    Promise.resolve(onCommit(wanted)).finally(() => {
      if (committed.current !== text) return;
      committed.current = null;
      setDraft((current) => (current === text ? null : current));
    });
  }

  return (
    <InspectorField label={label} unit={unit} tooltip={(disabled && disabledReason) || label}>
      <input
        {...NUMBER_FIELD}
        className="num"
        aria-label={`${label} (${unit})`}
        disabled={disabled}
        value={draft ?? shown}
        {...entry}
        onChange={(event) => {
          committed.current = null;
          setDraft(event.target.value);
        }}
        onBlur={() => {
          if (!isEscaping.current) commit();
        }}
        onKeyDown={(event) => {
          if (stepsNumber(event, { min, max, step })) return;
          if (event.key === "Enter") {
            event.preventDefault();
            // The next keys are the studio's again: Undo takes this value back, and Space plays.
            event.currentTarget.blur();
          } else if (event.key === "Escape") {
            event.preventDefault();
            event.stopPropagation();
            setDraft(null);
            isEscaping.current = true;
            event.currentTarget.blur();
            isEscaping.current = false;
          }
        }}
      />
    </InspectorField>
  );
}
