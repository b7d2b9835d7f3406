import type { ProjectOperation } from "@corvane/project-ops";
import { applyLocalMutation } from "../repository/edits/localMutation.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { PROJECT_ID } from "./projects.ts";

interface TestTurn {
  /** Unless given, made from the run's id, as is the run's user message. */
  readonly assistantMessageId?: string;
  /** The changes in order, by name; each name becomes a receipt reference. */
  readonly changes: Readonly<Record<string, readonly ProjectOperation[]>>;
  readonly terminalAt?: number;
}

/** Lets the agent change the project while it answers a message, with all that is written down about it. */
export function playAgentTurn(store: LocalProjectStore, runId: string, { changes, ...turn }: TestTurn): void {
  const { agentRuns } = store;
  const projectId = PROJECT_ID;
  agentRuns.createRun({ runId, projectId, chatId: "chat", userMessageId: `${runId}-question` });
  for (const [ordinal, [clientOpId, operations]] of Object.entries(changes).entries()) {
    const stepId = `step-${clientOpId}`;
    const operationId = `operation-${clientOpId}`;
    agentRuns.createStep({ stepId, runId, ordinal, attempt: 1, toolName: "edit_project" });
    agentRuns.updateStep({ stepId, lifecycle: "running" });
    const operation = { operationId, runId, stepId, idempotencyKey: clientOpId, operations };
    agentRuns.createOperation({ ...operation, confirmationRequired: false });
    applyLocalMutation(store, { projectId, clientOpId, ops: operations });
    agentRuns.updateOperation({ operationId, lifecycle: "committed", receiptReference: clientOpId });
    agentRuns.updateStep({ stepId, lifecycle: "succeeded", settlementState: "attached" });
  }
  const assistantMessageId = turn.assistantMessageId ?? `${runId}-answer`;
  agentRuns.updateRun({ runId, lifecycle: "completed", assistantMessageId });
  if (turn.terminalAt !== undefined) {
    store.db.prepare("UPDATE agent_runs SET terminal_at = ? WHERE run_id = ?").run(turn.terminalAt, runId);
  }
}
