import type { ThemePreference } from "@corvane/agent";
import type { AgentThemeId } from "./agentThemes.ts";
import type { ThemeBase } from "./themeLayers.ts";

export const DARK_SCHEME_QUERY = "(prefers-color-scheme: dark)";

export const SYSTEM_THEME_BY_SCHEME = { dark: "studio", light: "paper" } as const satisfies Record<
  ThemeBase,
  AgentThemeId
>;

export function getSystemColorScheme(): ThemeBase {
  try {
    return window.matchMedia(DARK_SCHEME_QUERY).matches ? "dark" : "light";
  } catch {
    return "dark";
  }
}

/** Answers "custom" for "custom", which `getAgentTheme` knows. */
export function resolveEffectiveThemeId(preference: ThemePreference, scheme: ThemeBase): AgentThemeId | "custom" {
  return preference === "system" ? SYSTEM_THEME_BY_SCHEME[scheme] : preference;
}
