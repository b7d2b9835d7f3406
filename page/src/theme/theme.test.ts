/*
 * Tests the theme data, the colours of tracks and effects, and the stored copies of the settings.
 * Colours depend on the active theme, which is shared module state, and on the global document;
 * storage is reached through a global too. The tests replace these as they go, and the order of
 * the steps within a test matters.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setActiveTheme } from "./activeTheme.ts";
import { AGENT_THEMES, getAgentTheme } from "./agentThemes.ts";
import { getEffectColors } from "./effectColors.ts";
import {
  readThemePreference,
  readTypographyPreference,
  writeThemePreference,
  writeTypographyPreference,
} from "./storedAppearance.ts";
import { THEME_TOKEN_NAMES } from "./themeTokens.ts";
import { getTrackColor, pickTrackColorIndex, trackColorHex, trackColorRgba } from "./trackColors.ts";

// Without this, a theme or a fake global set by one test would change the colours that the next
// one sees.
afterEach(() => {
  setActiveTheme(undefined);
  vi.unstubAllGlobals();
});

test("every theme gives each of the 74 tokens a value, and 8 track colours", () => {
  expect(new Set(THEME_TOKEN_NAMES).size).toBe(74);
  for (const { tokens, trackColors } of AGENT_THEMES) {
    // Comparing sorted keys finds a forgotten token as well as one that isn't in the list, which
    // the cast in buildThemeTokens would let through.
    expect(Object.keys(tokens).sort()).toEqual([...THEME_TOKEN_NAMES].sort());
    expect(trackColors).toHaveLength(8);
  }
  expect(getAgentTheme("custom").id).toBe("studio");
  // What a theme sets for itself holds over what its mode has.
  expect(getAgentTheme("high-contrast-dark").tokens["--agent-text-3"]).toContain("76%");
  expect(getAgentTheme("paper").tokens["--agent-surface-bubble"]).toBe("#FFFFFF");
});

test("track colours follow the shown theme, else the page's mark, else the dark standard", () => {
  expect(trackColorHex(3)).toBe("#f9e2af");
  // Answers the same base for any selector and any attribute, as if the page were already marked.
  const mark = (base: string) => ({ querySelector: () => ({ getAttribute: () => base }) });
  vi.stubGlobal("document", mark("light"));
  expect(trackColorHex(3)).toBe("#d2af4b");

  setActiveTheme(getAgentTheme("high-contrast-light"));
  expect(getTrackColor(1)).toEqual([254, 90, 120]);
  expect(getTrackColor(1, "light")).toEqual([254, 90, 120]);
  // The active theme is light, so asking for "dark" gives Studio's colour. Asking for "light"
  // above keeps the active theme's own colour and not Paper's.
  expect(getTrackColor(3, "dark")).toEqual([249, 226, 175]);
  // Index 9 wraps around the 8 colours to 1.
  expect(trackColorRgba(9, 0.5)).toBe("rgba(254, 90, 120, 0.5)");
});

test("an effect has its track's colour, a fixed one of its kind, or the one that was chosen", () => {
  const colors = [0, 1, 2, 3, 4, 5, 6, 7].map((index) => trackColorHex(index));
  expect(getEffectColors(-1).eq).toBe(colors[7]);
  expect(getEffectColors(Number.NaN).eq).toBe(colors[0]);
  // The track's index 5 plays no part here: the defaults run from 1 to 7, and reverb and spectrum
  // both have 0.
  expect(Object.values(getEffectColors(5, { mode: "rainbow" }))).toEqual([...colors.slice(1), colors[0], colors[0]]);
  const chosen = getEffectColors(5, { mode: "custom", custom: { eq: 7, delay: 1.5 } });
  // Only eq has a usable choice. 1.5 is not an integer, so delay keeps its default 7, and filter,
  // which has no choice, keeps 1.
  expect([chosen.eq, chosen.delay, chosen.filter]).toEqual([colors[7], colors[7], colors[1]]);
});

test("a new track takes a colour that is free", () => {
  expect(pickTrackColorIndex(0, [])).toBe(0);
  // The 9 counts as 1, so 0 to 6 are taken and 7 is the only one left.
  expect(pickTrackColorIndex(7, [0, 1, 2, 3, 4, 5, 6, 9])).toBe(7);
  // The pick varies, so 200 draws are gathered: each of 1 to 7 has to turn up, while 0 must not,
  // although it isn't in the list of used ones.
  const picks = Array.from({ length: 200 }, () => pickTrackColorIndex(8, [1, 2, 3, 4, 5, 6, 7]));
  expect([...new Set(picks)].sort()).toEqual([1, 2, 3, 4, 5, 6, 7]);
});

test("the stored appearance is read as far as it is valid, and a missing or refusing storage does no harm", () => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  expect([readThemePreference(), readTypographyPreference()]).toEqual([undefined, undefined]);
  writeThemePreference("paper");
  writeTypographyPreference({ chatFontSizePx: 25, fontFamily: "system" });
  // The size is already limited in what is stored, not just when it is read back.
  expect([...stored.values()]).toEqual(["paper", '{"chatFontSizePx":20,"fontFamily":"system"}']);
  expect(readTypographyPreference()).toEqual({ chatFontSizePx: 20, fontFamily: "system" });

  stored.set("ravo.agent.themePreference", "midnight");
  expect(readThemePreference()).toBe("studio");
  for (const [text, read] of [
    ['{"chatFontSizePx":12.5,"fontFamily":"toString"}', { chatFontSizePx: 13 }],
    ['{"chatFontSizePx":"12"}', undefined],
    ["[13]", undefined],
    ["{", undefined],
  ] as const) {
    stored.set("ravo.agent.typographyPreference", text);
    expect(readTypographyPreference()).toEqual(read);
  }

  const refuse = () => {
    throw new Error("denied");
  };
  // Both calls throw now, so the write below passes only if the error is caught.
  vi.stubGlobal("localStorage", { getItem: refuse, setItem: refuse });
  writeThemePreference("paper");
  expect(readThemePreference()).toBeUndefined();
});
