import { TIME_SIGNATURE_OPTIONS } from "@corvane/editors/music";
import { useState } from "react";
import { Options } from "./KeyPicker.tsx";

interface MeterFieldProps {
  readonly timeSignature: string;
  readonly isDisabled: boolean;
  /** Ends when the song has the new one, or keeps the old. */
  readonly change: (timeSignature: string) => Promise<void>;
}

export function MeterField({ timeSignature, isDisabled, change }: MeterFieldProps) {
  /** Shown at once: a large song takes seconds to follow, and the next key goes on from what is shown. */
  const [chosen, setChosen] = useState<{ readonly timeSignature: string } | null>(null);
  const shown = chosen?.timeSignature ?? timeSignature;

  async function choose(next: string) {
    const choice = { timeSignature: next };
    setChosen(choice);
    try {
      await change(next);
    } finally {
      // The same one may have been chosen again since.
      setChosen((latest) => (latest === choice ? null : latest));
    }
  }

  return (
    <label className="comp comp-meter" title="Time signature">
      <span className="comp-word">Time</span>
      <select
        aria-label="Time signature"
        className="num"
        value={shown}
        disabled={isDisabled}
        onChange={(event) => void choose(event.target.value)}
      >
        <Options values={TIME_SIGNATURE_OPTIONS} current={shown} />
      </select>
    </label>
  );
}
