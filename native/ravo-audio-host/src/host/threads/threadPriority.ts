import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { availableParallelism, setPriority } from "node:os";
import { loadLibrary } from "./loadLibrary.ts";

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

/** Linux's names for how a thread gets its turn. */
const SCHED_OTHER = 0;
const SCHED_FIFO = 1;

/** Places among the threads that wait for no others. The card's come first: they work for a fraction of a ms at a time. */
export const CARD_PLACE = 2;
export const ENGINE_PLACE = 1;

/** What is used of the library that calls the system's own functions. */
interface Koffi {
  load(program: null): { func(name: string, result: string, parameters: string[]): SetScheduler };
}
type SetScheduler = (thread: number, policy: number, place: [number]) => number;

/** Undefined before the first use, and null where it can't be had. */
let setScheduler: SetScheduler | null | undefined;

/**
 * Lets a thread run the moment it is woken, for as long as it needs; with null, as all others do. On a busy machine even
 * one that goes before others waits for up to 15 ms otherwise, and a sound card's buffer doesn't last for so long. Only
 * some users may ask for it, such as the group "audio" where music is made. With a single core nobody may: the card's
 * threads wait for each other in busy loops, and neither the other one nor the studio's page would get a turn.
 */
export function setRealTime(place: number | null, thread = 0): void {
  if (process.platform !== "linux" || availableParallelism() < 2) return;
  if (setScheduler === undefined) setScheduler = loadLibrary(loadSetScheduler);
  setScheduler?.(thread, place === null ? SCHED_OTHER : SCHED_FIFO, [place ?? 0]);
}

function loadSetScheduler(): SetScheduler | null {
  try {
    const koffi: Koffi = createRequire(import.meta.url)("koffi");
    return koffi.load(null).func("sched_setscheduler", "int", ["int", "int", "int *"]);
  } catch {
    return null;
  }
}

/**
 * Threads begin with the priority of the one that makes them: those of a library go first too when it makes them in
 * here.
 */
export function makeSoundThreads<Made>(make: () => Made): Made {
  setThreadPriority(SOUND_PRIORITY);
  setRealTime(CARD_PLACE);
  try {
    return make();
  } finally {
    setRealTime(null);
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
