import { randomUUID } from "node:crypto";
import type { AgentRevertRequest, AgentRevertResult, LocalProjectOperation, OperationMetadata } from "@corvane/agent";
import { EMPTY_PROJECT_PROJECTION_CHANGE } from "@corvane/project-ops";
import { type LocalMutationReceipt, withLocalMutationReceipt } from "../../mutationReceipt.ts";
import { applyNewLocalMutationTx } from "../edits/localMutation.ts";
import { type MutationBasis, readMutationBasis } from "../edits/preparedMutation.ts";
import { mutationImpactOf } from "../edits/repeatedMutation.ts";
import { nextLocalSequence } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { insertSettledEntry } from "../sync/acceptedOperations.ts";
import type { CommitRevert } from "./agentRevertRepository.ts";

/** Takes back what the agent did, as one new change of the project. */
export function revertAgentMutations(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  return inTransaction(store, () => revertAgentMutationsTx(store, request));
}

/** The same within the caller's transaction. */
export function revertAgentMutationsTx(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  const { projectId, clientOpId } = request;
  const basis = readMutationBasis(store, projectId);
  return store.agentReverts.execute(request, basis.snapshot, (ops, metadata) =>
    ops.length > 0
      ? applyNewLocalMutationTx(store, { projectId, clientOpId, ops, metadata })
      : recordNothingLeft(store, basis, clientOpId, metadata),
  );
}

/** Others have taken everything back already. The log says so, or the changes would be offered for undoing for ever. */
function recordNothingLeft(
  store: LocalProjectStore,
  { state }: MutationBasis,
  clientOpId: string,
  metadata: OperationMetadata,
): ReturnType<CommitRevert> {
  const { projectId, confirmedRevision, workingGeneration } = state;
  const now = Date.now();
  const receipt = {
    ...EMPTY_RECEIPT,
    baseWorkingGeneration: workingGeneration,
    resultingWorkingGeneration: workingGeneration,
  };
  const operation: LocalProjectOperation = {
    id: randomUUID(),
    projectId,
    localSequence: nextLocalSequence(store, projectId),
    clientOpId,
    baseRevision: confirmedRevision,
    source: "local",
    status: "confirmed",
    ops: [],
    metadata: withLocalMutationReceipt(metadata, receipt),
    createdAt: now,
    operationTime: now,
  };
  insertSettledEntry(store, operation);
  const outcome = projectedState(state, workingGeneration, EMPTY_PROJECT_PROJECTION_CHANGE);
  return { ...outcome, operation, ...mutationImpactOf(receipt) };
}

const NO_ENTITIES = { tracks: {}, clips: {}, automationLanes: {} };

const EMPTY_RECEIPT: LocalMutationReceipt = {
  version: 3,
  baseWorkingGeneration: null,
  resultingWorkingGeneration: null,
  changes: [],
  revert: { supported: true, inverseOps: [], beforeSnapshots: NO_ENTITIES, afterSnapshots: NO_ENTITIES },
  affectedTrackIds: [],
  affectedClipIds: [],
  affectedAutomationLaneIds: [],
  deletedClipIds: [],
  deletedTrackIds: [],
  deletedAutomationLaneIds: [],
  projectUpdated: false,
};
