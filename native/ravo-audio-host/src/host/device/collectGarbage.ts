import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** The library lets go of a microphone only once nothing in memory refers to it, and can't be told to. */
export function collectGarbage(): void {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
}

/** Each sound of a project is dropped by a request of its own, right after the other. */
const CLEAR_DELAY_MS = 500;
/** Memory is cleared once this much of it belongs to sound that was dropped: a few minutes. */
export const MAX_DROPPED_BYTES = 64 * 2 ** 20;

let droppedBytes = 0;

/**
 * Sound that threads share is kept until each of them has cleared its memory, and counts as nobody's. One that makes
 * little else might not do so for hours: each song that was opened after another one had its recordings beside all of
 * theirs, until the computer had no memory left.
 */
export function clearDropped(channels: readonly Float32Array[]): void {
  const wasFull = droppedBytes > MAX_DROPPED_BYTES;
  for (const { byteLength } of channels) droppedBytes += byteLength;
  if (wasFull || droppedBytes <= MAX_DROPPED_BYTES) return;
  setTimeout(() => {
    droppedBytes = 0;
    collectGarbage();
  }, CLEAR_DELAY_MS).unref();
}

/**
 * Lets each thread of this program collect its small garbage alone. It shares that with others otherwise, and the sound
 * stands still until these have had their turn on a busy processor.
 */
export function collectGarbageAlone(): void {
  setFlagsFromString("--no-parallel-scavenge");
}
