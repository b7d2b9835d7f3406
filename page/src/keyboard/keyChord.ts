import type { KeyboardPlatform } from "./keyboardPlatform.ts";

/** In the order in which a chord names them. */
export const KEY_CHORD_MODIFIERS = ["Mod", "Ctrl", "Alt", "Shift"] as const;

export const NAMED_CHORD_KEYS = [
  "Space",
  "Enter",
  "Escape",
  "Tab",
  "Delete",
  "Backspace",
  "ArrowUp",
  "ArrowDown",
  "ArrowLeft",
  "ArrowRight",
  "Home",
  "End",
  "PageUp",
  "PageDown",
] as const;

/** Where each punctuation key lies, since its character depends on the layout and on Shift. */
export const PUNCTUATION_KEY_CODES: Readonly<Record<string, string>> = {
  "=": "Equal",
  "-": "Minus",
  ",": "Comma",
  ".": "Period",
  "/": "Slash",
  ";": "Semicolon",
  "'": "Quote",
  "[": "BracketLeft",
  "]": "BracketRight",
  "\\": "Backslash",
  "`": "Backquote",
};

export interface KeyChord {
  /** Command on macOS, Control elsewhere. */
  readonly mod: boolean;
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  readonly key: string;
}

/** Reads a text like "Mod+Shift+Z". Null when it isn't written by the rules. */
export function parseKeyChord(text: string): KeyChord | null {
  const modifiers = text.split("+");
  const key = modifiers.pop()!;
  const ranks = modifiers.map((modifier) => KEY_CHORD_MODIFIERS.indexOf(modifier as never));
  const isInOrder = ranks.every((rank, index) => rank > (ranks[index - 1] ?? -1));
  const [mod, ctrl, alt, shift] = KEY_CHORD_MODIFIERS.map((modifier) => modifiers.includes(modifier));
  if (!isInOrder || (mod && ctrl) || !isChordKey(key)) return null;
  return { mod: mod!, ctrl: ctrl!, alt: alt!, shift: shift!, key };
}

const isChordKey = (key: string) =>
  /^(?:[A-Z0-9]|F[1-9]|F1[0-2])$/.test(key) ||
  Object.hasOwn(PUNCTUATION_KEY_CODES, key) ||
  NAMED_CHORD_KEYS.includes(key as never);

const KEY_LABELS: Readonly<Record<string, string>> = {
  Escape: "Esc",
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
};

export function formatKeyChord({ mod, ctrl, alt, shift, key }: KeyChord, platform: KeyboardPlatform): string {
  const label = KEY_LABELS[key] ?? key;
  if (platform === "mac") return `${ctrl ? "⌃" : ""}${alt ? "⌥" : ""}${shift ? "⇧" : ""}${mod ? "⌘" : ""}${label}`;
  return [(mod || ctrl) && "Ctrl", alt && "Alt", shift && "Shift", label].filter(Boolean).join("+");
}

/** How the platform writes a shortcut. A text that is no chord stays as it is. */
export function formatShortcutLabel(text: string, platform: KeyboardPlatform): string {
  const chord = parseKeyChord(text);
  return chord ? formatKeyChord(chord, platform) : text;
}
