import { decimalText, roundToThousandth } from "./decimalText.ts";

/** The first arrow with a value behind it. The value is a number of beats, or a fraction of a whole note with a count. */
export const DURATION_REGEX = /(?:→|[-–—]\s*>)\s*(\d+\/\d+(?:×[\d.]+)?|[\d.]+)/;

/** `parseDuration("1.5")` is 1.5 beats, and so is `parseDuration("3/8")`. */
export function parseDuration(text: string): number {
  return readDuration(text) ?? 0;
}

/** Null when the text gives no number, such as one of dots only. */
export function readDuration(text: string): number | null {
  const beats = /^[\d.]+$/.test(text) ? Number.parseFloat(text) : readNoteFraction(text);
  return Number.isFinite(beats) ? beats : null;
}

function readNoteFraction(text: string): number {
  const [, numerator, denominator, count = "1"] = /^(\d+)\/(\d+)(?:×([\d.]+))?$/.exec(text) ?? [];
  if (Number(denominator) === 0) return 0;
  return ((4 * Number(numerator)) / Number(denominator)) * Number.parseFloat(count);
}

export function formatDuration(beats: number): string {
  return decimalText(roundToThousandth(beats));
}

/** Replaces the line's duration value and nothing else. */
export function rewriteDuration(line: string, beats: number): string {
  const match = DURATION_REGEX.exec(line);
  if (!match?.[1]) return line;
  const end = match.index + match[0].length;
  return line.slice(0, end - match[1].length) + decimalText(beats) + line.slice(end);
}
