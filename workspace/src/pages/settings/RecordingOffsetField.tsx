import { clampRecordingOffsetMs, MAX_RECORDING_OFFSET_MS } from "@corvane/agent";
import { typesDecimalComma, useSelectOnEntry } from "@corvane/page/ui";
import { type KeyboardEvent, useState } from "react";

interface RecordingOffsetFieldProps {
  readonly stored: number;
  readonly disabled: boolean;
  readonly onCommit: (offsetMs: number) => void;
}

/** Nothing counts before the field is left or Enter is pressed. Whoever shows it gives it the stored value as its key. */
export function RecordingOffsetField({ stored, disabled, onCommit }: RecordingOffsetFieldProps) {
  const [text, setText] = useState(String(stored));
  const entry = useSelectOnEntry();

  function commit() {
    if (!text.trim() || !Number.isFinite(Number(text))) return;
    const offset = clampRecordingOffsetMs(Number(text));
    setText(String(offset));
    if (offset !== stored) onCommit(offset);
  }
  function onKeyDown(event: KeyboardEvent) {
    if (typesDecimalComma(event)) return;
    if (event.key === "Enter") commit();
    if (event.key !== "Escape" || text === String(stored)) return;
    // Otherwise the page would close too.
    event.stopPropagation();
    setText(String(stored));
  }

  return (
    <label className="field settings-number">
      <input
        type="number"
        aria-label="Recording offset in milliseconds"
        min={-MAX_RECORDING_OFFSET_MS}
        max={MAX_RECORDING_OFFSET_MS}
        step={0.1}
        disabled={disabled}
        value={text}
        {...entry}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={onKeyDown}
      />
      <span className="unit">ms</span>
    </label>
  );
}
