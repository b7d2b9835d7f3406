/*
 * Checks that the head's script and applyThemeShell leave the same marks on the root. The script
 * is read as text and run in a fresh context with fake browser objects, while the page's function
 * gets a fake root of the same kind; each records what was set, and the records are compared.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { FONT_FAMILY_STACKS } from "@corvane/agent";
import { expect, test } from "vitest";
import { AGENT_THEMES } from "./agentThemes.ts";
import { applyThemeShell } from "./applyTheme.ts";
import type { SystemColorScheme } from "./systemColorScheme.ts";

const SCRIPT = readFileSync(join(import.meta.dirname, "firstPaint", "first-paint.js"), "utf8");

/**
 * Attributes and style properties land in one record, so a single toEqual covers both and also
 * catches anything extra.
 */
function fakeRoot() {
  const seen: Record<string, string> = {};
  const set = (name: string, value: string) => {
    seen[name] = value;
  };
  return {
    seen,
    element: {
      setAttribute: set,
      style: {
        setProperty: set,
        // Both sides assign style.colorScheme directly, which setProperty wouldn't see.
        set colorScheme(value: string) {
          set("color-scheme", value);
        },
      },
    },
  };
}

function paint(stored: { theme?: string; typography?: string }, scheme: SystemColorScheme = "dark") {
  const { seen, element } = fakeRoot();
  const values: Record<string, string | undefined> = {
    "ravo.agent.themePreference": stored.theme,
    "ravo.agent.typographyPreference": stored.typography,
  };
  runInNewContext(SCRIPT, {
    document: { documentElement: element },
    localStorage: { getItem: (key: string) => values[key] ?? null },
    // Only the contrast query contains the word "contrast", so "light with contrast" answers true
    // to it and false to the dark query.
    matchMedia: (query: string) => ({
      matches: query.includes("contrast") ? scheme.endsWith("contrast") : scheme.startsWith("dark"),
    }),
  });
  return seen;
}

function shell(...[preference, scheme]: [Parameters<typeof applyThemeShell>[0], SystemColorScheme]) {
  const { seen, element } = fakeRoot();
  applyThemeShell(preference, scheme, element as unknown as HTMLElement);
  return seen;
}

test("the first paint has the same colours as the theme that the page applies later", () => {
  for (const { id } of AGENT_THEMES) expect(paint({ theme: id })).toEqual(shell(id, "dark"));
  // "custom" shows Studio even on a light system.
  expect(paint({ theme: "custom" }, "light")).toEqual(shell("studio", "dark"));
  for (const scheme of ["dark", "light", "dark with contrast", "light with contrast"] as const) {
    // "toString" exists on every plain object by inheritance, so it shows that the script checks
    // for own keys only.
    for (const theme of [undefined, "system", "midnight", "toString"]) {
      expect(paint({ theme }, scheme)).toEqual(shell("system", scheme));
    }
  }
});

test("the first paint has the stored text size and font, and survives a broken record", () => {
  const typography = (record: unknown) => {
    const seen = paint({ theme: "paper", typography: typeof record === "string" ? record : JSON.stringify(record) });
    expect(seen).toMatchObject(shell("paper", "dark"));
    return [seen["--ravo-font-size-chat"], seen["--font-studio"]];
  };
  // 25 is capped at 20, 9.6 and 12.5 are rounded, and the text "15" is ignored because it isn't a
  // number.
  for (const [size, shown] of [
    [25, "20px"],
    [9.6, "10px"],
    [12.5, "13px"],
    ["15", undefined],
  ]) {
    expect(typography({ chatFontSizePx: size })).toEqual([shown, undefined]);
  }
  for (const [family, stack] of Object.entries(FONT_FAMILY_STACKS)) {
    expect(typography({ fontFamily: family })).toEqual([undefined, stack]);
  }
  // "{" can't be parsed and "null" has no fields to read; both throw after the colours are set, so
  // the shell still matches.
  for (const broken of ["{", "null", { fontFamily: "constructor" }]) {
    expect(typography(broken)).toEqual([undefined, undefined]);
  }
});
