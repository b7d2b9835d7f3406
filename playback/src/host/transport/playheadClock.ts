import { createCurrentValue } from "@corvane/page/store";
import { transportStore } from "./transportSlice.ts";

interface PlayheadClock {
  /** In beats. */
  getCurrentTime(): number;
}

const clock = createCurrentValue<PlayheadClock>();

export function bindPlayheadClock(next: PlayheadClock | null): void {
  clock.reset();
  if (next) clock.bind(next);
}

export const resetPlayheadClock = clock.reset;
export const getPlayheadClock = clock.current;

/** Where the playhead is now; the transport's state is up to 33 ms older. */
export function readPlayheadBeats(fallback = 0): number {
  const beats = getPlayheadClock()?.getCurrentTime() ?? transportStore.getState().playheadPosition;
  return Number.isFinite(beats) ? beats : fallback;
}
