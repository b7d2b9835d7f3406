/*
 * Holds the states of agent runs, steps, operations, settlements and confirmations as lists taken
 * from the shared schemas, and tables of the moves allowed between them. The step and operation
 * checks for an ended state read those tables, so editing a row also changes what counts as ended.
 */
import {
  type AgentRunConfirmationState,
  type AgentRunLifecycle,
  type AgentRunOperationLifecycle,
  type AgentRunSettlementState,
  type AgentRunStepLifecycle,
  confirmationState,
  operationLifecycle,
  runLifecycle,
  settlementState,
  stepLifecycle,
} from "@corvane/agent";

export const AGENT_RUN_LIFECYCLES = runLifecycle.options;
export const AGENT_RUN_STEP_LIFECYCLES = stepLifecycle.options;
export const AGENT_RUN_OPERATION_LIFECYCLES = operationLifecycle.options;
export const AGENT_RUN_SETTLEMENT_STATES = settlementState.options;
export const AGENT_RUN_CONFIRMATION_STATES = confirmationState.options;

/** From each state, those that may follow it. A state that nothing follows is an end. */
export type Transitions<State extends string> = Readonly<Record<State, readonly State[]>>;

/**
 * A step may alternate between running and awaiting_confirmation, but a pending one has to run
 * before it can succeed, fail or end in conflict.
 */
export const AGENT_RUN_STEP_TRANSITIONS: Transitions<AgentRunStepLifecycle> = {
  pending: ["running", "canceled", "interrupted"],
  running: ["awaiting_confirmation", "succeeded", "failed", "canceled", "interrupted", "conflict"],
  awaiting_confirmation: ["running", "succeeded", "failed", "canceled", "interrupted", "conflict"],
  succeeded: [],
  failed: [],
  canceled: [],
  interrupted: [],
  conflict: [],
};

export const AGENT_RUN_OPERATION_TRANSITIONS: Transitions<AgentRunOperationLifecycle> = {
  prepared: ["committed", "rejected", "canceled", "reconciled"],
  committed: [],
  rejected: [],
  canceled: [],
  reconciled: [],
};

/**
 * A failed settlement can still become attached, as in pending, retryable_failure, attached; after
 * that no move is left.
 */
export const AGENT_RUN_SETTLEMENT_TRANSITIONS: Transitions<AgentRunSettlementState> = {
  pending: ["attached", "retryable_failure"],
  retryable_failure: ["attached"],
  attached: [],
};

export const AGENT_RUN_CONFIRMATION_TRANSITIONS: Transitions<AgentRunConfirmationState> = {
  not_required: [],
  pending: ["approved", "rejected", "canceled"],
  approved: [],
  rejected: [],
  canceled: [],
};

/**
 * Runs have no table here: whatever isn't "running" counts as ended, including any state added
 * later.
 */
export function isTerminalRunLifecycle(lifecycle: AgentRunLifecycle): boolean {
  return lifecycle !== "running";
}

/**
 * For example, "failed" has an empty row and is terminal, while "running" lists six successors and
 * isn't.
 */
export function isTerminalStepLifecycle(lifecycle: AgentRunStepLifecycle): boolean {
  return AGENT_RUN_STEP_TRANSITIONS[lifecycle].length === 0;
}

export function isTerminalOperationLifecycle(lifecycle: AgentRunOperationLifecycle): boolean {
  return AGENT_RUN_OPERATION_TRANSITIONS[lifecycle].length === 0;
}
