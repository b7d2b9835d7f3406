/**
 * Turns time texts into the short forms on the cards. `parseTimestamp` reads every text and gives
 * 0 for one that is missing or unreadable, and the formatters test for that 0 before they reckon.
 */
const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * Length, letter and the age at which the next unit takes over. Rows must stay in ascending order,
 * as the first that fits is taken; the endless last row makes sure that one does.
 */
const UNITS = [
  [MINUTE, "m", HOUR],
  [HOUR, "h", DAY],
  [DAY, "d", 7 * DAY],
  [7 * DAY, "w", 30 * DAY],
  [30 * DAY, "mo", Number.POSITIVE_INFINITY],
] as const;

/** In milliseconds since 1970; 0 is no time. */
export const parseTimestamp = (text: string | null | undefined): number => (text && Date.parse(text)) || 0;

/** `"now"`, `"5m"`, `"3h"`, `"6d"`, `"4w"`, `"13mo"`; empty without a time. */
export function formatRelativeTime(text: string | null | undefined, now: number = Date.now()): string {
  const time = parseTimestamp(text);
  if (time === 0) return "";
  // A start later than `now`, as with clocks that disagree, counts as no time passed.
  const elapsed = Math.max(0, now - time);
  if (elapsed < MINUTE) return "now";
  const [length, letter] = UNITS.find(([, , end]) => elapsed < end)!;
  return `${Math.floor(elapsed / length)}${letter}`;
}

/** `"0:05"`, `"1:02:03"` */
export function formatElapsedClock(start: string | null | undefined, now: number): string {
  const began = parseTimestamp(start);
  const seconds = began === 0 ? 0 : Math.floor(Math.max(0, now - began) / SECOND);
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const tail = twoDigits(seconds % 60);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${tail}` : `${minutes}:${tail}`;
}

/**
 * A missing time also reads "Finished just now", since "Finished  ago" would have a gap in it.
 */
export function formatFinishedAgo(text: string | null | undefined, now: number): string {
  const relative = formatRelativeTime(text, now);
  return relative === "" || relative === "now" ? "Finished just now" : `Finished ${relative} ago`;
}
