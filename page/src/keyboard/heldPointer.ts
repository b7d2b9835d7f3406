let isHeld = false;

/** Whether a press hasn't ended yet. Most things are chosen only when they are let go. */
export const isPointerHeld = (): boolean => isHeld;

export function trackHeldPointer(signal: AbortSignal): void {
  // Each of them says how it is: a release outside the window is told by the next move.
  for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
    window.addEventListener(
      type,
      ({ buttons }) => {
        isHeld = (buttons & 1) !== 0;
      },
      { capture: true, signal },
    );
  }
}
