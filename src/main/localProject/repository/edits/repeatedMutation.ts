/*
 * Rebuilds the answer to a mutation that is already in the operation log, from the entry, its
 * outbox row and the receipt in its metadata, and applies nothing again. Both result builders go
 * through requireRecord, which throws when one of these is needed and missing. The step for an
 * undo is looked up in the store's historySteps first and derived from the entry only when that
 * has none; findHistoryStep keeps the same order, but answers undefined instead of throwing.
 */
import {
  type LocalMutationReplayRecord,
  type LocalMutationResult,
  type LocalProjectOperation,
  type MutationImpact,
  type MutationStep,
  type OutboxEntry,
  readHistoryMeter,
} from "@corvane/agent";
import type { HistoryStepBasis } from "@corvane/project-ops";
import { type LocalMutationReceipt, readLocalMutationReceipt, toReceiptBasis } from "../../mutationReceipt.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { projectedMutation } from "../projectedOutcome.ts";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { loadOutboxByOperationId } from "./pendingEntry.ts";

/** The answer to a request that the entry has carried out before, from what was recorded then. */
export function buildIdempotentLocalMutationResult(
  store: LocalProjectStore,
  entry: LocalProjectOperation,
  clientOpId: string,
): LocalMutationResult {
  // Read now, so a repeated request sees the project with all that was applied since, beside the
  // operation and receipt of back then.
  const state = requireProjectState(store, entry.projectId);
  const { outbox, receipt } = requireRecord(store, entry);
  return {
    ...projectedMutation(state, null, receipt),
    operation: entry,
    ...(outbox && { outbox }),
    ...mutationImpactOf(receipt),
    receiptBasis: toReceiptBasis(receipt),
    ...recalledStep(store, entry, clientOpId),
    idempotent: true,
  };
}

/** Null when the project has never applied such a mutation. */
export function getLocalMutationByClientOpId(
  store: LocalProjectStore,
  projectId: string,
  clientOpId: string,
): LocalMutationReplayRecord | null {
  // The entry may bear another clientOpId if this request was merged into it; canonicalClientOpId
  // then gives the entry's own.
  const entry = findOperationByClientOpId(store, projectId, clientOpId);
  if (!entry) return null;
  const { outbox, receipt } = requireRecord(store, entry);
  // Missing, blank and non-text values all become "", which is falsy, so the key is left out of
  // the answer.
  const originatingTool = trimmedText(entry.metadata?.__originatingTool);
  const originatingAction = trimmedText(entry.metadata?.__originatingAction);
  return {
    projectId,
    clientOpId,
    canonicalClientOpId: entry.clientOpId ?? clientOpId,
    localOperationId: entry.id,
    ...(outbox && { outboxOperationId: outbox.operationId }),
    baseConfirmedRevision: entry.baseRevision,
    ops: entry.ops,
    ...(originatingTool && { originatingTool }),
    ...(originatingAction && { originatingAction }),
    ...mutationImpactOf(receipt),
    receiptBasis: toReceiptBasis(receipt),
    ...recalledStep(store, entry, clientOpId),
    idempotent: true,
    locallyApplied: true,
  };
}

export function mutationImpactOf(receipt: LocalMutationReceipt): MutationImpact {
  // The impact is whatever remains, so a field added to the receipt shows up in it unless it is
  // named here too.
  const { version, baseWorkingGeneration, resultingWorkingGeneration, changes, revert, ...impact } = receipt;
  return impact;
}

/** The change is logged, but neither in the project nor on its way to the service any more. */
export class MutationGivenUpError extends Error {
  override readonly name = "MutationGivenUpError";
}

interface MutationRecord {
  readonly outbox: OutboxEntry | null;
  readonly receipt: LocalMutationReceipt;
}

function requireRecord(store: LocalProjectStore, entry: LocalProjectOperation): MutationRecord {
  const name = entry.clientOpId ?? entry.id;
  const outbox = loadOutboxByOperationId(store, entry.id);
  // A confirmed entry may do without its outbox row; with any other status, a missing row means
  // that the change was given up.
  if (!outbox && entry.status !== "confirmed") {
    throw new MutationGivenUpError(`Missing sync outbox for existing clientOpId "${name}"`);
  }
  const receipt = readLocalMutationReceipt(entry.metadata);
  if (!receipt) {
    throw new Error(`Cannot replay legacy clientOpId "${name}": durable mutation receipt basis is unavailable`);
  }
  return { outbox, receipt };
}

/** A request that was merged into another's entry has a step of its own, which is remembered only for a while. */
function recalledStep(
  store: LocalProjectStore,
  entry: LocalProjectOperation,
  clientOpId: string,
): { readonly step?: MutationStep } {
  const step = store.historySteps.recall(entry.projectId, clientOpId);
  if (step) return { step };
  // The entry's meter belongs to the request that made the entry. A merged one must not get it,
  // and goes without a step once its own is forgotten.
  const meter = entry.clientOpId === clientOpId ? readHistoryMeter(entry.metadata) : undefined;
  return meter ? { step: { receipt: true, meter } } : {};
}

/** Undefined when the change isn't logged any more, or was merged into another's entry and is long forgotten. */
export function findHistoryStep(
  store: LocalProjectStore,
  projectId: string,
  clientOpId: string,
): HistoryStepBasis | undefined {
  const recalled = store.historySteps.recall(projectId, clientOpId);
  if (recalled) return recalled;
  const entry = findOperationByClientOpId(store, projectId, clientOpId);
  const meter = entry?.clientOpId === clientOpId ? readHistoryMeter(entry.metadata) : undefined;
  // Without an entry the meter is undefined already, and so is the result.
  const revert = readLocalMutationReceipt(entry?.metadata)?.revert;
  return meter && revert && { before: revert.beforeSnapshots, after: revert.afterSnapshots, meter };
}

function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
