export interface Point {
  x: number;
  y: number;
}

interface ElementCenterQuestion {
  /** In the page's coordinates, before zoom. */
  element: { left: number; top: number; width: number; height: number };
  /** Where the page's content begins on the screen. */
  contentOrigin: Point;
  zoomFactor: number;
  /** Where the pointer is, in the page's coordinates. */
  pointer: Point | null;
  /** Where it is on the screen. */
  screenPointer: Point;
}

/** The centre of an element on the screen. A pointer whose two places are known leaves no frame or title bar to guess. */
export function resolveElementCenterScreenPoint(question: ElementCenterQuestion): Point {
  const { element, contentOrigin, zoomFactor, pointer, screenPointer } = question;
  const zoom = Number.isFinite(zoomFactor) && zoomFactor > 0 ? zoomFactor : 1;
  const center = { x: element.left + element.width / 2, y: element.top + element.height / 2 };
  if (pointer && Number.isFinite(screenPointer.x) && Number.isFinite(screenPointer.y)) {
    return {
      x: screenPointer.x + (center.x - pointer.x) * zoom,
      y: screenPointer.y + (center.y - pointer.y) * zoom,
    };
  }
  return { x: contentOrigin.x + center.x * zoom, y: contentOrigin.y + center.y * zoom };
}
