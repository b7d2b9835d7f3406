/*
 * Offers the run, step and operation calls of the repository as functions that take the store
 * first. Most take agentRuns out of the store and pass their arguments on unchanged, so rule
 * checks and errors come from the repository. The listing of mutation turns does more, as it first
 * has to fetch the project's present state.
 */
import type {
  AgentMutationTurn,
  AgentRun,
  AgentRunOperation,
  AgentRunStep,
  CreateAgentRunInput,
  CreateAgentRunOperationInput,
  CreateAgentRunStepInput,
  UpdateAgentRunInput,
  UpdateAgentRunOperationInput,
  UpdateAgentRunStepInput,
} from "@corvane/agent";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";

// The ledger of the agent's turns, as operations of the store.

export function createAgentRun({ agentRuns }: LocalProjectStore, input: CreateAgentRunInput): AgentRun {
  return agentRuns.createRun(input);
}

export function updateAgentRun({ agentRuns }: LocalProjectStore, input: UpdateAgentRunInput): AgentRun {
  return agentRuns.updateRun(input);
}

/**
 * Without a project ID the runs of all projects are listed.
 */
export function listNonterminalAgentRuns({ agentRuns }: LocalProjectStore, projectId?: string): AgentRun[] {
  return agentRuns.listNonterminalRuns(projectId);
}

export function createAgentRunStep({ agentRuns }: LocalProjectStore, input: CreateAgentRunStepInput): AgentRunStep {
  return agentRuns.createStep(input);
}

export function updateAgentRunStep({ agentRuns }: LocalProjectStore, input: UpdateAgentRunStepInput): AgentRunStep {
  return agentRuns.updateStep(input);
}

export function listAgentRunSteps({ agentRuns }: LocalProjectStore, runId: string): AgentRunStep[] {
  return agentRuns.listSteps(runId);
}

export function createAgentRunOperation(
  { agentRuns }: LocalProjectStore,
  input: CreateAgentRunOperationInput,
): AgentRunOperation {
  return agentRuns.createOperation(input);
}

export function updateAgentRunOperation(
  { agentRuns }: LocalProjectStore,
  input: UpdateAgentRunOperationInput,
): AgentRunOperation {
  return agentRuns.updateOperation(input);
}

export function listAgentRunOperations({ agentRuns }: LocalProjectStore, runId: string): AgentRunOperation[] {
  return agentRuns.listOperations(runId);
}

/**
 * The repository needs the present working snapshot beside the stored turns, and it doesn't load
 * that itself.
 */
export function listAgentMutationTurns(store: LocalProjectStore, projectId: string): AgentMutationTurn[] {
  const state = getProjectState(store, projectId);
  // Throws instead of returning an empty list, so a project without state can't be taken for one
  // that the agent has never changed.
  if (!state) throw new Error(`Project state not found for project "${projectId}"`);
  return store.agentRuns.listMutationTurns(projectId, state.workingSnapshot);
}
