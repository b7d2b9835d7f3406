/** No pause between two tries is longer. */
export const LONGEST_RETRY_PAUSE_MS = 60_000;

/** Whether it isn't time yet. A time that lies further ahead was noted before the clock was set back. */
export const isPausing = (until: number, now: number): boolean => until > now && until <= now + LONGEST_RETRY_PAUSE_MS;
