import { pageLogger } from "../log/pageLogger.ts";
import { type AgentThemeDefinition, getAgentTheme } from "./agentThemes.ts";
import type { ThemeBase } from "./themeLayers.ts";

let activeTheme: AgentThemeDefinition | undefined;

/** Remembers the theme that is shown, for those who ask for colours outside the view tree. */
export function setActiveTheme(theme: AgentThemeDefinition | undefined): void {
  activeTheme = theme;
}

/** The palette of the shown theme, or of the standard theme with the base that is asked for. */
export function getTrackPalette(base?: ThemeBase): AgentThemeDefinition["trackColors"] {
  if (activeTheme && !base) return activeTheme.trackColors;
  const wanted = resolvePaletteBase(base);
  if (activeTheme?.base === wanted) return activeTheme.trackColors;
  return getAgentTheme(wanted === "light" ? "paper" : "studio").trackColors;
}

function resolvePaletteBase(base?: ThemeBase): ThemeBase {
  const known = base ?? activeTheme?.base;
  if (known) return known;
  try {
    const marked = globalThis.document?.querySelector("[data-agent-theme]")?.getAttribute("data-agent-theme");
    return marked === "light" ? "light" : "dark";
  } catch (error) {
    pageLogger.debug("The page's theme could not be read", error);
    return "dark";
  }
}
