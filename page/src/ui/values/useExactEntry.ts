import { useEffect, useState } from "react";

/** A second click may still make it a double click. */
const CLICK_DELAY_MS = 180;

interface ExactEntryState {
  readonly isOpen: boolean;
  open(): void;
  openAfterClick(): void;
  /** After a click, until it is open. */
  isAwaited(): boolean;
  close(): void;
}

/** Whether a value is being typed. */
export function useExactEntry(): ExactEntryState {
  const [isOpen, setOpen] = useState(false);
  const [actions] = useState(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (next: boolean) => () => {
      clearTimeout(timer);
      timer = undefined;
      setOpen(next);
    };
    return {
      open: show(true),
      close: show(false),
      openAfterClick() {
        clearTimeout(timer);
        timer = setTimeout(show(true), CLICK_DELAY_MS);
      },
      isAwaited: () => timer !== undefined,
      forget: () => clearTimeout(timer),
    };
  });
  useEffect(() => actions.forget, [actions]);
  return { isOpen, ...actions };
}
