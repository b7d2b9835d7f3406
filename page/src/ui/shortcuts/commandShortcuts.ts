import { COMMANDS, type CommandDefinition, type CommandId } from "@corvane/agent";
import { detectKeyboardPlatform, formatShortcutLabel, type KeyboardPlatform } from "../../keyboard/index.ts";

/** The first shortcut of a command as the platform writes it; nothing when it has none. */
export function formatCommandShortcut(id: CommandId, platform = detectKeyboardPlatform()): string | undefined {
  const [first] = keysOf(id);
  return first && formatShortcutLabel(first, platform);
}

export function formatCommandShortcuts(id: CommandId, platform = detectKeyboardPlatform()): string {
  return keysOf(id)
    .map((keys) => formatShortcutLabel(keys, platform))
    .join(" / ");
}

/** A `title` for whatever runs the command. The tooltip draws the shortcut as key caps. */
export function formatCommandTitle(
  id: CommandId,
  label: string = COMMANDS[id].label,
  platform = detectKeyboardPlatform(),
): string {
  const shortcut = formatCommandShortcut(id, platform);
  return shortcut ? `${label} (${shortcut})` : label;
}

const keysOf = (id: CommandId): CommandDefinition["keys"] => COMMANDS[id].keys;

/** What the pointer does with a key held: no commands, but shown beside them. */
export const GESTURE_SHORTCUTS = {
  "scroll-zoom": "Mod+Scroll",
  "scroll-sideways": "Shift+Scroll",
  "app-zoom-in": "Mod+Plus",
  "app-zoom-out": "Mod+Minus",
} as const;

const GESTURE_KEY_LABELS: Readonly<Record<string, string>> = { Scroll: "Scroll", Plus: "+", Minus: "−" };

export function formatGestureShortcut(
  gesture: keyof typeof GESTURE_SHORTCUTS,
  platform: KeyboardPlatform = detectKeyboardPlatform(),
): string {
  const [modifier, key] = GESTURE_SHORTCUTS[gesture].split("+") as [string, string];
  // Formatted with a key that every chord may have, since none of these is one.
  const chord = formatShortcutLabel(`${modifier}+A`, platform);
  return chord.slice(0, -1) + (GESTURE_KEY_LABELS[key] ?? key);
}
