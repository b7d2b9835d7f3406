/*
 * Resolves a stored theme to a current one. Older names are translated first, so "midnight" gives
 * "studio"; an unknown name such as "neon" ends at "system", the first choice.
 */
import { resolveChoice } from "./choice.ts";

const THEME_PREFERENCES = ["system", "studio", "paper", "high-contrast-dark", "high-contrast-light", "custom"] as const;
export type ThemePreference = (typeof THEME_PREFERENCES)[number];

/** What themes were called in earlier versions. */
const OLDER_NAMES = new Map<unknown, ThemePreference>([
  ["dark", "studio"],
  ["midnight", "studio"],
  ["light", "paper"],
  ["sepia", "paper"],
  ["mono", "high-contrast-dark"],
]);

export const resolveTheme = (value: unknown): ThemePreference =>
  OLDER_NAMES.get(value) ?? resolveChoice(THEME_PREFERENCES, value);
