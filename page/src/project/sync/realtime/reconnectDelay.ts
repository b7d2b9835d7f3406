const FIRST_DELAYS_MS = [1000, 2000, 4000, 8000, 10_000];
const LATER_DELAY_MS = 30_000;

/** Before the n-th try in a row. Later ones are spread, so that the studios don't all come back at once. */
export function reconnectDelayMs(attempt: number): number {
  return FIRST_DELAYS_MS[attempt - 1] ?? LATER_DELAY_MS + Math.floor(Math.random() * 1000);
}
