/*
 * Holds the rules for saving a sound as a user preset: what it descends from, whether saving
 * creates or overwrites, and how the button says so.
 */
import {
  isSynthFactoryPresetId,
  isUserPresetId,
  type UserPresetEnvelope,
  type UserPresetLineage,
} from "@corvane/sound-catalog";

/** What a saved sound was made from. */
export function userPresetLineage(
  presetId: string,
  existing?: Pick<UserPresetEnvelope, "lineage"> | null,
): UserPresetLineage | undefined {
  // A copy of user preset U that came from factory preset F records both F and U. Without a known
  // F, only U is recorded.
  if (isUserPresetId(presetId)) {
    const factoryPresetId = existing?.lineage?.factoryPresetId;
    return { ...(factoryPresetId !== undefined && { factoryPresetId }), copiedFromUserPresetId: presetId };
  }
  return isSynthFactoryPresetId(presetId) ? { factoryPresetId: presetId } : undefined;
}

export const ownsUserPreset = (presetId: string, ownedIds: ReadonlySet<string>): boolean =>
  isUserPresetId(presetId) && ownedIds.has(presetId);

type UserPresetSaveMode = "disabled" | "overwrite" | "create";

export function userPresetSaveMode(isOwned: boolean, isChanged: boolean): UserPresetSaveMode {
  // A preset that isn't the user's own can be saved as new even without changes.
  if (!isOwned) return "create";
  return isChanged ? "overwrite" : "disabled";
}

export function userPresetSaveTitle(mode: UserPresetSaveMode, presetName?: string | null): string {
  if (mode === "disabled") return "No changes to save";
  if (mode === "create") return "Save as a new user preset";
  return presetName ? `Overwrite “${presetName}”` : "Overwrite this user preset";
}
