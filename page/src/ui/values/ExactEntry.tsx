import "./values.css";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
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
  const latest = Number(value.toPrecision(6));
  const [shown, setShown] = useState(latest);
  const field = useRef<HTMLInputElement>(null);
  // The field also loses the focus because it closes.
  const isDone = useRef(false);

  // It goes along with an undo until something is typed.
  useLayoutEffect(() => {
    const input = field.current;
    if (input?.value !== String(shown)) return;
    input.value = String(latest);
    input.focus({ preventScroll: true });
    input.select();
    setShown(latest);
  }, [latest, shown]);

  function close(input: HTMLInputElement, commits: boolean) {
    if (isDone.current) return;
    isDone.current = true;
    const number = read ? (read(input.value) ?? Number.NaN) : readTypedNumber(input.value, { value, text, min, max });
    const typed = Math.min(max, Math.max(min, number));
    onClose();
    if (commits && Number.isFinite(typed) && typed !== shown) onCommit(typed);
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // Commands go on to the studio, which knows what is the field's. The browser would undo what was typed last elsewhere.
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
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
      ref={field}
      {...(read ? { type: "text" } : NUMBER_FIELD)}
      className="exact-entry"
      aria-label={`Set ${label}`}
      defaultValue={shown}
      onKeyDown={onKeyDown}
      onBlur={(event) => close(event.currentTarget, true)}
    />
  );
}
