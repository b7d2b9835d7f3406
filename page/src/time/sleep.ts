/**
 * Waits on a timer that can't be cancelled; it never rejects.
 */
export const sleep = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));
