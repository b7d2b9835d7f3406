/*
 * Follows a window and saves its placement under a key. Each movement or change of size restarts a
 * short timer, and flush then reads the window, settles which frame it returns to from its
 * expanded state, and writes the record. Closing saves once more and detaches. Running trackers
 * stand in a set shared by the module: it lets them all be flushed at once, and a tracker that has
 * left it no longer saves.
 */
import type { DesktopWindow, Rectangle } from "@corvane/desktop";
import { type SavedWindowState, wholePixels } from "./windowPlacement.ts";
import { writeSavedWindowState } from "./windowStateFile.ts";

interface WindowBoundsTracker {
  /** Saves the placement now. */
  flush(): void;
  stop(): void;
}

export const SAVE_DEBOUNCE_MS = 200;
const SAME_RECTANGLE_PX = 4;
const PLACEMENT_EVENTS = ["resize", "move", "maximize", "unmaximize"] as const;

const trackers = new Set<WindowBoundsTracker>();

export function flushTrackedWindowStates(): void {
  for (const tracker of trackers) tracker.flush();
}

/** Keeps the window's record in the file current, from the bounds that it starts with until it closes. */
export function trackWindowBounds(
  window: DesktopWindow,
  file: string,
  key: string,
  startBounds: Rectangle,
  debounceMs = SAVE_DEBOUNCE_MS,
): WindowBoundsTracker {
  // The last frame believed to be the restored one. It stays as it is while an expanded window
  // reports its expanded frame.
  let restoredBounds = startBounds;
  let timer: NodeJS.Timeout | undefined;

  const tracker: WindowBoundsTracker = {
    flush() {
      clearTimeout(timer);
      // A caller may still hold a tracker that has stopped, and a destroyed window has no bounds
      // worth reading.
      if (!trackers.has(tracker) || window.isDestroyed()) return;
      const bounds = readNormalBounds(window);
      if (!bounds) return;
      const isExpanded = window.isMaximized() || window.isFullScreen();
      // Some systems report the expanded frame as the one to return to.
      if (!isExpanded || !isSameRectangle(bounds, window.bounds())) restoredBounds = bounds;
      const state = captureWindowState(restoredBounds, isExpanded);
      if (!state) return;
      try {
        // A failed write is only logged; the tracker stays attached, and the next event tries
        // again.
        writeSavedWindowState(file, key, state);
      } catch (error) {
        console.error("[ravo-desktop] Failed to save window state:", error);
      }
    },
    stop() {
      clearTimeout(timer);
      for (const event of PLACEMENT_EVENTS) window.off(event, flushSoon);
      window.off("close", end);
      trackers.delete(tracker);
    },
  };
  const flushSoon = () => {
    clearTimeout(timer);
    // The timer is unreferenced, so a pending save doesn't keep the process alive.
    timer = setTimeout(tracker.flush, debounceMs).unref();
  };
  const end = () => {
    // The order matters: after stop the tracker is out of the set, and flush would return without
    // saving.
    tracker.flush();
    tracker.stop();
  };

  trackers.add(tracker);
  for (const event of PLACEMENT_EVENTS) window.on(event, flushSoon);
  window.on("close", end);
  return tracker;
}

function readNormalBounds(window: DesktopWindow): Rectangle | null {
  try {
    return window.normalBounds();
  } catch (error) {
    console.error("[ravo-desktop] Failed to read window bounds:", error);
    return null;
  }
}

/** None for a frame that no window can have. */
export function captureWindowState(bounds: Rectangle, maximized: boolean): SavedWindowState | null {
  const { x, y, width, height } = bounds;
  // Written as a negation so that NaN is refused too, which a test for zero or less would let
  // through.
  if (!Number.isFinite(x) || !Number.isFinite(y) || !(width > 0) || !(height > 0)) return null;
  return { x: Math.round(x), y: Math.round(y), width: wholePixels(width), height: wholePixels(height), maximized };
}

const isSameRectangle = (one: Rectangle, other: Rectangle): boolean =>
  (["x", "y", "width", "height"] as const).every((side) => Math.abs(one[side] - other[side]) < SAME_RECTANGLE_PX);
