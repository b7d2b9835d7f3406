/*
 * Checks the way of a shortcut from a command's definition to what is drawn: its text for each
 * platform, its split into keycaps, its removal from a tooltip's title and its place in the help.
 * The platform is passed in wherever it matters, so the results don't depend on the machine that
 * runs the tests.
 */
import { expect, test } from "vitest";
import { parseTooltipText } from "../tooltip/tooltipText.ts";
import { formatCommandShortcuts, formatCommandTitle, formatGestureShortcut } from "./commandShortcuts.ts";
import { buildShortcutHelpSections } from "./shortcutHelp.ts";
import { splitShortcutAlternatives, splitShortcutKeycaps } from "./splitKeycaps.ts";

test("commands and gestures are written as the platform does", () => {
  expect(formatCommandTitle("app.settings", undefined, "mac")).toBe("Settings… (⌘,)");
  expect(formatCommandTitle("app.settings", "Preferences", "other")).toBe("Preferences (Ctrl+,)");
  expect(formatCommandTitle("export.midi", undefined, "mac")).toBe("Export MIDI");
  expect(formatCommandShortcuts("transport.play-stop", "mac")).toBe("Space / ⇧Space");
  const gestures = ["scroll-zoom", "scroll-sideways", "app-zoom-in", "app-zoom-out"] as const;
  const written = (platform: "mac" | "other") => gestures.map((id) => formatGestureShortcut(id, platform));
  // The minus is the mathematical sign, not a hyphen, so an expectation typed with "-" would fail.
  expect(written("mac")).toEqual(["⌘Scroll", "⇧Scroll", "⌘+", "⌘−"]);
  expect(written("other")).toEqual(["Ctrl+Scroll", "Shift+Scroll", "Ctrl++", "Ctrl+−"]);
});

test("a shortcut falls into its keys", () => {
  // In "Ctrl++" the first plus joins and the second is the key. "Shift+" stays whole because a
  // joining plus needs something after it, and "⇧⌘" gives modifiers alone.
  const cases: [string, string[]][] = [
    ["⌘⇧V", ["⌘", "⇧", "V"]],
    ["Ctrl+Shift+V", ["Ctrl", "Shift", "V"]],
    ["Ctrl++", ["Ctrl", "+"]],
    ["Shift", ["Shift"]],
    ["Shift+", ["Shift+"]],
    ["⇧⌘", ["⇧", "⌘"]],
    ["Space", ["Space"]],
  ];
  for (const [text, keys] of cases) expect(splitShortcutKeycaps(text), text).toEqual(keys);
  expect(splitShortcutAlternatives("Space / ⇧Space")).toEqual([["Space"], ["⇧", "Space"]]);
});

test("a tooltip draws a shortcut at the end of a title as keys, and leaves other parentheses alone", () => {
  // "AB" and "hz" stay in the label because a bare key must be one capital or digit, or a known
  // name. "(R)" has no label before it, and "Undo(R)" has no space.
  const cases: [string, string, string[]][] = [
    [" Undo (⌘Z) ", "Undo", ["⌘", "Z"]],
    ["Zoom\nin (Ctrl+Shift+=)", "Zoom\nin", ["Ctrl", "Shift", "="]],
    ["Record (R)", "Record", ["R"]],
    ["Help (F12)", "Help", ["F12"]],
    ["Cutoff (hz)", "Cutoff (hz)", []],
    ["Mix (AB)", "Mix (AB)", []],
    ["(R)", "(R)", []],
    ["Undo(R)", "Undo(R)", []],
  ];
  for (const [title, label, keycaps] of cases) expect(parseTooltipText(title), title).toEqual({ label, keycaps });
});

test("the help lists commands that have keys, by group and then by surface", () => {
  const sections = buildShortcutHelpSections("other");
  expect(sections.map(({ title }) => title)).toEqual(["General", "Detail Panel", "View", "Arrangement", "Piano roll"]);
  // Picks the first and fifth sections, which relies on the order of titles checked just above.
  const [general, , , , pianoRoll] = sections.map(({ rows }) => rows);
  expect(general).toContainEqual({ label: "Settings", keys: "Ctrl+," });
  expect(general).toContainEqual({ label: "Play or Stop", keys: "Space / Shift+Space" });
  expect(pianoRoll).toContainEqual({ label: "Move Up", keys: "↑" });
  expect(general?.map(({ label }) => label)).not.toContain("Move Up");
});
