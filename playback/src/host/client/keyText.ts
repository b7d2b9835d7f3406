import { isRecord } from "@corvane/sound-catalog";

/** The same text for values that differ only in the order of their keys. */
export function keyText(value: unknown): string {
  return JSON.stringify(value, withSortedKeys) ?? "null";
}

function withSortedKeys(_key: string, value: unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((key) => [key, value[key]]),
  );
}
