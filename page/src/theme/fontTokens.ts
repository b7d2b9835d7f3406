/*
 * Defines the font size tokens and writes them, with the font family, to the root. The chat size
 * is the one value the user sets; heading, title, lead and display are computed from it in CSS,
 * while ui and util stay fixed.
 */
import { FONT_FAMILY_STACKS, type FontFamily, resolveChatFontSizePx, resolveFontFamily } from "@corvane/agent";

export const DEFAULT_CHAT_FONT_SIZE_PX = resolveChatFontSizePx(undefined);
/**
 * This and the maximum are found by giving the resolver numbers beyond its range, so the limits
 * are kept in one place. It works only while the resolver clamps such numbers.
 */
export const MIN_CHAT_FONT_SIZE_PX = resolveChatFontSizePx(0);
export const MAX_CHAT_FONT_SIZE_PX = resolveChatFontSizePx(Number.MAX_VALUE);
export const DEFAULT_FONT_FAMILY = resolveFontFamily(undefined);

/** Settings, dialogs and the chat follow the size that the user chose, and the larger sizes follow it. */
export const FONT_SIZE_TOKEN_DEFAULTS = {
  "--ravo-font-size-ui": "12px",
  "--ravo-font-size-chat": `${DEFAULT_CHAT_FONT_SIZE_PX}px`,
  "--ravo-font-size-util": "10px",
  "--ravo-font-size-heading": "calc(var(--ravo-font-size-chat) + 1px)",
  "--ravo-font-size-title": "calc(var(--ravo-font-size-chat) + 3px)",
  "--ravo-font-size-lead": "calc(var(--ravo-font-size-chat) * 1.5)",
  "--ravo-font-size-display": "calc(var(--ravo-font-size-chat) * 3)",
} as const;

type FontSizeTokenName = keyof typeof FONT_SIZE_TOKEN_DEFAULTS;
export const FONT_SIZE_TOKEN_NAMES = Object.keys(FONT_SIZE_TOKEN_DEFAULTS) as FontSizeTokenName[];

export function applyFontSizeTokens(root: HTMLElement, chatFontSizePx: number): void {
  // With 14 the heading becomes 15px, the title 17px, the lead 21px and the display size 42px.
  const sizes = { ...FONT_SIZE_TOKEN_DEFAULTS, "--ravo-font-size-chat": `${chatFontSizePx}px` };
  for (const name of FONT_SIZE_TOKEN_NAMES) root.style.setProperty(name, sizes[name]);
}

export function clearFontSizeTokens(root: HTMLElement): void {
  for (const name of FONT_SIZE_TOKEN_NAMES) root.style.removeProperty(name);
}

export function applyFontFamily(root: HTMLElement, fontFamily: FontFamily): void {
  root.style.setProperty("--font-studio", FONT_FAMILY_STACKS[fontFamily]);
}

/** For text that is drawn on a canvas. */
export function readFontSizeToken(name: FontSizeTokenName): string {
  // An unset property reads as an empty string, which leads to the default.
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim() || FONT_SIZE_TOKEN_DEFAULTS[name];
}
