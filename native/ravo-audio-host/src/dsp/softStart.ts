/** So long a fall takes to reach its speed. A corner in a loud sound would click. */
export const SOFT_START_MS = 3;

/** How far something has come that sets out gently, next to one that has its full speed from the start. */
export function softStart(ms: number): number {
  return ms < SOFT_START_MS ? ms ** 2 / (2 * SOFT_START_MS) : ms - SOFT_START_MS / 2;
}
