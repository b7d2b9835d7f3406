import "./values.css";
import { type KeyboardEvent, useRef, useState } from "react";
import { isGoingByTab } from "../../keyboard/index.ts";
import { NUMBER_FIELD, readTypedNumber, stepsNumber } from "./typedNumber.ts";

interface ExactEntryProps {
  readonly label: string;
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  /** As the value is shown otherwise. */
  readonly text: string;
  /** For values that are shown by name, such as C2. */
  readonly read?: (typed: string) => number | null;
  /** A number within the range, other than the one that is there. */
  readonly onCommit: (value: number) => void;
  readonly onClose: () => void;
}

/** Takes the place of a value while it is typed. Stands in the focusable control that the value belongs to. */
export function ExactEntry({ label, value, min, max, step, text, read, onCommit, onClose }: ExactEntryProps) {
  // A share of 0.57 is 56.99999999999999 percent, and a drag ends between all numbers that anybody would type.
  const [shown] = useState(() => Number(value.toPrecision(6)));
  // The field also loses the focus because it closes.
  const isDone = useRef(false);

  function close(input: HTMLInputElement, commits: boolean) {
    if (isDone.current) return;
    isDone.current = true;
    const number = read ? (read(input.value) ?? Number.NaN) : readTypedNumber(input.value, { value, text, min, max });
    const typed = Math.min(max, Math.max(min, number));
    onClose();
    if (commits && Number.isFinite(typed) && typed !== shown) onCommit(typed);
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation();
    if (!read && stepsNumber(event, { min, max, step })) return;
    if (event.key !== "Enter" && event.key !== "Escape") return;
    event.preventDefault();
    const input = event.currentTarget;
    close(input, event.key === "Enter");
    // With a ring only for who has come by keyboard: who has clicked goes on with the studio's keys.
    const control = input.parentElement?.closest<HTMLElement>("[tabindex]");
    control?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  }
  return (
    <input
      ref={selectAll}
      {...(read ? { type: "text" } : NUMBER_FIELD)}
      className="exact-entry"
      aria-label={`Set ${label}`}
      defaultValue={shown}
      onKeyDown={onKeyDown}
      onBlur={(event) => close(event.currentTarget, true)}
    />
  );
}

function selectAll(input: HTMLInputElement | null) {
  input?.focus({ preventScroll: true });
  input?.select();
}
