// What the operation lists of the agent's two note tools have in common.
import { isRecord } from "@corvane/sound-catalog";
import { type MidiEditIssue, type MidiEditResult, midiEditIssue, refuse } from "./editIssue.ts";

export type NamedOperation = Readonly<Record<string, unknown>> & { readonly op: string };

/**
 * Judges the outer list alone: the entries stay `unknown`, so a caller has to check each of them
 * before it reads a field. The limit is inclusive: with a `maxLength` of 64, a list of 64 entries
 * passes and one of 65 is refused.
 */
export function readOperationList(
  operations: unknown,
  maxLength: number,
): MidiEditResult<{ readonly operations: readonly unknown[] }> {
  const invalid = (message: string) => refuse("invalid_operation", "operations", message);
  if (!Array.isArray(operations)) return invalid("Operations must be an array");
  if (operations.length === 0) return invalid("Operations must contain at least one entry");
  if (operations.length > maxLength) return invalid(`Operations must contain at most ${maxLength} entries`);
  return { ok: true, operations };
}

/**
 * Proves nothing but a string `op`, which may be empty or unknown; the other fields still need
 * checks of their own.
 */
export function isNamedOperation(operation: unknown): operation is NamedOperation {
  return isRecord(operation) && typeof operation.op === "string";
}

export function unnamedOperation(path: string): MidiEditIssue {
  return midiEditIssue("invalid_operation", path, "Operation must be an object with an op discriminator");
}

/**
 * Takes the path of the entry, not of its `op`, which is added here. An empty `toolName` reads
 * like none.
 */
export function unknownOperation(op: string, path: string, expected: string, toolName?: string): MidiEditIssue {
  const tool = toolName ? `${toolName} ` : "";
  return midiEditIssue("invalid_operation", `${path}.op`, `Unknown ${tool}op "${op}"; expected ${expected}`);
}
