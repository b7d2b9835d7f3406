/** The form of every id in a plan but the project's own track ids. */
export const PLAYBACK_PLAN_STABLE_ID_PATTERN = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,127}$/;

export function isStableId(value: unknown): value is string {
  return typeof value === "string" && PLAYBACK_PLAN_STABLE_ID_PATTERN.test(value);
}

/** A stable id for any text: the text itself when it is one, else what is left of it and a hash that tells it apart. */
export function sanitizePlanId(value: unknown, fallback: string): string {
  const text = value === undefined || value === null ? "" : String(value);
  if (PLAYBACK_PLAN_STABLE_ID_PATTERN.test(text)) return text;
  const cleaned = text.replace(/[^a-zA-Z0-9_-]+/g, "_").replace(/^[^a-zA-Z0-9]+/, "") || fallback;
  return `${cleaned.slice(0, 120)}_${shortHash(text || fallback)}`;
}

/** FNV-1a over the UTF-16 code units, in seven letters and digits. */
export function shortHash(text: string): string {
  let value = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) {
    value = Math.imul(value ^ text.charCodeAt(index), 0x01000193);
  }
  return (value >>> 0).toString(36).padStart(7, "0");
}
