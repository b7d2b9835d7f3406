/// <reference path="../ui/css.d.ts" />
export { AgentThemeProvider, useAgentTheme } from "./AgentThemeProvider.tsx";
export { AGENT_THEMES, type RgbColor } from "./agentThemes.ts";
export { applyStoredTheme } from "./applyTheme.ts";
export { getEffectColors } from "./effectColors.ts";
export { readThemePreference } from "./storedAppearance.ts";
export { ThemePicker } from "./ThemePicker.tsx";
export type { ThemeBase } from "./themeLayers.ts";
export {
  getTrackColor,
  pickTrackColorIndex,
  TRACK_PALETTE_SIZE,
  trackAccent,
  trackColorHex,
  trackColorRgba,
  trackFill,
  trackStyle,
  wrapPaletteIndex,
} from "./trackColors.ts";
