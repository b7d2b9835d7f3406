import type { OutboxClaim, OutboxEntry, OutboxJoinRow, OutboxState } from "@corvane/agent";
import type { ConfirmedRevision, ProjectOperation } from "@corvane/project-ops";
import { type OriginatingTool, readOriginatingTool } from "./originatingTool.ts";

/** The states of an entry that is still to reach the hosted service by itself. */
export const ACTIVE_OUTBOX_STATES: readonly OutboxState[] = ["pending", "syncing", "retrying"];

/** A change that waits for the hosted service, as the page remembers it. */
export interface OpQueueEntry extends OriginatingTool, Omit<OutboxEntry, "operationId"> {
  /** Of the entry in the operation log. */
  readonly id: string;
  readonly baseRevisionAtCreate: ConfirmedRevision;
  readonly ops: readonly ProjectOperation[];
  /** That the service gave the change. */
  readonly remoteRevision?: ConfirmedRevision;
  /** What the entry was last sent on; gone once its state has changed. */
  readonly confirmedRevisionAtClaim?: ConfirmedRevision;
}

export function opQueueEntryOf({ outbox, operation }: OutboxJoinRow): OpQueueEntry {
  const { operationId, ...entry } = outbox;
  const { remoteRevision } = operation;
  return {
    ...entry,
    id: operation.id,
    baseRevisionAtCreate: operation.baseRevision,
    ops: operation.ops,
    ...(remoteRevision !== undefined && { remoteRevision }),
    ...readOriginatingTool(operation.metadata),
  };
}

export function claimedEntryOf(claim: OutboxClaim): OpQueueEntry {
  return { ...opQueueEntryOf(claim), state: "syncing", confirmedRevisionAtClaim: claim.confirmedRevision };
}
