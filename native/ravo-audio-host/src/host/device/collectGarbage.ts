import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** The library lets go of a microphone only once nothing in memory refers to it, and can't be told to. */
export function collectGarbage(): void {
  collector()();
}

/**
 * Moves this thread's new objects into the old generation of the heap. Otherwise the garbage collector does so at its
 * second minor collection, at a moment of its own, and the thread stands still meanwhile.
 */
export function settleMemory(): void {
  const collect = collector();
  for (let time = 0; time < 2; time++) collect({ type: "minor" });
}

function collector(): (options?: { type: "minor" }) => void {
  setFlagsFromString("--expose-gc");
  return runInNewContext("gc");
}
