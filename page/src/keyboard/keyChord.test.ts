/*
 * Follows a written shortcut through its use: parseKeyChord reads the text, formatShortcutLabel
 * writes it for a platform, and matchesKeyChord compares the parsed chord with a pressed key. The
 * cases stand in tables, and one row gives the answers for macOS and for elsewhere side by side.
 * The bindings in COMMANDS are parsed as well, so a key text there that is no chord fails here.
 */
import { COMMANDS } from "@corvane/agent";
import { expect, test } from "vitest";
import { formatShortcutLabel, parseKeyChord } from "./keyChord.ts";
import { matchesKeyChord, type PressedKey } from "./matchKeyChord.ts";

test("a chord is written by the rules, or it is none", () => {
  const written = ["Mod+Shift+Z", "Ctrl+Alt+0", "F12", "Mod+=", "PageDown"];
  // Ranks must rise: Shift+Mod gives 3 and 0, Mod+Mod gives 0 and 0. An empty part has rank -1, so
  // "Mod++K" and "+K" fail, too. "K+" has an empty key, and toString is refused since only own
  // entries of the punctuation table count.
  const broken = [
    "Shift+Mod+Z",
    "Mod+Ctrl+K",
    "Mod+Mod+K",
    "Mod++K",
    "+K",
    "K+",
    "",
    "z",
    "F13",
    "Win+K",
    "Mod+toString",
  ];
  expect(written.filter((text) => !parseKeyChord(text))).toEqual([]);
  expect(broken.filter(parseKeyChord)).toEqual([]);
  expect(Object.values(COMMANDS).flatMap(({ keys }) => keys.filter((text) => !parseKeyChord(text)))).toEqual([]);
});

test("a shortcut is shown as the platform writes it", () => {
  // "Plus" is no key that a chord can name, so that text comes back unchanged.
  const cases = [
    ["Mod+Shift+Z", "⇧⌘Z", "Ctrl+Shift+Z"],
    ["Ctrl+Alt+Escape", "⌃⌥Esc", "Ctrl+Alt+Esc"],
    ["ArrowLeft", "←", "←"],
    ["Mod+Plus", "Mod+Plus", "Mod+Plus"],
  ];
  for (const [text, mac, other] of cases) {
    expect([formatShortcutLabel(text!, "mac"), formatShortcutLabel(text!, "other")]).toEqual([mac, other]);
  }
});

test("a key matches by its character, or by its place where that says nothing", () => {
  const press = (key: string, code: string, held = ""): PressedKey => ({
    key,
    code,
    metaKey: held.includes("Meta"),
    ctrlKey: held.includes("Ctrl"),
    altKey: held.includes("Alt"),
    shiftKey: held.includes("Shift"),
  });
  // Key and code differ on purpose in some rows: the German Z has the code KeyY and still matches
  // Mod+Z.
  const cases: [chord: string, event: PressedKey, onMac: boolean, elsewhere: boolean][] = [
    ["Mod+Shift+Z", press("Z", "KeyZ", "Meta Shift"), true, false],
    ["Mod+Shift+Z", press("Z", "KeyZ", "Ctrl Shift"), false, true],
    ["Mod+Shift+Z", press("Z", "KeyZ", "Ctrl Shift Meta"), false, false],
    ["Ctrl+Z", press("z", "KeyZ", "Ctrl"), true, true],
    // A Cyrillic layout, a German one, and Alt on macOS.
    ["Mod+Z", press("я", "KeyZ", "Meta"), true, false],
    ["Mod+Z", press("y", "KeyZ", "Ctrl"), false, false],
    ["Mod+Z", press("z", "KeyY", "Ctrl"), false, true],
    ["Alt+B", press("∫", "KeyB", "Alt"), true, true],
    ["Q", press("'", "KeyQ"), false, false],
    ["Mod+1", press("&", "Digit1", "Meta"), true, false],
    ["Shift+=", press("+", "Equal", "Shift"), true, true],
    [",", press(",", "KeyM"), true, true],
    ["Space", press(" ", "Space"), true, true],
    ["Delete", press("Delete", "Delete"), true, true],
    ["Delete", press("Delete", "Delete", "Shift"), false, false],
  ];
  for (const [text, event, onMac, elsewhere] of cases) {
    const chord = parseKeyChord(text)!;
    const seen = [matchesKeyChord(event, chord, "mac"), matchesKeyChord(event, chord, "other")];
    expect(seen, `${text}: ${JSON.stringify(event)}`).toEqual([onMac, elsewhere]);
  }
});
