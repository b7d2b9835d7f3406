import { clampNumber } from "../model/clamp.ts";

/** Limited first, then rounded with halves upwards; the fallback is rounded too. */
export function clampInteger(value: unknown, min: number, max: number, fallback: number): number {
  // Adding 0 turns the -0 that -0.4 rounds to into 0.
  return Math.round(clampNumber(value, min, max, fallback)) + 0;
}
