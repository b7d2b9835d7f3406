/** Turns of the wheel that follow each other more closely are one movement of the hand. */
export const SWIPE_PAUSE_MS = 250;

/** One movement of the hand over one control. */
export type WheelSwipe = Readonly<Record<never, never>>;

let running: WheelSwipe | null = null;

/** The one whose edit is being made right now; null for edits by other means. */
export const currentWheelSwipe = (): WheelSwipe | null => running;

/** For each control. Runs the edits that the wheel makes there. */
export function createWheelSwipes() {
  let swipe: WheelSwipe = {};
  let turnedAt = Number.NEGATIVE_INFINITY;
  return (timeMs: number, edit: () => void): void => {
    if (timeMs - turnedAt >= SWIPE_PAUSE_MS) swipe = {};
    turnedAt = timeMs;
    running = swipe;
    try {
      edit();
    } finally {
      running = null;
    }
  };
}
