import type {
  LocalMutationReplayRecord,
  LocalMutationResult,
  MutationImpact,
  ReceiptBasis,
  WithoutState,
} from "@corvane/agent";
import type {
  ConfirmedRevision,
  GuardedProjectInverse,
  NormalizedChange,
  ProjectOperation,
  WorkingGeneration,
} from "@corvane/project-ops";
import { type OriginatingTool, readOriginatingTool } from "./originatingTool.ts";

export const PROJECT_MUTATION_RECEIPT_VERSION = "project-mutation-receipt-v1";

/** What the store answers to a change, without the state that the page follows by the patch. */
export type AppliedMutation = WithoutState<LocalMutationResult>;

/** The proof that a change is stored on this device, with what it touched and what takes it back. */
export interface ProjectMutationReceipt extends OriginatingTool {
  readonly version: typeof PROJECT_MUTATION_RECEIPT_VERSION;
  readonly projectId: string;
  readonly clientOpId: string;
  /** Of the stored entry: another id when the change was merged into an earlier one. */
  readonly canonicalClientOpId: string;
  readonly baseConfirmedRevision: ConfirmedRevision;
  readonly ops: readonly ProjectOperation[];
  readonly localOperationId: string;
  readonly outboxOperationId?: string;
  /** The store had applied the change before. */
  readonly idempotent: boolean;
  /** Both are missing in the receipts of older programs. */
  readonly baseWorkingGeneration?: WorkingGeneration;
  readonly resultingWorkingGeneration?: WorkingGeneration;
  readonly locallyApplied: true;
  readonly affected: AffectedByMutation;
  readonly changes: readonly NormalizedChange[];
  readonly revert: GuardedProjectInverse;
}

interface AffectedByMutation {
  readonly trackIds: readonly string[];
  readonly clipIds: readonly string[];
  readonly automationLaneIds: readonly string[];
  readonly deletedClipIds: readonly string[];
  readonly deletedTrackIds: readonly string[];
  readonly deletedAutomationLaneIds: readonly string[];
  readonly projectUpdated: boolean;
}

export function durableReceiptOfApplied(reply: AppliedMutation, clientOpId: string): ProjectMutationReceipt {
  const { operation, outbox } = reply;
  return {
    version: PROJECT_MUTATION_RECEIPT_VERSION,
    projectId: operation.projectId,
    clientOpId,
    canonicalClientOpId: operation.clientOpId ?? clientOpId,
    baseConfirmedRevision: operation.baseRevision,
    ops: operation.ops,
    localOperationId: operation.id,
    ...(outbox && { outboxOperationId: outbox.operationId }),
    idempotent: reply.idempotent,
    ...readOriginatingTool(operation.metadata),
    ...restOfReceipt(reply, clientOpId),
  };
}

export function durableReceiptOfReplay(record: LocalMutationReplayRecord): ProjectMutationReceipt {
  const { outboxOperationId, originatingTool, originatingAction } = record;
  return {
    version: PROJECT_MUTATION_RECEIPT_VERSION,
    projectId: record.projectId,
    clientOpId: record.clientOpId,
    canonicalClientOpId: record.canonicalClientOpId,
    baseConfirmedRevision: record.baseConfirmedRevision,
    ops: record.ops,
    localOperationId: record.localOperationId,
    ...(outboxOperationId && { outboxOperationId }),
    idempotent: true,
    ...(originatingTool && { originatingTool }),
    ...(originatingAction && { originatingAction }),
    ...restOfReceipt(record, record.clientOpId),
  };
}

/** The answers aren't checked on their way: one without a basis would otherwise pass for a change without an inverse. */
function restOfReceipt(answer: MutationImpact & { readonly receiptBasis?: ReceiptBasis }, clientOpId: string) {
  const basis = answer.receiptBasis;
  if (!basis) {
    throw new Error(
      `Cannot build durable receipt for clientOpId "${clientOpId}": mutation receipt basis is unavailable`,
    );
  }
  const { baseWorkingGeneration, resultingWorkingGeneration } = basis;
  return {
    ...(baseWorkingGeneration !== null && { baseWorkingGeneration }),
    ...(resultingWorkingGeneration !== null && { resultingWorkingGeneration }),
    locallyApplied: true as const,
    affected: {
      trackIds: answer.affectedTrackIds,
      clipIds: answer.affectedClipIds,
      automationLaneIds: answer.affectedAutomationLaneIds,
      deletedClipIds: answer.deletedClipIds,
      deletedTrackIds: answer.deletedTrackIds,
      deletedAutomationLaneIds: answer.deletedAutomationLaneIds,
      projectUpdated: answer.projectUpdated,
    },
    changes: basis.changes,
    revert: basis.revert,
  };
}

/** As the agent's tools report them. */
export function receiptRevisions({ baseWorkingGeneration, resultingWorkingGeneration }: ProjectMutationReceipt): {
  readonly baseRevision?: WorkingGeneration;
  readonly projectRevision?: WorkingGeneration;
  readonly resultingRevision?: WorkingGeneration;
} {
  return {
    ...(baseWorkingGeneration !== undefined && { baseRevision: baseWorkingGeneration }),
    ...(resultingWorkingGeneration !== undefined && {
      projectRevision: resultingWorkingGeneration,
      resultingRevision: resultingWorkingGeneration,
    }),
  };
}
