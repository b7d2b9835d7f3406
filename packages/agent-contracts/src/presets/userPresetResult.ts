import type { UserPresetEnvelope } from "@corvane/sound-catalog";

/** All that the agent learns of a preset. */
type UserPresetSummary = Pick<UserPresetEnvelope, "id" | "name" | "deviceKind" | "schemaVersion" | "category">;

export const USER_PRESET_RESULT_KEYS = Object.freeze([
  "op",
  "presets",
  "preset",
  "id",
  "name",
  "deviceKind",
  "schemaVersion",
  "category",
] as const);

export function toUserPresetSummary(preset: UserPresetSummary): UserPresetSummary {
  const { id, name, deviceKind, schemaVersion, category } = preset;
  return { id, name, deviceKind, schemaVersion, ...(category && { category }) };
}

/** Throws when a result would show the agent more of the library than that. */
export function assertUserPresetResultKeys(data: unknown): void {
  if (typeof data !== "object" || data === null) return;
  const isKnown = (key: string) => (USER_PRESET_RESULT_KEYS as readonly string[]).includes(key);
  if (!Array.isArray(data) && !Object.keys(data).every(isKnown)) {
    throw new Error("User preset result leaked library internals.");
  }
  for (const value of Object.values(data)) assertUserPresetResultKeys(value);
}
