import { setPriority } from "node:os";

/** As for `nice`: below 0 goes first. */
export const SOUND_PRIORITY = -15;
export const RENDER_PRIORITY = 10;

/**
 * Lets this thread go before others, or after them: what is heard must be ready in time, a file may take longer. Only
 * Linux gives threads a priority of their own, and only some users may go first there.
 */
export function setThreadPriority(priority: number): void {
  if (process.platform !== "linux") return;
  try {
    setPriority(0, priority);
  } catch {
    // It works without, as long as the machine isn't busy.
  }
}

/** Threads begin with the priority of the one that makes them: those of a library go first too when it makes them in here. */
export function makeSoundThreads<Made>(make: () => Made): Made {
  setThreadPriority(SOUND_PRIORITY);
  try {
    return make();
  } finally {
    setThreadPriority(0);
  }
}
