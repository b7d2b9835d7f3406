import type {
  ConfirmedRevision,
  HistoryMeter,
  HistoryStepBasis,
  ProjectOperation,
  WorkingGeneration,
} from "@corvane/project-ops";
import type { ReceiptBasis } from "../mutationReceipt.ts";
import type { MutationImpact } from "../mutationReceiptForms.ts";
import type { ProjectedOutcome } from "./projectedOutcome.ts";
import type { LocalProjectOperation, OperationMetadata } from "./records/operation.ts";
import type { OutboxEntry } from "./records/outboxEntry.ts";
import type { LocalProjectStore } from "./store.ts";

export interface LocalMutationInput {
  readonly projectId: string;
  /** A repeated request carries the same one and is applied once. */
  readonly clientOpId: string;
  readonly ops: readonly ProjectOperation[];
  readonly metadata?: OperationMetadata;
  readonly requiredAssetIds?: readonly string[];
  readonly expectedWorkingGeneration?: WorkingGeneration;
  /** Absent: the versions that the operations expect must match. */
  readonly guardPolicy?: "latest";
}

/** The step itself, or word that it is the receipt's two sides with this meter. */
export type MutationStep = HistoryStepBasis | { readonly receipt: true; readonly meter: HistoryMeter };

export interface LocalMutationResult extends ProjectedOutcome, MutationImpact {
  readonly operation: LocalProjectOperation;
  /** Absent when a repeated mutation's entry has left the outbox. */
  readonly outbox?: OutboxEntry;
  readonly receiptBasis: ReceiptBasis;
  readonly step?: MutationStep;
  /** True when the request had been applied before and nothing was written. */
  readonly idempotent: boolean;
}

/** What became of an earlier mutation, looked up by its client operation id. */
export interface LocalMutationReplayRecord extends MutationImpact {
  readonly projectId: string;
  readonly clientOpId: string;
  /** Another id than the requested one when that mutation was merged into a later entry. */
  readonly canonicalClientOpId: string;
  readonly localOperationId: string;
  readonly outboxOperationId?: string;
  readonly baseConfirmedRevision: ConfirmedRevision;
  readonly ops: readonly ProjectOperation[];
  readonly originatingTool?: string;
  readonly originatingAction?: string;
  readonly receiptBasis: ReceiptBasis;
  readonly step?: MutationStep;
  readonly idempotent: true;
  readonly locallyApplied: true;
}

/**
 * Applies new operations to the working snapshot and records them, within the caller's transaction. The caller has made
 * sure that the client operation id is new and that the expected working generation holds. Nothing is written before
 * the engine has accepted everything, so that a caller may catch its refusal and go on in the same transaction.
 */
export function applyNewLocalMutationTx(
  _store: LocalProjectStore,
  _input: LocalMutationInput,
  _coalesceKey?: string,
): LocalMutationResult {
  throw new Error("not built yet");
}
