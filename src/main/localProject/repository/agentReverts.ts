import type { AgentRevertRequest, AgentRevertResult } from "@corvane/agent";
import { applyNewLocalMutationTx } from "./localMutation.ts";
import { readMutationBasis } from "./preparedMutation.ts";
import { inTransaction } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** Takes back what the agent did, as one new change of the project. */
export function revertAgentMutations(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  return inTransaction(store, () => revertAgentMutationsTx(store, request));
}

/** The same within the caller's transaction. */
export function revertAgentMutationsTx(store: LocalProjectStore, request: AgentRevertRequest): AgentRevertResult {
  const { projectId, clientOpId } = request;
  const { snapshot } = readMutationBasis(store, projectId);
  return store.agentReverts.execute(request, snapshot, (ops, metadata) =>
    applyNewLocalMutationTx(store, { projectId, clientOpId, ops, metadata }),
  );
}
