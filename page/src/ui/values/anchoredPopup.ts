/*
 * Measures the button and the popup, lets `computeAnchoredPopupPosition` place the popup in the
 * window, and keeps the answer in state. The layout effect does so on opening, before the browser
 * paints, and again on scrolling, on resizing and when the popup's own size changes, until it
 * closes.
 */
import { type RefObject, useLayoutEffect, useState } from "react";
import { computeAnchoredPopupPosition } from "../menu/popupPlacement.ts";
import { useLatest } from "./useLatest.ts";

/** Before the popup is drawn, a guess. */
export const anchoredPopupWidth = (buttonWidth: number, measuredWidth: number): number =>
  measuredWidth > 0 ? measuredWidth : Math.max(320, buttonWidth + 200);

const INITIAL = { top: 0, left: 0, width: 320, maxHeight: 520 };

type ElementRef = RefObject<HTMLElement | null>;

/** Keeps an open popup at its button while the page scrolls and either of them changes its size. */
export function useAnchoredPopupPosition(isOpen: boolean, buttonRef: ElementRef, popupRef: ElementRef) {
  const [position, setPosition] = useState(INITIAL);
  const latest = useLatest({ buttonRef, popupRef });
  // Made once by the state's initializer, so its identity is stable and the effect doesn't
  // subscribe anew on each render. It reads the refs through `latest` for that reason.
  const [updatePosition] = useState(() => () => {
    const button = latest.current.buttonRef.current?.getBoundingClientRect();
    if (!button) return;
    // The layout's size, since the popup may still be growing into it.
    const popup = latest.current.popupRef.current;
    // Without a measured width, a button of 200 px gives 400 and one of 100 px gives 320.
    const width = anchoredPopupWidth(button.width, popup?.offsetWidth ?? 0);
    const next = {
      width,
      ...computeAnchoredPopupPosition({
        button,
        popup: { width, height: popup?.offsetHeight || INITIAL.maxHeight },
        viewport: { width: window.innerWidth, height: window.innerHeight },
      }),
    };
    // Returning the old object lets React skip the render when nothing has moved.
    setPosition((shown) => (isSame(shown, next) ? shown : next));
  });
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    updatePosition();
    const listening = new AbortController();
    // Scroll events of inner containers don't bubble to the window, but the capture phase sees
    // them.
    window.addEventListener("scroll", updatePosition, { capture: true, signal: listening.signal });
    window.addEventListener("resize", updatePosition, { signal: listening.signal });
    const sizes = new ResizeObserver(updatePosition);
    if (latest.current.popupRef.current) sizes.observe(latest.current.popupRef.current);
    return () => {
      listening.abort();
      sizes.disconnect();
    };
  }, [isOpen, latest, updatePosition]);
  return { position, updatePosition };
}

const isSame = (a: typeof INITIAL, b: typeof INITIAL) =>
  a.top === b.top && a.left === b.left && a.width === b.width && a.maxHeight === b.maxHeight;
