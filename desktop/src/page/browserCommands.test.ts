/*
 * Checks which keystrokes count as the browser's own commands. Each row sets its modifiers over
 * `keys`, where none is held, and names the platform itself. Ctrl+Cmd+F, for one, is let through
 * because a Mac command must come without Ctrl.
 */
import { expect, it } from "vitest";
import { isBrowserCommand } from "./browserCommands.ts";

const keys = { shiftKey: false, ctrlKey: false, metaKey: false, altKey: false };

it.each([
  ["Cmd+N on a Mac", { ...keys, key: "n", metaKey: true }, true, true],
  ["Cmd+H on a Mac, which hides the application", { ...keys, key: "h", metaKey: true }, true, false],
  ["Ctrl+Cmd+F on a Mac, which fills the screen", { ...keys, key: "f", metaKey: true, ctrlKey: true }, true, false],
  ["Ctrl+H elsewhere", { ...keys, key: "h", ctrlKey: true }, false, true],
  ["Shift+Escape, which shows the browser's processes", { ...keys, key: "Escape", shiftKey: true }, false, true],
  ["Ctrl+=, which zooms the browser", { ...keys, key: "=", ctrlKey: true }, false, true],
  ["Escape", { ...keys, key: "Escape" }, false, false],
])("%s", (_, event, isMac, isTaken) => {
  expect(isBrowserCommand(event, isMac)).toBe(isTaken);
});
