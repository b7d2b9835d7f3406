const PIXELS_PER_LINE = 16;
const PIXELS_PER_PAGE = 400;

/** A wheel counts in pixels, lines or pages, as `deltaMode` says. */
export function normalizeWheelDelta(delta: number, deltaMode: number): number {
  if (deltaMode === 1) return delta * PIXELS_PER_LINE;
  return deltaMode === 2 ? delta * PIXELS_PER_PAGE : delta;
}
