const FIRST_DELAY_MS = 1000;
const LONGEST_DELAY_MS = 30_000;

/** How long to wait after so many failed attempts: 1, 2, 4, 8, 16 and then 30 seconds. */
export function computeTransferRetryDelayMs(attemptCount: number): number {
  return Math.min(FIRST_DELAY_MS * 2 ** Math.max(attemptCount - 1, 0), LONGEST_DELAY_MS);
}

/**
 * Whether a request ended without an answer, as all do while the computer is offline. Such a failure says nothing about
 * the transfer, so it uses up none of its attempts. Other failures without a status, such as a damaged file, do.
 */
export function isUnansweredRequest(error: unknown): boolean {
  // What `fetch` and the reading of its answer raise for a connection that fails.
  return error instanceof TypeError && error.cause !== undefined;
}
