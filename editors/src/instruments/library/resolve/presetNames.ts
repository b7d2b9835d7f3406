import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { isSyntheticPresetId, isSynthFactoryPresetId, isUserPresetId } from "@corvane/sound-catalog";

const DEFAULT_VARIANT = ":default";

/** A preset's id or name as people read it: without the "default" that only tells variants apart. */
export function formatPresetLabel(text: unknown): string {
  const given = typeof text === "string" ? text.trim() : "";
  if (!given || isSyntheticPresetId(given)) return given;
  if (given.toLowerCase().endsWith(DEFAULT_VARIANT)) return given.slice(0, -DEFAULT_VARIANT.length);
  return given.replace(/\s+default$/i, "").trim() || given;
}

/** In which two spellings of a name are the same. */
export const normalizePresetKey = (text: unknown): string =>
  formatPresetLabel(text).replace(/\s+/g, " ").trim().toLowerCase();

/** Without a list, or with an empty one, every preset is allowed. */
export function isPresetAllowed(presetId: string, allowedPresetIds?: readonly string[]): boolean {
  if (!allowedPresetIds?.length) return true;
  const allowed = new Set(allowedPresetIds.map((id) => id.trim().toLowerCase()));
  const instrument = instrumentBaseId(presetId);
  return [normalizeInstrumentDisplayId(presetId), instrument, instrument + DEFAULT_VARIANT].some((id) =>
    allowed.has(id.toLowerCase()),
  );
}

/** "init" also stands for the library's instruments, which begin with a plain sound. */
export function presetKind(presetId: string): "user" | "factory" | "init" {
  if (isUserPresetId(presetId)) return "user";
  return isSynthFactoryPresetId(presetId) ? "factory" : "init";
}
