import { type MouseEvent, useRef } from "react";

/**
 * For a field whose value is usually typed anew. The click that leads into it selects the value, as Tab does: what is
 * typed would stand between its digits. The next click sets the caret.
 */
export function useSelectOnEntry() {
  /** Until the click that has led here is over, which would set the caret, or something is typed. */
  const isEntered = useRef(false);
  return {
    onFocus() {
      isEntered.current = true;
    },
    onClick({ currentTarget }: MouseEvent<HTMLInputElement>) {
      if (isEntered.current) currentTarget.select();
      isEntered.current = false;
    },
    onInput() {
      isEntered.current = false;
    },
  };
}
