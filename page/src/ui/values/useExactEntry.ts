import { type RefObject, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { AWAITS_TYPING } from "../../keyboard/index.ts";

/** A second click may still make it a double click. */
const CLICK_DELAY_MS = 180;

interface ExactEntryState {
  readonly isOpen: boolean;
  open(): void;
  openAfterClick(): void;
  close(): void;
}

/** Whether a value is being typed. */
export function useExactEntry(control: RefObject<HTMLElement | null>): ExactEntryState {
  const [isOpen, setOpen] = useState(false);
  const [actions] = useState(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (next: boolean) => () => {
      clearTimeout(timer);
      control.current?.removeAttribute(AWAITS_TYPING);
      setOpen(next);
    };
    return {
      open: show(true),
      close: show(false),
      openAfterClick() {
        clearTimeout(timer);
        // Drawn at once: a key that comes before the field would be one of the studio's.
        timer = setTimeout(() => flushSync(show(true)), CLICK_DELAY_MS);
        control.current?.setAttribute(AWAITS_TYPING, "");
      },
      forget: () => clearTimeout(timer),
    };
  });
  useEffect(() => actions.forget, [actions]);
  return { isOpen, ...actions };
}
