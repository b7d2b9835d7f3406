import { readdirSync, readFileSync } from "node:fs";
import { setPriority } from "node:os";

/** As for `nice`: below 0 goes first. */
export const SOUND_PRIORITY = -15;
export const RENDER_PRIORITY = 10;
/** The lowest priority, for threads of the library that can't be ended. */
const LAST_PRIORITY = 19;

/**
 * Lets this thread go before others, or after them: what is heard must be ready in time, a file may take longer. Only
 * Linux gives threads a priority of their own, and only some users may go first there.
 */
export function setThreadPriority(priority: number, thread = 0): void {
  if (process.platform !== "linux") return;
  try {
    setPriority(thread, priority);
  } catch {
    // It works without, as long as the machine isn't busy.
  }
}

/**
 * Threads begin with the priority of the one that makes them: those of a library go first too when it makes them in
 * here.
 */
export function makeSoundThreads<Made>(make: () => Made): Made {
  setThreadPriority(SOUND_PRIORITY);
  try {
    return make();
  } finally {
    setThreadPriority(0);
  }
}

const THREADS = "/proc/self/task";

/** The library's own for the cards that are open now. Only Linux lists them. */
export function listCardThreads(): readonly number[] {
  if (process.platform !== "linux") return [];
  return readdirSync(THREADS).map(Number).filter(isCardThread);
}

/**
 * When a card is pulled out, the library's threads for it go on looking for it without a pause, and nothing can end
 * them. Before all others, as they were, they would take the time from the sound of the next card.
 */
export function putLast(cardThreads: readonly number[]): void {
  for (const thread of cardThreads.filter(isCardThread)) setThreadPriority(LAST_PRIORITY, thread);
}

function isCardThread(thread: number): boolean {
  try {
    return readFileSync(`${THREADS}/${thread}/comm`, "latin1").startsWith("cpal_");
  } catch {
    // It has ended.
    return false;
  }
}
