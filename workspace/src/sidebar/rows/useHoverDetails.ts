/*
 * Shows where a row is once the pointer has rested on it for 400 ms, and hides that when the
 * pointer leaves or presses, or when the caller blocks it.
 */
import { type PointerEvent, useEffect, useRef, useState } from "react";

const DELAY_MS = 400;

/** Where a row is that the pointer rests on; null while its details are hidden. */
export function useHoverDetails(isBlocked: boolean) {
  const [anchor, setAnchor] = useState<DOMRect | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isPressed = useRef(false);

  function hide() {
    clearTimeout(timer.current);
    timer.current = undefined;
    setAnchor(null);
  }
  useEffect(() => {
    if (isBlocked) {
      clearTimeout(timer.current);
      timer.current = undefined;
    }
    return () => clearTimeout(timer.current);
  }, [isBlocked]);
  if (isBlocked && anchor) setAnchor(null);

  return {
    anchor,
    pointerHandlers: {
      onPointerOver({ currentTarget }: PointerEvent<HTMLElement>) {
        // This event bubbles up from the row's children too. A fired timer leaves its id in the
        // ref, so they don't start the wait again until hide() clears it.
        if (isBlocked || isPressed.current || timer.current !== undefined) return;
        timer.current = setTimeout(() => setAnchor(currentTarget.getBoundingClientRect()), DELAY_MS);
      },
      onPointerLeave() {
        isPressed.current = false;
        hide();
      },
      onPointerDown() {
        isPressed.current = true;
        hide();
      },
      onPointerUp() {
        isPressed.current = false;
      },
    },
  };
}
