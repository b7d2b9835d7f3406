import { useEffect, useState } from "react";

/** A second click may still make it a double click. */
const CLICK_DELAY_MS = 180;

interface ExactEntryState {
  readonly isOpen: boolean;
  open(): void;
  openAfterClick(): void;
  close(): void;
}

/** Whether a value is being typed. */
export function useExactEntry(): ExactEntryState {
  const [isOpen, setOpen] = useState(false);
  const [actions] = useState(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (next: boolean) => () => {
      clearTimeout(timer);
      setOpen(next);
    };
    return {
      open: show(true),
      close: show(false),
      openAfterClick() {
        clearTimeout(timer);
        timer = setTimeout(() => setOpen(true), CLICK_DELAY_MS);
      },
      forget: () => clearTimeout(timer),
    };
  });
  useEffect(() => actions.forget, [actions]);
  return { isOpen, ...actions };
}
