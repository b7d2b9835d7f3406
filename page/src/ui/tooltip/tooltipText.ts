import { splitShortcutKeycaps } from "../shortcuts/splitKeycaps.ts";

interface TooltipText {
  readonly label: string;
  readonly keycaps: readonly string[];
}

const SHORTCUT = new RegExp(
  [
    "^(?:[⌃⌥⇧⌘]+\\S+",
    "(?:Ctrl\\+|Alt\\+|Shift\\+)+\\S+",
    "[A-Z0-9]|F[1-9]|F1[0-2]|Space|Esc|Enter|Tab|Delete|Backspace|Home|End|PageUp|PageDown|[←→↑↓])$",
  ].join("|"),
);

/** Takes a shortcut in parentheses off the end of a title: "Undo (⌘Z)". Any other text stays whole. */
export function parseTooltipText(title: string): TooltipText {
  const text = title.trim();
  const [, label, shortcut] = /^(.*\S)\s+\(([^()]+)\)$/s.exec(text) ?? [];
  if (!label || !shortcut || !SHORTCUT.test(shortcut)) return { label: text, keycaps: [] };
  return { label, keycaps: splitShortcutKeycaps(shortcut) };
}
