// The settings live with the main process. These copies are there before the page has reached it, so that the theme
// and the text size are right at the first paint.
import {
  FONT_FAMILY_STACKS,
  type FontFamily,
  resolveChatFontSizePx,
  resolveFontFamily,
  resolveTheme,
  type ThemePreference,
} from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { pageLogger } from "../log/pageLogger.ts";

/**
 * The first-paint script spells out both keys itself, so renaming one here would cut it off from
 * the stored value.
 */
export const THEME_PREFERENCE_KEY = "ravo.agent.themePreference";
export const TYPOGRAPHY_PREFERENCE_KEY = "ravo.agent.typographyPreference";

interface TypographyPreference {
  readonly chatFontSizePx: number;
  readonly fontFamily: FontFamily;
}

/**
 * Nothing stored gives undefined, which lets the caller choose. Unknown text goes through
 * resolveTheme instead: "midnight" is read as "studio".
 */
export function readThemePreference(): ThemePreference | undefined {
  const stored = readStorage(THEME_PREFERENCE_KEY);
  return stored ? resolveTheme(stored) : undefined;
}

export function writeThemePreference(preference: ThemePreference): void {
  writeStorage(THEME_PREFERENCE_KEY, preference);
}

/**
 * Each field is judged by itself, so a bad font doesn't cost the user a good size: 12.5 with the
 * font "toString" gives just a size of 13.
 */
export function readTypographyPreference(): Partial<TypographyPreference> | undefined {
  const stored = parseRecord(readStorage(TYPOGRAPHY_PREFERENCE_KEY));
  const { chatFontSizePx, fontFamily } = stored;
  const preference: { -readonly [Key in keyof TypographyPreference]?: TypographyPreference[Key] } = {};
  if (Number.isFinite(chatFontSizePx)) preference.chatFontSizePx = resolveChatFontSizePx(chatFontSizePx);
  // An own-key check, because "toString" would be found on the object by inheritance.
  if (typeof fontFamily === "string" && Object.hasOwn(FONT_FAMILY_STACKS, fontFamily)) {
    preference.fontFamily = fontFamily as FontFamily;
  }
  return Object.keys(preference).length > 0 ? preference : undefined;
}

/**
 * Resolves before storing, so a size of 25 is saved as 20.
 */
export function writeTypographyPreference({ chatFontSizePx, fontFamily }: TypographyPreference): void {
  const resolved: TypographyPreference = {
    chatFontSizePx: resolveChatFontSizePx(chatFontSizePx),
    fontFamily: resolveFontFamily(fontFamily),
  };
  writeStorage(TYPOGRAPHY_PREFERENCE_KEY, JSON.stringify(resolved));
}

/**
 * Empty, broken or non-record text becomes an empty record, so the caller can take fields from it
 * without a check.
 */
function parseRecord(text: string | null | undefined): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(text || "null");
    return isRecord(parsed) ? parsed : {};
  } catch {
    return {};
  }
}

function readStorage(key: string) {
  try {
    // Merely touching localStorage can throw when the browser denies storage, so the access itself
    // has to be inside the try.
    return globalThis.localStorage?.getItem(key);
  } catch {
    return undefined;
  }
}

function writeStorage(key: string, value: string) {
  try {
    globalThis.localStorage?.setItem(key, value);
  } catch (error) {
    // The copy only serves early painting, so a failed write is logged and not passed on.
    pageLogger.debug(`"${key}" was not stored`, error);
  }
}
