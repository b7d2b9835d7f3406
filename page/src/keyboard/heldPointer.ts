import type { CommandHandler } from "@corvane/agent";

/** A hand trembles in a double click. From here on, the second press was a drag of its own. */
export const DOUBLE_CLICK_REACH_PX = 6;

let isHeld = false;

export const isPointerHeld = (): boolean => isHeld;

/**
 * For a key that changes something, or what is chosen. A thing is chosen only when it is let go, and until then the key would
 * mean the one before. What was dragged meanwhile would end as an edit of a song that has become another one.
 */
export const unlessHeld =
  (command: CommandHandler): CommandHandler =>
  (context) => {
    if (context.source === "key" && isHeld) {
      throw new Error("Let go of the mouse button first. Escape cancels what you are dragging.");
    }
    return command(context);
  };

export function trackHeldPointer(signal: AbortSignal): void {
  const options = { capture: true, signal };
  // Each of them says how it is: a release outside the window is told by the next move.
  for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
    window.addEventListener(
      type,
      ({ buttons }) => {
        isHeld = (buttons & 1) !== 0;
      },
      options,
    );
  }
  let press = { clientX: 0, clientY: 0 };
  window.addEventListener("pointerdown", (event) => (press = event), options);
  // The browser also reports one where the second press was a drag, and it would write something where that has ended.
  window.addEventListener(
    "dblclick",
    (event) => {
      const travel = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
      if (travel >= DOUBLE_CLICK_REACH_PX) event.stopPropagation();
    },
    options,
  );
}
