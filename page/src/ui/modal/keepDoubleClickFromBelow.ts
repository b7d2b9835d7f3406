import type { PointerEvent as ReactPointerEvent } from "react";

/** As most systems count a double click. The page hears of one only after its second press. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/**
 * Who chooses with a double click closes the popup with its first half. The rest isn't meant for what lies below. Belongs
 * on the element that the popup lies in directly, as `onPointerDownCapture`.
 */
export function keepDoubleClickFromBelow({ currentTarget, nativeEvent: first }: ReactPointerEvent<Element>): void {
  const popup = [...currentTarget.children].find((child) => child.contains(first.target as Node));
  // The presses in a popup that was opened from here arrive here too.
  if (!popup) return;
  const onNextPress = (next: PointerEvent) => {
    if (!popup.checkVisibility() && isSecondHalf(first, next)) swallowPress(next);
  };
  window.addEventListener("pointerdown", onNextPress, { capture: true, once: true });
}

const isSecondHalf = (first: PointerEvent, next: PointerEvent): boolean =>
  next.button === first.button &&
  next.timeStamp - first.timeStamp <= DOUBLE_CLICK_MS &&
  Math.hypot(next.clientX - first.clientX, next.clientY - first.clientY) <= DOUBLE_CLICK_PX;

function swallowPress(press: PointerEvent): void {
  const swallow = (event: Event) => {
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("pointerdown", () => listening.abort(), options);
  for (const type of ["click", "dblclick"]) window.addEventListener(type, swallow, options);
  swallow(press);
}
