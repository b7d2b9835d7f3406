/** A fall takes this long to reach its full speed: a sudden start would click in a loud sound. */
export const SOFT_START_MS = 3;

/** How far a movement with a gentle start has come, as the time that it would have taken at full speed. */
export function softStart(ms: number): number {
  return ms < SOFT_START_MS ? ms ** 2 / (2 * SOFT_START_MS) : ms - SOFT_START_MS / 2;
}
