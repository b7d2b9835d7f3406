import type { KeyboardPlatform } from "./keyboardPlatform.ts";
import { type KeyChord, PUNCTUATION_KEY_CODES } from "./keyChord.ts";

export type PressedKey = Pick<KeyboardEvent, "key" | "code" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">;

export function matchesKeyChord(event: PressedKey, chord: KeyChord, platform: KeyboardPlatform): boolean {
  const { mod, ctrl, alt, shift, key } = chord;
  const isMac = platform === "mac";
  return (
    event.metaKey === (isMac && mod) &&
    event.ctrlKey === (ctrl || (!isMac && mod)) &&
    event.altKey === alt &&
    event.shiftKey === shift &&
    matchesKey(event, key)
  );
}

function matchesKey(event: PressedKey, key: string): boolean {
  if (/^[A-Z]$/.test(key)) return keyEventLetter(event) === key;
  if (/^\d$/.test(key)) return event.key === key || event.code === `Digit${key}`;
  if (key === "Space") return event.key === " " || event.code === "Space";
  return event.key === key || (Object.hasOwn(PUNCTUATION_KEY_CODES, key) && event.code === PUNCTUATION_KEY_CODES[key]);
}

/**
 * The capital letter that a key stands for. Where it writes no Latin character, as on a Cyrillic layout or with Alt on
 * macOS, its place on the keyboard tells.
 */
export function keyEventLetter({ key, code }: Pick<KeyboardEvent, "key" | "code">): string | null {
  if (/^[ -~]$/.test(key)) return /[a-z]/i.test(key) ? key.toUpperCase() : null;
  return /^Key([A-Z])$/.exec(code)?.[1] ?? null;
}
