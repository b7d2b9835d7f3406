/*
 * Puts a theme and the typography settings on the root element as attributes and inline CSS
 * properties. Preference and system scheme are resolved to an id, the id to a definition, and its
 * values are then written either as the small shell set or in full. applyAppearance does the full
 * job and returns the function that undoes it.
 */
import type { FontFamily, ThemePreference } from "@corvane/agent";
import { type AgentThemeDefinition, getAgentTheme } from "./agentThemes.ts";
import { applyFontFamily, applyFontSizeTokens, clearFontSizeTokens } from "./fontTokens.ts";
import { readThemePreference } from "./storedAppearance.ts";
import { getSystemColorScheme, resolveEffectiveThemeId, type SystemColorScheme } from "./systemColorScheme.ts";
import { SHELL_THEME_TOKENS, THEME_TOKEN_NAMES } from "./themeTokens.ts";

/** Does again, with the page's own rules, what the head's script did for the first paint. */
export function applyStoredTheme(): void {
  applyThemeShell(readThemePreference() ?? "system", getSystemColorScheme(), document.documentElement);
}

/**
 * Sets exactly what the first-paint script sets for a theme. firstPaint.test.ts compares the two
 * results whole, so a token added to the shell has to be added to the script as well.
 */
export function applyThemeShell(
  preference: ThemePreference,
  scheme: SystemColorScheme,
  root: HTMLElement | null,
): void {
  if (!root) return;
  const theme = getAgentTheme(resolveEffectiveThemeId(preference, scheme));
  root.setAttribute("data-agent-theme", theme.base);
  root.setAttribute("data-agent-theme-id", theme.id);
  root.style.colorScheme = theme.base;
  for (const name of SHELL_THEME_TOKENS) root.style.setProperty(name, theme.tokens[name]);
}

export interface Appearance {
  readonly preference: ThemePreference;
  readonly scheme: SystemColorScheme;
  readonly chatFontSizePx: number;
  readonly fontFamily: FontFamily;
}

/** Puts everything that a theme and the typography settings decide on the root, and answers how to take it back. */
export function applyAppearance(root: HTMLElement, appearance: Appearance): () => void {
  const { preference, scheme, chatFontSizePx, fontFamily } = appearance;
  const theme = getAgentTheme(resolveEffectiveThemeId(preference, scheme));
  applyThemeShell(preference, scheme, root);
  applyThemeTokens(root, theme);
  applyFontSizeTokens(root, chatFontSizePx);
  applyFontFamily(root, fontFamily);
  // Removes tokens and font properties without looking at their present values, so it has to run
  // before the next appearance is applied, or it would strip the new one.
  return () => {
    clearThemeTokens(root, theme);
    clearFontSizeTokens(root);
    root.style.removeProperty("--font-studio");
    root.style.removeProperty("color-scheme");
    // Somebody else may have set them since.
    if (root.getAttribute("data-agent-theme") === theme.base) root.removeAttribute("data-agent-theme");
    if (root.getAttribute("data-agent-theme-id") === theme.id) root.removeAttribute("data-agent-theme-id");
  };
}

/**
 * Track colours go out as bare channels, such as "201 203 207" for --track-0, which lets a style
 * rule add its own alpha.
 */
export function applyThemeTokens(root: HTMLElement, { tokens, trackColors }: AgentThemeDefinition): void {
  for (const name of THEME_TOKEN_NAMES) root.style.setProperty(name, tokens[name]);
  for (const [index, color] of trackColors.entries()) root.style.setProperty(`--track-${index}`, color.join(" "));
}

export function clearThemeTokens(root: HTMLElement, { trackColors }: AgentThemeDefinition): void {
  for (const name of THEME_TOKEN_NAMES) root.style.removeProperty(name);
  for (const index of trackColors.keys()) root.style.removeProperty(`--track-${index}`);
}
