import type { DesktopWindow } from "@corvane/desktop";

const READY_TO_SHOW_FALLBACK_MS = 1000;
const REVEAL_FALLBACK_MS = 500;

/** Shows the window once it has something to show, or when that takes too long. A hidden one is never shown. */
export function presentWhenReady(window: DesktopWindow, maximized: boolean, hidden: boolean): void {
  once(READY_TO_SHOW_FALLBACK_MS, window, "ready-to-show", () => presentMainWindow(window, maximized, hidden));
}

/** A window that is to be maximized is first seen maximized. */
export function presentMainWindow(window: DesktopWindow, maximized: boolean, hidden: boolean): void {
  if (hidden || window.isDestroyed()) return;
  if (!maximized || window.isMaximized()) {
    window.show();
    return;
  }
  const reveal = once(REVEAL_FALLBACK_MS, window, "maximize", () => {
    if (!window.isDestroyed()) window.show();
  });
  window.maximize();
  if (window.isMaximized()) reveal();
}

/** Acts on the event or after the time, whichever comes first; or at once, when the answer is called before. */
function once(
  timeoutMs: number,
  window: DesktopWindow,
  event: "ready-to-show" | "maximize",
  act: () => void,
): () => void {
  let isDone = false;
  const actOnce = () => {
    if (isDone) return;
    isDone = true;
    clearTimeout(timer);
    window.off(event, actOnce);
    act();
  };
  const timer = setTimeout(actOnce, timeoutMs);
  window.on(event, actOnce);
  return actOnce;
}
