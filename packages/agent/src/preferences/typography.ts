/*
 * Resolves the stored font family and chat font size, with fallbacks for unusable values.
 */
import { clampNumber } from "@corvane/sound-catalog";

export const FONT_FAMILY_STACKS = {
  helvetica: "'Helvetica Neue', Helvetica, Arial, sans-serif",
  system: "-apple-system, BlinkMacSystemFont, 'Segoe UI', system-ui, sans-serif",
} as const;
export type FontFamily = keyof typeof FONT_FAMILY_STACKS;

export function resolveFontFamily(value: unknown): FontFamily {
  return value === "system" ? "system" : "helvetica";
}

export function resolveChatFontSizePx(value: unknown): number {
  // Clamps, then rounds: 9.4 gives 10 and 25 gives 20, but the string "25" gives the default 13.
  return Math.round(clampNumber(value, 10, 20, 13));
}
