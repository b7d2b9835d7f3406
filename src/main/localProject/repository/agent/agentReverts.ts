/*
 * Undoes an agent's mutations inside one transaction, over a single reading of the project. The
 * basis read at the start gives both planners their snapshot and gives the commit callback the
 * state it writes on, so plan and write rest on the same project. The agentReverts repository
 * drives the work: it receives the request, the snapshot and three callbacks.
 */
import type { AgentRevertRequest, AgentRevertResult, OperationMetadata } from "@corvane/agent";
import { EMPTY_PROJECT_PROJECTION_CHANGE } from "@corvane/project-ops";
import { recordEmptyEntry } from "../edits/emptyEntry.ts";
import { applyOnBasisTx } from "../edits/localMutation.ts";
import { type MutationBasis, readMutationBasis } from "../edits/preparedMutation.ts";
import { mutationImpactOf } from "../edits/repeatedMutation.ts";
import { projectedState } from "../projectedOutcome.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { planNotesRevert, planReplayedRevert } from "../sync/replayedUndo.ts";
import type { CommitRevert } from "./agentRevertRepository.ts";

/** Takes back what the agent did, as one new change of the project. */
export function revertAgentMutations(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  return inTransaction(store, () => revertAgentMutationsTx(store, request));
}

/** The same within the caller's transaction. */
export function revertAgentMutationsTx(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  const { projectId, clientOpId } = request;
  const basis = readMutationBasis(store, projectId);
  // Without ops there is nothing to apply, so an empty entry is recorded instead. Both ways use
  // the basis read above and the request's clientOpId.
  const commit: CommitRevert = (ops, metadata) =>
    ops.length > 0
      ? applyOnBasisTx(store, basis, { projectId, clientOpId, ops, metadata })
      : recordNothingLeft(store, basis, clientOpId, metadata);
  return store.agentReverts.execute(
    request,
    basis.snapshot,
    commit,
    (ids, steps) => planReplayedRevert(store, basis.snapshot, ids, steps),
    (ids, steps) => planNotesRevert(store, basis.snapshot, ids, steps),
  );
}

/** Others have taken everything back already. The log says so, or the changes would be offered for undoing for ever. */
function recordNothingLeft(
  store: LocalProjectStore,
  basis: MutationBasis,
  clientOpId: string,
  metadata: OperationMetadata,
): ReturnType<CommitRevert> {
  const { operation, receipt } = recordEmptyEntry(store, basis, metadata, clientOpId);
  // The project itself stays as it was, so the outcome is projected from the basis state, at its
  // own working generation and with an empty change.
  const outcome = projectedState(basis.state, basis.state.workingGeneration, EMPTY_PROJECT_PROJECTION_CHANGE);
  return { ...outcome, operation, ...mutationImpactOf(receipt) };
}
