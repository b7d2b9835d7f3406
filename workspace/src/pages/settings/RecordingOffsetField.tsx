import { clampRecordingOffsetMs, MAX_RECORDING_OFFSET_MS } from "@corvane/agent";
import { NUMBER_FIELD, readTypedNumber, stepsNumber, useSelectOnEntry } from "@corvane/page/ui";
import { type KeyboardEvent, useState } from "react";

interface RecordingOffsetFieldProps {
  readonly stored: number;
  readonly disabled: boolean;
  /** Done when the offset is stored, or refused. */
  readonly onCommit: (offsetMs: number) => Promise<void>;
}

const RANGE = { min: -MAX_RECORDING_OFFSET_MS, max: MAX_RECORDING_OFFSET_MS };

/** Nothing counts before the field is left or Enter is pressed. Whoever shows it gives it the stored value as its key. */
export function RecordingOffsetField({ stored, disabled, onCommit }: RecordingOffsetFieldProps) {
  const [text, setText] = useState(String(stored));
  const entry = useSelectOnEntry();

  function commit() {
    const typed = readTypedNumber(text, { value: 1, text: "1 ms", ...RANGE });
    const offset = Number.isFinite(typed) ? clampRecordingOffsetMs(typed) : stored;
    setText(String(offset));
    // Once it is stored, another field has taken this one's place.
    if (offset !== stored) void onCommit(offset).then(() => setText(String(stored)));
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (stepsNumber(event, { ...RANGE, step: 0.1 })) return;
    if (event.key === "Enter") commit();
    if (event.key !== "Escape" || text === String(stored)) return;
    // Otherwise the page would close too.
    event.stopPropagation();
    setText(String(stored));
  }

  return (
    <label className="field settings-number">
      <input
        {...NUMBER_FIELD}
        aria-label="Recording offset in milliseconds"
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
