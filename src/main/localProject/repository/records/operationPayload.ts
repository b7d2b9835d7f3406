/*
 * Turns project operations into versioned JSON with a SHA-256 fingerprint and reads such JSON
 * back. Both directions run the operations through `validateOps`, so what is hashed and what is
 * decoded have the same validated form. Decoding checks the version but no fingerprint: that
 * comparison is made only in `assertFingerprint`, on operations that are already decoded.
 */
import { createHash } from "node:crypto";
import { type ProjectOperation, validateOps } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { parseColumn } from "./columns.ts";

export const OPERATION_PAYLOAD_VERSION = 1;

interface EncodedOperationPayload {
  readonly json: string;
  readonly fingerprint: string;
}

/** What the agent wants to apply, in a form that is the same for the same operations. */
export function encodeOperationPayload(given: readonly ProjectOperation[]): EncodedOperationPayload {
  const operations = validateOps(given);
  return {
    json: stableStringify({ version: OPERATION_PAYLOAD_VERSION, operations }),
    fingerprint: fingerprintOperations(operations),
  };
}

/** Of operations in their validated form. */
export function fingerprintOperations(operations: readonly ProjectOperation[]): string {
  // The hash covers the operations alone, without the version around them, so it isn't the digest
  // of the stored `json`.
  return createHash("sha256").update(stableStringify(operations)).digest("hex");
}

const LABEL = "agent operation payload";

export function decodeOperationPayload(json: unknown): ProjectOperation[] {
  const payload = parseColumn(json, LABEL);
  if (!isRecord(payload) || payload.version !== OPERATION_PAYLOAD_VERSION) {
    throw new Error(`Invalid ${LABEL}: expected version ${OPERATION_PAYLOAD_VERSION}`);
  }
  try {
    return validateOps(payload.operations);
  } catch (error) {
    throw new Error(`Invalid ${LABEL}: invalid operations`, { cause: error });
  }
}

/** The user approved exactly the operations that had this fingerprint. */
export function assertFingerprint(operations: readonly ProjectOperation[], fingerprint: string): void {
  if (fingerprintOperations(operations) !== fingerprint) throw new Error(`Invalid ${LABEL}: fingerprint mismatch`);
}

function stableStringify(value: unknown): string {
  // `Array.from` also visits holes, which `map` would skip, so `[1, , 2]` becomes `[1,null,2]` as
  // in plain JSON.
  if (Array.isArray(value)) return `[${Array.from(value, stableStringify).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  // Without this filter, `{ a: undefined, b: 1 }` and `{ b: 1 }` would get different fingerprints.
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  const sorted = members.sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${sorted.map(([key, member]) => `${JSON.stringify(key)}:${stableStringify(member)}`).join(",")}}`;
}
