import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** The library lets go of a microphone only once nothing in memory refers to it, and can't be told to. */
export function collectGarbage(): void {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
}

/**
 * Lets each thread of this program collect its small garbage alone. It shares that with others otherwise, and the sound
 * stands still until these have had their turn on a busy processor.
 */
export function collectGarbageAlone(): void {
  setFlagsFromString("--no-parallel-scavenge");
}
