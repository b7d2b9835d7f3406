// The value tests that checks of outside input are made of. None takes a text or a boolean for a number.

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

export function isOneOf<Value>(values: readonly Value[], value: unknown): value is Value {
  return values.includes(value as Value);
}
