/*
 * Turns a volume in decibels into the factor for the host and the text for the user. The lowest
 * setting counts as silence in both.
 */
import { FILE_BROWSER_PREVIEW_GAIN_MIN_DB, resolveFileBrowserPreviewGainDb } from "@corvane/agent";

export const isPreviewMuted = (gainDb: number): boolean => gainDb <= FILE_BROWSER_PREVIEW_GAIN_MIN_DB;

export function previewGainFromDb(gainDb: number): number {
  const resolved = resolveFileBrowserPreviewGainDb(gainDb);
  return isPreviewMuted(resolved) ? 0 : 10 ** (resolved / 20);
}

export function formatPreviewGainDb(gainDb: number): string {
  if (isPreviewMuted(gainDb)) return "-∞";
  // A value just below 0 rounds to "-0".
  const rounded = Math.round(gainDb) || 0;
  return rounded > 0 ? `+${rounded}` : `${rounded}`;
}
