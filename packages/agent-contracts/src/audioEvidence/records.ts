export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function hasOnlyFields(record: Record<string, unknown>, fields: readonly string[]): boolean {
  return Object.keys(record).every((field) => fields.includes(field));
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function isFiniteOrNull(value: unknown): value is number | null {
  return value === null || isFiniteNumber(value);
}

export function isWholeCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

export function isOneOf<Value>(list: readonly Value[], value: unknown): value is Value {
  return (list as readonly unknown[]).includes(value);
}
