/*
 * Small converters shared by the row readers. Arrays of strings pass through three checks in turn,
 * that the column holds text, that the text is JSON and that the JSON has the right shape, each
 * with its own message.
 */
import { type WorkingGeneration, workingGeneration } from "@corvane/project-ops";

// How values are written into single columns and read back. A value that can't be read fails under the column's label.

export function decodeEnum<Value extends string>(value: unknown, allowed: readonly Value[], label: string): Value {
  // Returns the member of the list and not the input, which gives the result its narrow type
  // without a cast.
  const found = allowed.find((one) => one === value);
  if (found === undefined) throw new Error(`Invalid ${label}: ${String(value)}`);
  return found;
}

/**
 * Strict on purpose of the type: true, "1" and null fail as much as 2 does.
 */
export function decodeBooleanInteger(value: unknown, label: string): boolean {
  if (value !== 0 && value !== 1) throw new Error(`Invalid ${label}: expected 0 or 1`);
  return value === 1;
}

export function encodeStringArray(texts: readonly string[]): string {
  return JSON.stringify(texts);
}

/**
 * A single item that isn't a string rejects the whole array; an empty array passes.
 */
export function decodeStringArray(json: unknown, label: string): string[] {
  const value = parseColumn(json, label);
  if (!Array.isArray(value) || !value.every((item) => typeof item === "string")) {
    throw new Error(`Invalid ${label}: expected a string array`);
  }
  return value;
}

/**
 * The text 'null' is valid JSON and comes back as null, so callers still have to check the shape.
 * The parser's own error is kept as the cause.
 */
export function parseColumn(json: unknown, label: string): unknown {
  if (typeof json !== "string") throw new Error(`Invalid ${label}: expected JSON string`);
  try {
    return JSON.parse(json);
  } catch (error) {
    throw new Error(`Invalid ${label}: malformed JSON`, { cause: error });
  }
}

/**
 * Only undefined stands for absent here; a null goes on to workingGeneration like any other value.
 */
export function optionalWorkingGeneration(value: unknown): WorkingGeneration | null {
  return value === undefined ? null : workingGeneration(value);
}
