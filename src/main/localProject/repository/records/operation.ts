/*
 * Converts a row of the operation log into an operation, checking its time and revisions and
 * bringing the expected versions inside its ops into one form. Unlike the chat readers it is
 * strict: a value that fails a check throws, and no part of the operation is returned.
 */
import type { LocalProjectOperation, OperationSource, OperationStatus } from "@corvane/agent";
import {
  isClockValue,
  type ProjectOperation,
  requireConfirmedRevision,
  requireEntityVersion,
} from "@corvane/project-ops";
import { parseProjectText } from "../../databaseDamage.ts";

export interface OperationRow {
  readonly id: string;
  readonly project_id: string;
  readonly local_sequence: number;
  readonly client_op_id: string | null;
  readonly base_revision: number;
  readonly remote_revision: number | null;
  readonly source: OperationSource;
  readonly status: OperationStatus;
  readonly ops_json: string;
  readonly metadata_json: string | null;
  readonly created_at: number;
  readonly operation_time: number | null;
  readonly confirmed_at: number | null;
}

/**
 * A remote revision or confirmation time is left out only when null, so 0 would be kept and, for
 * the revision, checked. Metadata that isn't valid JSON makes the whole row fail.
 */
export function rowToOperation(row: OperationRow): LocalProjectOperation {
  // The column may be null, but an operation can't go on without its time. The test also narrows
  // the type for the record below.
  if (!isClockValue(row.operation_time)) throw new Error(`Operation "${row.id}" has no valid operation_time`);
  const ops: ProjectOperation[] = parseProjectText(row.ops_json);
  return {
    id: row.id,
    projectId: row.project_id,
    localSequence: row.local_sequence,
    ...(row.client_op_id && { clientOpId: row.client_op_id }),
    baseRevision: requireConfirmedRevision(row.base_revision),
    ...(row.remote_revision !== null && { remoteRevision: requireConfirmedRevision(row.remote_revision) }),
    source: row.source,
    status: row.status,
    ops: ops.map(decodeOperationVersion),
    ...(row.metadata_json && { metadata: JSON.parse(row.metadata_json) }),
    createdAt: row.created_at,
    operationTime: row.operation_time,
    ...(row.confirmed_at !== null && { confirmedAt: row.confirmed_at }),
  };
}

/** The operation with the version that it expects as a clock, however it was written down. */
export function decodeOperationVersion(op: ProjectOperation): ProjectOperation {
  // The version sits in a different place by type: in patch.expectedVersion for a clip update, in
  // updates.version for a track update, and on the operation itself for the others.
  if (op.type === "clip.update") return { ...op, patch: withDecodedVersion(op.patch, "expectedVersion") };
  if (op.type === "track.update") return { ...op, updates: withDecodedVersion(op.updates, "version") };
  return withDecodedVersion(op, "expectedVersion");
}

/**
 * Returns the same object when there is no version, and otherwise a copy, so the part passed in
 * isn't changed. Only null and undefined count as none; a version of 0 is still decoded.
 */
function withDecodedVersion<Part extends object>(part: Part, field: string): Part {
  const version = (part as Record<string, unknown>)[field];
  return version === undefined || version === null ? part : { ...part, [field]: requireEntityVersion(version) };
}
