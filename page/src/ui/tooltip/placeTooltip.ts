import { keepInWindow, roomAround } from "../menu/popupPlacement.ts";

const GAP_PX = 6;
const MARGIN_PX = 8;

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Centred under the element, or above it where there is no room, and always inside the window. */
export function placeTooltip(element: DOMRectReadOnly, tooltip: Size, viewport: Size) {
  const centred = element.left + element.width / 2 - tooltip.width / 2;
  const { below } = roomAround(element, { top: MARGIN_PX, bottom: viewport.height - MARGIN_PX }, GAP_PX);
  const isBelow = tooltip.height <= below;
  return {
    left: keepInWindow(centred, tooltip.width, viewport.width, MARGIN_PX),
    top: isBelow ? element.bottom + GAP_PX : Math.max(MARGIN_PX, element.top - tooltip.height - GAP_PX),
    isBelow,
  };
}

/** Before its size is known. */
export const provisionalPlace = (element: DOMRectReadOnly) => ({
  left: element.left,
  top: element.bottom + GAP_PX,
  isBelow: true,
});
