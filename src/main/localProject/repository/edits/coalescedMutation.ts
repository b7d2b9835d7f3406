import {
  historyMeterOf,
  type LocalMutationResult,
  type LocalProjectOperation,
  type OperationMetadata,
  type OutboxEntry,
} from "@corvane/agent";
import {
  buildHistoryStepBasis,
  type ClipRecord,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  materializeGeneratedIds,
  operationRefusal,
  type ProjectOperation,
  valuesEqual,
} from "@corvane/project-ops";
import { changedEntityIds, retimedClips, toReceiptBasis, withLocalMutationReceipt } from "../../mutationReceipt.ts";
import { activePublicationFence, insertClientOperationKey, loadPendingOperationsForFold } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { withFreeProjectName } from "../projects/projectRename.ts";
import { type OperationRow, rowToOperation } from "../records/operation.ts";
import { applyOpsToSnapshot, rebuildWorkingSnapshot } from "../replay.ts";
import { standsForItself } from "../replayBasis.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { NOTES_METER_METADATA_KEY } from "../sync/carriedNotes.ts";
import { COALESCEABLE_OP_TYPES, mergeGestureOperations } from "./coalescedOperations.ts";
import { readEntryGuardPolicy } from "./guardPolicy.ts";
import { applyNewLocalMutationTx } from "./localMutation.ts";
import { assertSameFiles, requiredAssetIdsOf, storeMutatedProject } from "./mutatedProject.ts";
import { answerRepeatedRequest, type LocalMutationInput } from "./mutationRequest.ts";
import { loadOutboxByOperationId } from "./pendingEntry.ts";
import { type MutationBasis, type PreparedMutation, prepareMutation } from "./preparedMutation.ts";
import { mutationImpactOf } from "./repeatedMutation.ts";
import { withWorkOfOthers } from "./workOfOthers.ts";

export interface CoalescedLocalMutationInput extends LocalMutationInput {
  /** Names the gesture's target: the requests of one gesture carry the same one. */
  readonly coalesceKey: string;
}

/** Where an entry lists the requests that were merged into it after the one that made it, within its metadata. */
export const COALESCED_CLIENT_OP_IDS_METADATA_KEY = "__coalescedClientOpIds";

/**
 * One of the many small changes of a gesture, such as typing in a clip or dragging. It goes into the entry that the
 * gesture has made already, as long as that is the newest and hasn't been sent.
 */
export function applyCoalescedLocalMutation(
  store: LocalProjectStore,
  request: CoalescedLocalMutationInput,
): LocalMutationResult {
  return inTransaction(store, () => {
    const repeated = answerRepeatedRequest(store, request);
    if (repeated) return repeated;
    const input = withWorkOfOthers(store, requireProjectState(store, request.projectId), request);
    const merge = planMerge(store, input);
    return merge ? recordMerge(store, merge, input) : applyNewLocalMutationTx(store, input, input.coalesceKey);
  });
}

interface CoalesceCandidate {
  readonly operation: LocalProjectOperation;
  readonly outbox: OutboxEntry;
}

export function findCoalescablePendingEntry(
  store: LocalProjectStore,
  projectId: string,
  coalesceKey: string,
): CoalesceCandidate | null {
  const query = statement<OperationRow>(
    store,
    `SELECT log.* FROM sync_outbox AS outbox JOIN project_operation_log AS log ON log.id = outbox.operation_id
     WHERE outbox.project_id = ? AND outbox.coalesce_key = ? AND outbox.state = 'pending'
       AND outbox.claimed_at IS NULL AND log.status = 'pending'
     ORDER BY log.local_sequence DESC LIMIT 1`,
  );
  const row = query.get(projectId, coalesceKey);
  if (!row) return null;
  const operation = rowToOperation(row);
  const outbox = loadOutboxByOperationId(store, operation.id);
  return outbox && operation.ops.every(({ type }) => COALESCEABLE_OP_TYPES.has(type)) ? { operation, outbox } : null;
}

interface Merge {
  readonly candidate: CoalesceCandidate;
  /** All that the entry then does, on the project as it was before the gesture. */
  readonly mutation: PreparedMutation;
}

/** Null when the request needs an entry of its own. */
function planMerge(store: LocalProjectStore, input: CoalescedLocalMutationInput): Merge | null {
  const { projectId, coalesceKey, guardPolicy = "strict" } = input;
  // What the entry would be merged on can't be had by replaying then.
  if (standsForItself(store, projectId)) return null;
  const candidate = findCoalescablePendingEntry(store, projectId, coalesceKey);
  if (!candidate || readEntryGuardPolicy(candidate.operation) !== guardPolicy) return null;
  // What others have made since the gesture's earlier edits would be told apart no more when these are undone.
  if (store.carriedSteps.has(projectId, candidate.operation.id)) return null;
  const { id, localSequence, ops } = candidate.operation;
  if (store.growingEntries.get(projectId) !== id) return null;
  const pending = loadPendingOperationsForFold(store, projectId);
  if (pending.at(-1)?.localSequence !== localSequence) return null;
  if (localSequence <= (activePublicationFence(store, projectId) ?? 0)) return null;

  const state = requireProjectState(store, projectId);
  const earlier = pending.slice(0, -1);
  const basis = { state, pending: earlier, snapshot: rebuildWorkingSnapshot(state.confirmedSnapshot, earlier) };
  const requested = materializeGeneratedIds(withFreeProjectName(store, projectId, input.ops));
  for (const merged of mergeGestureOperations(ops, requested)) {
    const mutation = tryMerged(basis, merged, requested, input.guardPolicy);
    if (mutation) return { candidate, mutation };
  }
  return null;
}

function tryMerged(
  basis: MutationBasis,
  ops: readonly ProjectOperation[],
  requested: readonly ProjectOperation[],
  guardPolicy: "latest" | undefined,
): PreparedMutation | null {
  try {
    const mutation = prepareMutation(basis, { ops, guardPolicy });
    const apart = applyOpsToSnapshot(basis.state.workingSnapshot, requested, mutation.now, "latest").snapshot;
    return holdSame(mutation.workingSnapshot, apart) ? mutation : null;
  } catch (error) {
    if (operationRefusal(error)) return null;
    throw error;
  }
}

/** Merging must not make anything else of the project than one request after the other would, but for the versions. */
function holdSame(merged: EngineProjectSnapshot, apart: EngineProjectSnapshot): boolean {
  type Versioned = readonly { readonly version: number }[];
  const haveSame = (some: Versioned, others: Versioned) =>
    some.length === others.length &&
    some.every((one, index) => {
      const other = others[index];
      return one === other || valuesEqual({ ...one, version: 0 }, { ...other, version: 0 });
    });
  const clips = apart.clips.map((clip, index) => withCrossfadeOf(merged.clips[index], clip));
  return (
    haveSame(merged.tracks, apart.tracks) &&
    haveSame(merged.clips, clips) &&
    valuesEqual(merged.automationLanes, apart.automationLanes) &&
    valuesEqual(merged.project, { ...apart.project, revision: merged.project.revision })
  );
}

/** Merging keeps a crossfade that only the way broke, such as a tempo that was passed while looking for another. */
function withCrossfadeOf(merged: ClipRecord | undefined, clip: ClipRecord): ClipRecord {
  const crossfadeToNext = merged?.audioState?.crossfadeToNext;
  if (!crossfadeToNext || !clip.audioState || clip.audioState.crossfadeToNext) return clip;
  return { ...clip, audioState: { ...clip.audioState, crossfadeToNext } };
}

function recordMerge(
  store: LocalProjectStore,
  { candidate, mutation }: Merge,
  { projectId, clientOpId, ...input }: CoalescedLocalMutationInput,
): LocalMutationResult {
  const { basis, appliedOps, workingSnapshot, receipt, now } = mutation;
  assertSameFiles(store, mutation);
  const { workingSnapshot: previous, workingGeneration } = basis.state;
  // The entry and its receipt hold the whole gesture, the step only what this request has added.
  const meter = historyMeterOf(previous, workingSnapshot);
  const changed = changedEntityIds(receipt, retimedClips(previous, workingSnapshot));
  const step = buildHistoryStepBasis(previous, workingSnapshot, changed, meter);
  store.historySteps.remember(projectId, clientOpId, step);

  const { id, metadata } = candidate.operation;
  const requiredAssetIds = requiredAssetIdsOf(mutation, textsOf(metadata?.requiredAssetIds), input.requiredAssetIds);
  const merged = {
    ...metadata,
    ...input.metadata,
    ...(requiredAssetIds.length > 0 && { requiredAssetIds }),
    [NOTES_METER_METADATA_KEY]: meter.before,
  };
  const operation: LocalProjectOperation = {
    ...candidate.operation,
    ops: appliedOps,
    metadata: withLocalMutationReceipt(withCoalescedClientOpId(merged, clientOpId), receipt),
    operationTime: now,
  };
  insertClientOperationKey(store, projectId, clientOpId, id, now);
  statement(
    store,
    "UPDATE project_operation_log SET ops_json = ?, metadata_json = ?, operation_time = ? WHERE id = ?",
  ).run(JSON.stringify(operation.ops), JSON.stringify(operation.metadata), now, id);
  statement(store, "DELETE FROM operation_asset_dependencies WHERE operation_id = ?").run(id);
  const state = storeMutatedProject(store, mutation, operation, requiredAssetIds);
  return {
    ...projectedState(state, workingGeneration, computeWorkingSnapshotChange(previous, workingSnapshot)),
    operation,
    outbox: loadOutboxByOperationId(store, id) ?? candidate.outbox,
    ...mutationImpactOf(receipt),
    receiptBasis: toReceiptBasis(receipt),
    step,
    idempotent: false,
  };
}

export function withCoalescedClientOpId(
  metadata: OperationMetadata | undefined,
  clientOpId: string,
): OperationMetadata {
  const absorbed = textsOf(metadata?.[COALESCED_CLIENT_OP_IDS_METADATA_KEY]);
  return { ...metadata, [COALESCED_CLIENT_OP_IDS_METADATA_KEY]: [...new Set([...absorbed, clientOpId])] };
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}
