/**
 * Writes values as text for logs, and finds in a thrown one the reason to tell, with a fallback
 * where that text would say nothing.
 */
const UNSERIALIZABLE = "[unserializable]";

export function serializeLogValue(value: unknown): string {
  if (value instanceof Error) return value.message ? `${value.name}: ${value.message}` : value.name;
  if (value === null || value === undefined) return String(value);
  if (["string", "number", "boolean", "bigint"].includes(typeof value)) return String(value);
  try {
    // For a function or a symbol, JSON.stringify answers undefined instead of throwing.
    return JSON.stringify(value) ?? UNSERIALIZABLE;
  } catch {
    return UNSERIALIZABLE;
  }
}

/** Why something failed, for people and reports; the fallback when what was thrown doesn't say. */
export function errorMessageOf(thrown: unknown, fallback: string): string {
  const message = typeof thrown === "object" && thrown !== null && "message" in thrown ? thrown.message : thrown;
  if (typeof message === "string" && message.trim()) return message;
  const text = serializeLogValue(thrown);
  // A thrown {} would otherwise be told as "{}".
  return text.trim() === "" || text === "{}" || text === UNSERIALIZABLE ? fallback : text;
}
