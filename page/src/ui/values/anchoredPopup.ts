import { type RefObject, useLayoutEffect, useState } from "react";
import { useLatest } from "./useLatest.ts";

interface AnchoredPopupRequest {
  readonly button: { readonly top: number; readonly left: number; readonly bottom: number; readonly width: number };
  readonly popup: { readonly width: number; readonly height: number };
  readonly viewport: { readonly width: number; readonly height: number };
  /** Between the popup and the window's edges. */
  readonly margin?: number;
  /** Between the popup and its button. */
  readonly gap?: number;
}

/** Below the button, or above it where the popup doesn't fit below and has more room; always inside the window. */
export function computeAnchoredPopupPosition(request: AnchoredPopupRequest) {
  const { button, popup, viewport } = request;
  const margin = finite(request.margin, 8);
  const gap = finite(request.gap, 4);
  const viewportWidth = positive(viewport.width);
  const viewportHeight = positive(viewport.height);
  const height = positive(popup.height);
  const top = finite(button.top);
  const bottom = finite(button.bottom);

  const below = Math.max(0, viewportHeight - bottom - gap - margin);
  const above = Math.max(0, top - gap - margin);
  const opensUp = height > below && above > below;
  const maxHeight = Math.min(opensUp ? above : below, Math.max(0, viewportHeight - 2 * margin));
  const shownHeight = Math.min(height, maxHeight);
  const keepInside = (start: number, size: number, viewportSize: number) =>
    Math.max(margin, Math.min(start, viewportSize - margin - size));
  return {
    top: keepInside(opensUp ? top - gap - shownHeight : bottom + gap, shownHeight, viewportHeight),
    left: keepInside(finite(button.left), finite(popup.width), viewportWidth),
    maxHeight,
  };
}

const finite = (value: number | undefined, fallback = 0): number =>
  value !== undefined && Number.isFinite(value) ? value : fallback;
const positive = (value: number): number => Math.max(0, finite(value));

/** Before the popup is drawn, a guess. */
export const anchoredPopupWidth = (buttonWidth: number, measuredWidth: number): number =>
  measuredWidth > 0 ? measuredWidth : Math.max(320, buttonWidth + 200);

const INITIAL = { top: 0, left: 0, width: 320, maxHeight: 520 };

type ElementRef = RefObject<HTMLElement | null>;

/** Keeps an open popup at its button while the page scrolls and either of them changes its size. */
export function useAnchoredPopupPosition(isOpen: boolean, buttonRef: ElementRef, popupRef: ElementRef) {
  const [position, setPosition] = useState(INITIAL);
  const latest = useLatest({ buttonRef, popupRef });
  const [updatePosition] = useState(() => () => {
    const button = latest.current.buttonRef.current?.getBoundingClientRect();
    if (!button) return;
    // The layout's size, since the popup may still be growing into it.
    const popup = latest.current.popupRef.current;
    const width = anchoredPopupWidth(button.width, popup?.offsetWidth ?? 0);
    const next = {
      width,
      ...computeAnchoredPopupPosition({
        button,
        popup: { width, height: popup?.offsetHeight || INITIAL.maxHeight },
        viewport: { width: window.innerWidth, height: window.innerHeight },
      }),
    };
    setPosition((shown) => (isSame(shown, next) ? shown : next));
  });
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    updatePosition();
    const listening = new AbortController();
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
