import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** The library lets go of a microphone only once nothing in memory refers to it, and can't be told to. */
export function collectGarbage(): void {
  collector()();
}

/**
 * Moves what has come into this thread's memory to where it stays. That happens by itself sooner or later, at the second
 * time that room is made for something new, and everything else has to wait for it.
 */
export function settleMemory(): void {
  const collect = collector();
  for (let time = 0; time < 2; time++) collect({ type: "minor" });
}

function collector(): (options?: { type: "minor" }) => void {
  setFlagsFromString("--expose-gc");
  return runInNewContext("gc");
}
