import type { Display, Rectangle } from "@corvane/desktop";

/** Where a window stood when the studio was last seen, as it is kept on disk. */
export interface SavedWindowState extends Rectangle {
  /** Also for a window in full screen. */
  maximized: boolean;
}

export interface WindowPlacement {
  bounds: Rectangle;
  maximized: boolean;
}

export const DEFAULT_WINDOW_WIDTH = 1280;
export const DEFAULT_WINDOW_HEIGHT = 800;
export const MIN_WINDOW_WIDTH = 960;
export const MIN_WINDOW_HEIGHT = 640;
/** Enough of a window to take hold of it. */
export const MIN_VISIBLE_PX = 48;

/** The saved place, or the whole primary display when there is none that can be seen. */
export function resolveWindowPlacement(
  saved: SavedWindowState | null,
  displays: readonly Display[],
  primary: Display,
): WindowPlacement {
  if (saved) {
    const bounds = clampSavedBounds(saved, usableWorkArea(primary));
    if (isVisibleOnDisplays(bounds, displays)) return { bounds, maximized: saved.maximized };
  }
  return maximizedOnPrimary(primary);
}

export const maximizedOnPrimary = (primary: Display): WindowPlacement => ({
  bounds: defaultBounds(usableWorkArea(primary)),
  maximized: true,
});

/** What the window returns to when it is no longer maximized: the middle of the screen. */
export function defaultBounds(workArea: Rectangle): Rectangle {
  const width = Math.min(DEFAULT_WINDOW_WIDTH, wholePixels(workArea.width));
  const height = Math.min(DEFAULT_WINDOW_HEIGHT, wholePixels(workArea.height));
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  };
}

/** Only ever makes the window larger: it may well stand on another display than the primary one. */
export function clampSavedBounds({ x, y, width, height }: Rectangle, workArea: Rectangle): Rectangle {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(Math.max(width, Math.min(MIN_WINDOW_WIDTH, wholePixels(workArea.width)))),
    height: Math.round(Math.max(height, Math.min(MIN_WINDOW_HEIGHT, wholePixels(workArea.height)))),
  };
}

export function isVisibleOnDisplays(rectangle: Rectangle, displays: readonly Display[]): boolean {
  return displays.some(({ bounds }) => {
    const { width, height } = intersectionSize(rectangle, bounds);
    return width >= MIN_VISIBLE_PX && height >= MIN_VISIBLE_PX;
  });
}

export const intersectionSize = (one: Rectangle, other: Rectangle): { width: number; height: number } => ({
  width: Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x),
  height: Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y),
});

/** A display smaller than the studio's least size still has to hold it. */
export const windowSizeConstraints = ({ width, height }: Rectangle): { width: number; height: number } => ({
  width: Math.min(MIN_WINDOW_WIDTH, wholePixels(width)),
  height: Math.min(MIN_WINDOW_HEIGHT, wholePixels(height)),
});

/** Some systems report no work area. */
export function usableWorkArea({ workArea, bounds }: Display): Rectangle {
  const { x, y, width, height } = workArea;
  return Number.isFinite(x) && Number.isFinite(y) && width > 0 && height > 0 ? workArea : bounds;
}

export const wholePixels = (length: number): number => Math.max(1, Math.round(length));
