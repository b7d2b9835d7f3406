/*
 * Gives the page its channels to the ledger of the agent's runs, and to taking back what the agent
 * changed. Ids are handed down: a step carries its run's id, and an operation those of its run and
 * step, so the records are made in that order. Each update names its record by id and may leave
 * out the other fields.
 */
import { z } from "zod";
import { channel, idSchema } from "../edge.ts";
import {
  type AgentRevertRequest,
  type AgentRevertResult,
  type HistoricalEditRequest,
  type HistoricalEditResult,
  historicalEditInput,
  revertInput,
} from "./agentReverts.ts";
import {
  type AgentRun,
  type AgentRunOperation,
  type AgentRunStep,
  type CreateAgentRunInput,
  type CreateAgentRunOperationInput,
  type CreateAgentRunStepInput,
  createOperationInput,
  createRunInput,
  createStepInput,
  type UpdateAgentRunInput,
  type UpdateAgentRunOperationInput,
  type UpdateAgentRunStepInput,
  updateOperationInput,
  updateRunInput,
  updateStepInput,
} from "./agentRuns.ts";
import type { AgentMutationTurn } from "./agentTurns.ts";
import { deepCheckOperations } from "./argumentRules.ts";
import { agentRevertRejected } from "./failures.ts";

/**
 * The last two channels can be refused in two ways: a conflict is an ordinary result, to be told
 * by its status, while agentRevertRejected makes the client throw an EdgeError. Callers have to
 * handle both.
 */
export const agentRunChannels = {
  createAgentRun: channel<[input: CreateAgentRunInput], AgentRun>({
    name: "localproject/create-agent-run",
    args: z.tuple([createRunInput]),
  }),
  updateAgentRun: channel<[input: UpdateAgentRunInput], AgentRun>({
    name: "localproject/update-agent-run",
    args: z.tuple([updateRunInput]),
  }),
  /** Of one project, or of all. */
  listNonterminalAgentRuns: channel<[projectId?: string], AgentRun[]>({
    name: "localproject/list-nonterminal-agent-runs",
    args: z.tuple([idSchema.optional()]),
  }),
  createAgentRunStep: channel<[input: CreateAgentRunStepInput], AgentRunStep>({
    name: "localproject/create-agent-run-step",
    args: z.tuple([createStepInput]),
  }),
  updateAgentRunStep: channel<[input: UpdateAgentRunStepInput], AgentRunStep>({
    name: "localproject/update-agent-run-step",
    args: z.tuple([updateStepInput]),
  }),
  listAgentRunSteps: channel<[runId: string], AgentRunStep[]>({
    name: "localproject/list-agent-run-steps",
    args: z.tuple([idSchema]),
  }),
  createAgentRunOperation: channel<[input: CreateAgentRunOperationInput], AgentRunOperation>({
    name: "localproject/create-agent-run-operation",
    args: z.tuple([createOperationInput]),
    // Goes beyond the outline that the args schema checks. What validateOps returns is dropped, so
    // it can refuse the call only by throwing. No later update carries operations, which makes
    // this the one place on these channels where they are looked at.
    deepCheck: ({ operations }) => deepCheckOperations(operations),
  }),
  updateAgentRunOperation: channel<[input: UpdateAgentRunOperationInput], AgentRunOperation>({
    name: "localproject/update-agent-run-operation",
    args: z.tuple([updateOperationInput]),
  }),
  listAgentRunOperations: channel<[runId: string], AgentRunOperation[]>({
    name: "localproject/list-agent-run-operations",
    args: z.tuple([idSchema]),
  }),
  listAgentMutationTurns: channel<[projectId: string], AgentMutationTurn[]>({
    name: "localproject/list-agent-mutation-turns",
    args: z.tuple([idSchema]),
  }),
  revertAgentMutations: channel<[input: AgentRevertRequest], AgentRevertResult>({
    name: "localproject/revert-agent-mutations",
    args: z.tuple([revertInput]),
    failures: [agentRevertRejected],
  }),
  prepareHistoricalMessageEdit: channel<[input: HistoricalEditRequest], HistoricalEditResult>({
    name: "localproject/prepare-historical-message-edit",
    args: z.tuple([historicalEditInput]),
    failures: [agentRevertRejected],
  }),
};
