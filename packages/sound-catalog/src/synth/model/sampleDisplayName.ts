export const SYNTH_SAMPLE_DISPLAY_NAME_MAX = 64;

/** An asset id that slipped into a name tells a person nothing. */
export const BARE_UUID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** The name as it may be shown and stored, or none: `"  Soft   Kick "` becomes `"Soft Kick"`. */
export function normalizeSynthSampleDisplayName(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const name = value.replace(/\s+/g, " ").trim();
  if (name === "" || name.length > SYNTH_SAMPLE_DISPLAY_NAME_MAX || BARE_UUID_PATTERN.test(name)) return undefined;
  return name;
}
