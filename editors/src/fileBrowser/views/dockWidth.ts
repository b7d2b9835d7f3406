/**
 * Keeps the width of the dock in whole pixels from 180 to 480, and works out the width that a key
 * asks for.
 */
const MIN_WIDTH_PX = 180;
const DEFAULT_WIDTH_PX = 240;
const MAX_WIDTH_PX = 480;
const KEY_STEP_PX = 16;

export const BROWSER_DOCK_WIDTHS = { min: MIN_WIDTH_PX, max: MAX_WIDTH_PX } as const;

/**
 * Undefined, NaN and infinities give the default of 240. Others are rounded and then limited:
 * 300.4 becomes 300, and 500 becomes 480.
 */
export const clampBrowserDockWidth = (width: number | undefined): number =>
  width !== undefined && Number.isFinite(width)
    ? Math.min(Math.max(Math.round(width), MIN_WIDTH_PX), MAX_WIDTH_PX)
    : DEFAULT_WIDTH_PX;

/** Null for keys that don't resize. The dock grows to the left. */
export function dockWidthForKey(key: string, width: number): number | null {
  switch (key) {
    // Left widens the dock, up to the limit: 470 + 16 = 486 ends at 480.
    case "ArrowLeft":
      return clampBrowserDockWidth(width + KEY_STEP_PX);
    case "ArrowRight":
      return clampBrowserDockWidth(width - KEY_STEP_PX);
    case "Home":
      return MIN_WIDTH_PX;
    case "End":
      return MAX_WIDTH_PX;
    default:
      return null;
  }
}
