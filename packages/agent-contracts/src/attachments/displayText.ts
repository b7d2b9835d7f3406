import { cutText } from "@corvane/sound-catalog";

/**
 * A file, part or instrument name as people and the agent see it: on one line, without invisible characters, and at most
 * `maxChars` UTF-16 code units long.
 */
export function cleanDisplayText(value: string, maxChars: number): string {
  const text = value
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, " ")
    .replace(/ {2,}/g, " ")
    .trim();
  return text.length > maxChars ? cutText(text, maxChars).trim() : text;
}
