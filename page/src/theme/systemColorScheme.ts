import type { ThemePreference } from "@corvane/agent";
import type { AgentThemeId } from "./agentThemes.ts";
import type { ThemeBase } from "./themeLayers.ts";

/** What the operating system asks for. */
export type SystemColorScheme = ThemeBase | `${ThemeBase} with contrast`;

const DARK_SCHEME_QUERY = "(prefers-color-scheme: dark)";
/** The page keeps its own colours where the system forces some, so its themes with high contrast stand for those. */
const CONTRAST_QUERY = "(prefers-contrast: more), (forced-colors: active)";

export const SYSTEM_THEME_BY_SCHEME = {
  dark: "studio",
  light: "paper",
  "dark with contrast": "high-contrast-dark",
  "light with contrast": "high-contrast-light",
} as const satisfies Record<SystemColorScheme, AgentThemeId>;

export function getSystemColorScheme(): SystemColorScheme {
  try {
    const base = window.matchMedia(DARK_SCHEME_QUERY).matches ? "dark" : "light";
    return window.matchMedia(CONTRAST_QUERY).matches ? `${base} with contrast` : base;
  } catch {
    return "dark";
  }
}

/** Answers how to stop listening. */
export function watchSystemColorScheme(onChange: () => void): () => void {
  const queries = [DARK_SCHEME_QUERY, CONTRAST_QUERY].map((query) => window.matchMedia?.(query));
  for (const query of queries) query?.addEventListener("change", onChange);
  return () => {
    for (const query of queries) query?.removeEventListener("change", onChange);
  };
}

/** Answers "custom" for "custom", which `getAgentTheme` knows. */
export function resolveEffectiveThemeId(
  preference: ThemePreference,
  scheme: SystemColorScheme,
): AgentThemeId | "custom" {
  return preference === "system" ? SYSTEM_THEME_BY_SCHEME[scheme] : preference;
}
