const GAP_PX = 6;
const MARGIN_PX = 8;

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Centred under the element, or above it where there is no room, and always inside the window. */
export function placeTooltip(element: DOMRectReadOnly, tooltip: Size, viewport: Size) {
  const centred = element.left + element.width / 2 - tooltip.width / 2;
  const rightmost = Math.max(MARGIN_PX, viewport.width - tooltip.width - MARGIN_PX);
  const below = element.bottom + GAP_PX;
  const isBelow = below + tooltip.height <= viewport.height - MARGIN_PX;
  return {
    left: Math.min(rightmost, Math.max(MARGIN_PX, centred)),
    top: isBelow ? below : Math.max(MARGIN_PX, element.top - tooltip.height - GAP_PX),
    isBelow,
  };
}

/** Before its size is known. */
export const provisionalPlace = (element: DOMRectReadOnly) => ({
  left: element.left,
  top: element.bottom + GAP_PX,
  isBelow: true,
});
