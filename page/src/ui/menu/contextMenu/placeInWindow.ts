import { clampPopupPosition } from "../popupPlacement.ts";

/** Where a popup stands that should begin at the point and has to lie inside the window. */
export function placeInWindow(popup: HTMLElement, { x, y }: { readonly x: number; readonly y: number }) {
  // The layout's size, because the box is still growing.
  const { width, height } = popup.getBoundingClientRect();
  return clampPopupPosition({
    x,
    y,
    width: popup.offsetWidth || width,
    height: popup.offsetHeight || height,
    viewportWidth: window.innerWidth,
    viewportHeight: window.innerHeight,
  });
}
