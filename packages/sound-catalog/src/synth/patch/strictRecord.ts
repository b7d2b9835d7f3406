import { isRecord } from "../../record.ts";

// What the strict guards are built from: they take any value and never let a null, a fraction or a stray key pass.

/** All the required keys, perhaps some of the optional ones, and no other. */
export function hasOnlyKeys(
  value: unknown,
  required: readonly string[],
  optional: readonly string[] = [],
): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    required.every((key) => Object.hasOwn(value, key)) &&
    Object.keys(value).every((key) => required.includes(key) || optional.includes(key))
  );
}

export function hasOptionalValue(
  value: Record<string, unknown>,
  key: string,
  test: (value: unknown) => boolean,
): boolean {
  return !Object.hasOwn(value, key) || test(value[key]);
}

export function isFiniteNumberInRange(value: unknown, min: number, max: number): value is number {
  return typeof value === "number" && value >= min && value <= max && Number.isFinite(value);
}

export function isIntegerInRange(value: unknown, min: number, max: number): value is number {
  return isFiniteNumberInRange(value, min, max) && Number.isSafeInteger(value);
}

export function isNonEmptyString(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === "boolean";
}
