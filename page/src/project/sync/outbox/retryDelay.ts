export const LONGEST_RETRY_DELAY_MS = 30_000;

/** Before the n-th retry. */
export const outboxRetryDelayMs = (retry: number): number =>
  Math.min(1000 * 2 ** Math.max(0, retry - 1), LONGEST_RETRY_DELAY_MS);
