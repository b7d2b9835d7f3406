/** The value limited to its range; the fallback, as it is, for anything but a finite number. */
export function clampNumber(value: unknown, min: number, max: number, fallback: number): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return fallback;
  return Math.min(max, Math.max(min, value));
}

/** Limited first, then rounded with halves upwards; the fallback is rounded too. */
export function clampInteger(value: unknown, min: number, max: number, fallback: number): number {
  // Adding 0 turns the -0 that -0.4 rounds to into 0.
  return Math.round(clampNumber(value, min, max, fallback)) + 0;
}

export function clampBoolean(value: unknown, fallback: boolean): boolean {
  return typeof value === "boolean" ? value : fallback;
}

export function clampChoice<Choice>(value: unknown, choices: readonly Choice[], fallback: Choice): Choice {
  // The choice itself: -0 would pass for a 0.
  return choices[choices.indexOf(value as Choice)] ?? fallback;
}
