/*
 * Compares a requested write with the stored run, step and operation and throws at the first rule
 * it breaks; nothing is written here. Records come in as arguments, and what would cost a further
 * query comes in as a callback, so the checks themselves don't touch the database. The rules work
 * in both directions: an open child keeps its parent from ending, and an ended parent keeps an
 * open child from changing. Asking for the state that is already stored counts as no transition
 * and passes.
 */
import type {
  AgentRun,
  AgentRunOperation,
  AgentRunStep,
  CreateAgentRunOperationInput,
  UpdateAgentRunInput,
  UpdateAgentRunOperationInput,
  UpdateAgentRunStepInput,
} from "@corvane/agent";
import {
  AGENT_RUN_CONFIRMATION_TRANSITIONS,
  AGENT_RUN_OPERATION_TRANSITIONS,
  AGENT_RUN_SETTLEMENT_TRANSITIONS,
  AGENT_RUN_STEP_TRANSITIONS,
  isTerminalOperationLifecycle,
  isTerminalRunLifecycle,
  isTerminalStepLifecycle,
  type Transitions,
} from "./agentRunLifecycles.ts";

// Which writes to the ledger of the agent's work are legal. A run, its steps and their operations are closed from the
// inside out: the operation, the step, the run.

type Run = Pick<AgentRun, "runId" | "lifecycle" | "assistantMessageId">;
type Step = Pick<AgentRunStep, "stepId" | "runId" | "lifecycle" | "settlementState" | "operationId">;
type Operation = Pick<
  AgentRunOperation,
  "operationId" | "lifecycle" | "confirmationRequired" | "confirmationState" | "receiptReference"
>;

export function assertAgentRunUpdate(run: Run, update: UpdateAgentRunInput, hasNonterminalStep: () => boolean): void {
  // Stands before the early return, so the message ID is protected even in an update that leaves
  // the lifecycle alone.
  assertWriteOnce("Agent run assistant message ID", run.assistantMessageId, update.assistantMessageId);
  // Repeating the stored lifecycle passes for an ended run as well. That lets a run still receive
  // its assistant message ID or ending generation after its end.
  if (update.lifecycle === undefined || update.lifecycle === run.lifecycle) return;
  assertRunning(run);
  // Runs have no transition table: a running one can go to a terminal lifecycle and nowhere else.
  if (!isTerminalRunLifecycle(update.lifecycle)) {
    throw new Error(`Illegal agent run lifecycle transition: ${run.lifecycle} -> ${update.lifecycle}`);
  }
  if (hasNonterminalStep()) throw new Error(`Agent run has nonterminal steps: ${run.runId}`);
}

/**
 * Returns the run it was given, with null ruled out and the caller's own type kept, so that
 * callers can go on with the result without a second check.
 */
export function assertAgentRunStepCreate<Stored extends Run>(run: Stored | null, runId: string): Stored {
  if (!run) throw new Error(`Agent run not found: ${runId}`);
  assertRunning(run);
  return run;
}

export function assertAgentRunStepUpdate(
  step: Step,
  run: Run,
  update: UpdateAgentRunStepInput,
  loadOperation: () => Operation | null,
): void {
  // Blocks just the steps that are still open. A terminal step beneath a terminal run goes on to
  // the checks below, so its settlement can still move on after the run has ended.
  if (isTerminalRunLifecycle(run.lifecycle) && !isTerminalStepLifecycle(step.lifecycle)) {
    throw new Error(`Cannot update nonterminal agent run step beneath terminal run: ${step.stepId}`);
  }
  assertTransition("agent run step lifecycle", step.lifecycle, update.lifecycle, AGENT_RUN_STEP_TRANSITIONS);
  assertTransition(
    "agent run step settlement",
    step.settlementState,
    update.settlementState,
    AGENT_RUN_SETTLEMENT_TRANSITIONS,
  );
  // Goes by the requested lifecycle, not the stored one. An update of the summary alone, or of a
  // step without an operation, never loads the operation.
  if (!update.lifecycle || !isTerminalStepLifecycle(update.lifecycle) || !step.operationId) return;
  const operation = loadOperation();
  if (!operation || !isTerminalOperationLifecycle(operation.lifecycle)) {
    throw new Error(`Agent run step has nonterminal operation: ${step.stepId}`);
  }
}

export function assertAgentRunOperationCreate(
  run: Run | null,
  step: Step | null,
  input: Pick<CreateAgentRunOperationInput, "operationId" | "runId" | "stepId">,
): void {
  // An operation needs the same of its run as a new step does: it must exist and not have ended.
  const { runId } = assertAgentRunStepCreate(run, input.runId);
  if (!step) throw new Error(`Agent run step not found: ${input.stepId}`);
  if (step.runId !== runId) throw new Error(`Agent run operation run does not match step: ${input.operationId}`);
  if (isTerminalStepLifecycle(step.lifecycle)) throw new Error(`Agent run step is terminal: ${step.stepId}`);
  if (step.operationId && step.operationId !== input.operationId) {
    throw new Error(`Agent run step already has an operation: ${step.stepId}`);
  }
}

export function assertAgentRunOperationUpdate(
  operation: Operation,
  run: Run,
  step: Step,
  update: UpdateAgentRunOperationInput,
): void {
  const isParentTerminal = isTerminalRunLifecycle(run.lifecycle) || isTerminalStepLifecycle(step.lifecycle);
  if (isParentTerminal && !isTerminalOperationLifecycle(operation.lifecycle)) {
    throw new Error(`Cannot update nonterminal agent run operation beneath terminal parent: ${operation.operationId}`);
  }
  // The requested values are laid over the stored ones, so the approval check below judges the
  // state after the update. An approval and a commit may thus come in one call, as far as the
  // transition tables allow each of them.
  const { lifecycle = operation.lifecycle, confirmationState = operation.confirmationState } = update;
  assertTransition("agent run operation lifecycle", operation.lifecycle, lifecycle, AGENT_RUN_OPERATION_TRANSITIONS);
  assertTransition(
    "agent run operation confirmation",
    operation.confirmationState,
    confirmationState,
    AGENT_RUN_CONFIRMATION_TRANSITIONS,
  );
  assertWriteOnce("Agent run operation receipt reference", operation.receiptReference, update.receiptReference);
  // Both lifecycles mean that the change took effect, so both need the approval where confirmation
  // is required. Other lifecycles can be reached without it.
  const isApplied = lifecycle === "committed" || lifecycle === "reconciled";
  if (operation.confirmationRequired && isApplied && confirmationState !== "approved") {
    throw new Error("Confirmed agent run operation requires approval");
  }
}

/**
 * Missing and empty strings on either side pass: a first value can be set, left out later or
 * repeated. Stored "a" with requested "b" throws.
 */
export function assertWriteOnce(label: string, stored: string | undefined, requested: string | undefined): void {
  if (stored && requested && stored !== requested) throw new Error(`${label} is write-once`);
}

export function assertTransition<State extends string>(
  label: string,
  stored: State,
  requested: State | undefined,
  transitions: Transitions<State>,
): void {
  // The comparison with the stored state comes before the table, so a table needs no entry from a
  // state to itself.
  if (requested === undefined || requested === stored || transitions[stored].includes(requested)) return;
  throw new Error(`Illegal ${label} transition: ${stored} -> ${requested}`);
}

function assertRunning({ runId, lifecycle }: Run): void {
  if (isTerminalRunLifecycle(lifecycle)) throw new Error(`Agent run is terminal: ${runId}`);
}
