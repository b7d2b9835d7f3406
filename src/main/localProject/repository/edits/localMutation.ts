import { randomUUID } from "node:crypto";
import { bringsOnlyTracks, historyMeterOf, type LocalMutationResult, withHistoryMeter } from "@corvane/agent";
import { backToTempo } from "@corvane/project-ops";
import { toReceiptBasis, withLocalMutationReceipt } from "../../mutationReceipt.ts";
import { nextLocalSequence } from "../operationLog.ts";
import { projectedMutation } from "../projectedOutcome.ts";
import { withFreeProjectName } from "../projects/projectRename.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { NOTES_METER_METADATA_KEY } from "../sync/carriedNotes.ts";
import { GUARD_POLICY_METADATA_KEY } from "./guardPolicy.ts";
import { assertSameFiles, requiredAssetIdsOf, storeMutatedProject } from "./mutatedProject.ts";
import { answerRepeatedRequest, type LocalMutationInput } from "./mutationRequest.ts";
import { insertPendingEntry, type PendingEntry } from "./pendingEntry.ts";
import { type MutationBasis, type PreparedMutation, prepareMutation, readMutationBasis } from "./preparedMutation.ts";
import { mutationImpactOf } from "./repeatedMutation.ts";
import { withWorkOfOthers } from "./workOfOthers.ts";

/** Makes one change to a project durable: all of it or, with an error, nothing. */
export function applyLocalMutation(store: LocalProjectStore, input: LocalMutationInput): LocalMutationResult {
  return inTransaction(store, () => answerRepeatedRequest(store, input) ?? applyNewLocalMutationTx(store, input));
}

/**
 * Applies new operations to the working snapshot and records them, within the caller's transaction. The caller has made
 * sure that the client operation id is new and that the expected working generation holds. Nothing is written before
 * the engine has accepted everything, so that a caller may catch its refusal and go on in the same transaction.
 */
export function applyNewLocalMutationTx(
  store: LocalProjectStore,
  input: LocalMutationInput,
  coalesceKey?: string,
): LocalMutationResult {
  const basis = readMutationBasis(store, input.projectId);
  const carried = withWorkOfOthers(store, basis.state, input);
  const ops = backToTempo(carried.ops, basis.snapshot.project.tempo);
  return applyOnBasisTx(store, basis, { ...carried, ops }, coalesceKey);
}

/** The same for operations that were made for this very basis. */
export function applyOnBasisTx(
  store: LocalProjectStore,
  basis: MutationBasis,
  input: LocalMutationInput,
  coalesceKey?: string,
): LocalMutationResult {
  const ops = withFreeProjectName(store, input.projectId, input.ops);
  const mutation = prepareMutation(basis, { ...input, ops });
  assertSameFiles(store, mutation);
  return recordNewMutation(store, mutation, input, coalesceKey);
}

/** Writes a mutation that the engine has accepted as a new entry of the log, within the caller's transaction. */
export function recordNewMutation(
  store: LocalProjectStore,
  mutation: PreparedMutation,
  input: Omit<LocalMutationInput, "ops" | "expectedWorkingGeneration">,
  coalesceKey?: string,
): LocalMutationResult {
  const { basis, appliedOps, receipt, now } = mutation;
  const { projectId, clientOpId } = input;
  const meter = historyMeterOf(basis.snapshot, mutation.workingSnapshot);
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const step = { before, after, meter };
  store.historySteps.remember(projectId, clientOpId, step);

  const requiredAssetIds = requiredAssetIdsOf(mutation, input.requiredAssetIds);
  const metadata = {
    ...input.metadata,
    ...(requiredAssetIds.length > 0 && { requiredAssetIds }),
    [GUARD_POLICY_METADATA_KEY]: input.guardPolicy ?? "strict",
  };
  const entry: PendingEntry = {
    id: randomUUID(),
    projectId,
    localSequence: nextLocalSequence(store, projectId),
    clientOpId,
    baseRevision: basis.state.confirmedRevision,
    source: "local",
    status: "pending",
    ops: appliedOps,
    // An entry that others may be merged into has no one step whose meter this could be.
    metadata: withLocalMutationReceipt(
      coalesceKey ? { ...metadata, [NOTES_METER_METADATA_KEY]: meter.before } : withHistoryMeter(metadata, meter),
      receipt,
    ),
    createdAt: now,
    operationTime: now,
  };
  const outbox = insertPendingEntry(store, entry, coalesceKey);
  if (coalesceKey) store.growingEntries.set(projectId, entry.id);
  const state = storeMutatedProject(store, mutation, entry, requiredAssetIds);
  const shown = { ...state, workingSnapshot: mutation.touched };
  return {
    ...projectedMutation(shown, basis.state.workingGeneration, receipt, basis.state.workingSnapshot),
    state,
    operation: entry,
    outbox,
    ...mutationImpactOf(receipt),
    receiptBasis: toReceiptBasis(receipt),
    step: !coalesceKey && bringsOnlyTracks(step) ? { keptFor: clientOpId, isTurned: false } : { receipt: true, meter },
    idempotent: false,
  };
}
