/**
 * A file, part or instrument name as people and the agent see it: on one line, without invisible characters, and at most
 * `maxChars` UTF-16 code units long.
 */
export function cleanDisplayText(value: string, maxChars: number): string {
  const text = value
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, " ")
    .replace(/ {2,}/g, " ")
    .trim();
  if (text.length <= maxChars) return text;
  const splitsCharacter = /[\uD800-\uDBFF]/.test(text[maxChars - 1] ?? "") && /[\uDC00-\uDFFF]/.test(text[maxChars]);
  return text.slice(0, splitsCharacter ? maxChars - 1 : maxChars).trim();
}
