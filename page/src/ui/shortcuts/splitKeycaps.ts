/** Draws a formatted shortcut with one key a cap: "⌘⇧V" as ⌘, ⇧ and V, "Ctrl++" as Ctrl and +. */
export function splitShortcutKeycaps(shortcut: string): string[] {
  const [symbols = ""] = /^[⌃⌥⇧⌘]*/.exec(shortcut) ?? [];
  const names = symbols ? [] : (/^(?:(?:Ctrl|Alt|Shift)\+(?=.))*/.exec(shortcut)?.[0].split("+").slice(0, -1) ?? []);
  const modifiers = symbols ? [...symbols] : names;
  const key = shortcut.slice(symbols.length || names.join("+").length + (names.length > 0 ? 1 : 0));
  return key ? [...modifiers, key] : modifiers;
}

/** The same for a text that offers several, such as "Space / ⇧Space". */
export const splitShortcutAlternatives = (text: string): string[][] => text.split(" / ").map(splitShortcutKeycaps);
