import type { ConfirmedRevision } from "@corvane/project-ops";
import { z } from "zod";
import { idSchema } from "../edge.ts";
import type { LocalProjectOperation } from "./operationLog.ts";

/** After this many failed tries an entry is dead, and a transfer has failed. */
export const DEFAULT_MAX_ATTEMPTS = 8;

/** "synced" may be asked for but is never stored: the row of a confirmed operation is deleted. */
export const outboxStateSchema = z.enum(["pending", "syncing", "retrying", "dead", "synced", "conflict", "tombstoned"]);
export type OutboxState = z.infer<typeof outboxStateSchema>;

/** The user took back a clip whose creation may already be on its way. */
export const tombstoneSchema = z.object({
  kind: z.literal("clip.create.cancelled"),
  clipId: idSchema,
  tombstonedAt: z.number(),
  remoteCreateAcked: z.boolean().optional(),
});
export type OutboxTombstone = Readonly<z.infer<typeof tombstoneSchema>>;

/** An operation that waits for the hosted service. */
export interface OutboxEntry {
  readonly operationId: string;
  readonly projectId: string;
  readonly clientOpId: string;
  readonly state: OutboxState;
  readonly attemptCount: number;
  readonly maxAttempts: number;
  readonly lastError?: string;
  readonly nextAttemptAt?: number;
  readonly coalesceKey?: string;
  readonly tombstone?: OutboxTombstone;
  readonly createdAt: number;
}

export interface OutboxJoinRow {
  readonly outbox: OutboxEntry;
  readonly operation: LocalProjectOperation;
}

/** An entry that is to be sent now. */
export interface OutboxClaim extends OutboxJoinRow {
  /** What it has to be sent with as its base. */
  readonly confirmedRevision: ConfirmedRevision;
}
