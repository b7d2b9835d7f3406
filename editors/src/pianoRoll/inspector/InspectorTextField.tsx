import { InspectorField, useSelectOnEntry } from "@corvane/page/ui";
import { type KeyboardEvent, useRef, useState } from "react";

interface InspectorTextFieldProps {
  readonly label: string;
  readonly ariaLabel: string;
  readonly testId: string;
  readonly value: string;
  readonly disabled: boolean;
  readonly tooltip?: string;
  readonly inputMode?: "decimal" | "numeric";
  /** Makes the edit and answers the text for what was understood; null for what can't be accepted. */
  readonly onCommit: (text: string) => string | null;
}

/** Edits when the user presses Enter or leaves the field. Escape brings the value back, as does what can't be accepted. */
export function InspectorTextField(props: InspectorTextFieldProps) {
  const { label, ariaLabel, testId, value, disabled, tooltip, inputMode, onCommit } = props;
  /** `settled` is the text that has been dealt with: leaving the field after Enter is no second edit. */
  const [field, setField] = useState({ value, typed: value, settled: value });
  const isLeaving = useRef(false);
  const entry = useSelectOnEntry();
  const settle = (text: string) => setField({ value, typed: text, settled: text });
  if (field.value !== value) settle(value);

  function commit() {
    if (!isLeaving.current && field.typed !== field.settled) settle(onCommit(field.typed) ?? value);
  }
  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    // The next keys are the studio's again: Undo takes this edit back, and Space plays.
    if (event.key === "Enter") event.currentTarget.blur();
    if (event.key !== "Escape") return;
    // Otherwise the key would clear the selection, too.
    event.preventDefault();
    settle(value);
    isLeaving.current = true;
    event.currentTarget.blur();
    isLeaving.current = false;
  }
  return (
    <InspectorField label={label} tooltip={tooltip}>
      <input
        type="text"
        value={field.typed}
        disabled={disabled}
        inputMode={inputMode}
        aria-label={ariaLabel}
        data-testid={testId}
        {...entry}
        onChange={({ target }) => setField({ ...field, typed: target.value })}
        onBlur={commit}
        onKeyDown={handleKey}
      />
    </InspectorField>
  );
}
