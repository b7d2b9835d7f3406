import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** The library lets go of a microphone only once nothing in memory refers to it, and can't be told to. */
export function collectGarbage(): void {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
}
