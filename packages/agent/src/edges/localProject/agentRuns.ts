import type { ProjectOperation, WorkingGeneration } from "@corvane/project-ops";
import { z } from "zod";
import { idSchema, workingGenerationSchema } from "../edge.ts";
import { type EdgeInput, operationsSchema } from "./argumentRules.ts";

// The ledger of the agent's work: a run for each message that it answers, in it a step for each attempt of a tool call,
// and for a step that wants to change the project the operation that does.

export const runLifecycle = z.enum(["running", "completed", "failed", "canceled", "interrupted"]);
export const stepLifecycle = z.enum([
  "pending",
  "running",
  "awaiting_confirmation",
  "succeeded",
  "failed",
  "canceled",
  "interrupted",
  "conflict",
]);
export const operationLifecycle = z.enum(["prepared", "committed", "rejected", "canceled", "reconciled"]);
/** How far the page has written the step's result into the chat. */
export const settlementState = z.enum(["pending", "attached", "retryable_failure"]);
/** The user's word on an operation that needs one. */
export const confirmationState = z.enum(["not_required", "pending", "approved", "rejected", "canceled"]);

export type AgentRunLifecycle = z.infer<typeof runLifecycle>;
export type AgentRunStepLifecycle = z.infer<typeof stepLifecycle>;
export type AgentRunOperationLifecycle = z.infer<typeof operationLifecycle>;
export type AgentRunSettlementState = z.infer<typeof settlementState>;
export type AgentRunConfirmationState = z.infer<typeof confirmationState>;

export interface AgentRun {
  readonly runId: string;
  readonly projectId: string;
  readonly chatId: string;
  /** The message that the run answers. */
  readonly userMessageId: string;
  /** The message that carries the answer. */
  readonly assistantMessageId?: string;
  readonly lifecycle: AgentRunLifecycle;
  readonly startingWorkingGeneration?: WorkingGeneration;
  readonly endingWorkingGeneration?: WorkingGeneration;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** When the run came to its end. */
  readonly terminalAt?: number;
}

export interface AgentRunStep {
  readonly stepId: string;
  readonly runId: string;
  /** The tool call's place in the run. */
  readonly ordinal: number;
  readonly attempt: number;
  readonly lifecycle: AgentRunStepLifecycle;
  readonly toolName: string;
  readonly mutationAction?: string;
  readonly inputWorkingGeneration?: WorkingGeneration;
  readonly outputWorkingGeneration?: WorkingGeneration;
  /** Each a kind and an id, with a colon between them. */
  readonly affectedEntityReferences: readonly string[];
  readonly summary?: string;
  readonly operationId?: string;
  readonly settlementState: AgentRunSettlementState;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly terminalAt?: number;
}

export interface AgentRunOperation {
  readonly operationId: string;
  readonly runId: string;
  readonly stepId: string;
  /** The run has no second operation with it. */
  readonly idempotencyKey: string;
  readonly operations: readonly ProjectOperation[];
  /** Ties the user's approval to exactly these operations. */
  readonly payloadFingerprint: string;
  /** The canonical client operation id of the mutation that applied the operations. */
  readonly receiptReference?: string;
  readonly confirmationRequired: boolean;
  readonly confirmationState: AgentRunConfirmationState;
  readonly lifecycle: AgentRunOperationLifecycle;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly terminalAt?: number;
}

export const createRunInput = z.object({
  runId: idSchema,
  projectId: idSchema,
  chatId: idSchema,
  userMessageId: idSchema,
  startingWorkingGeneration: workingGenerationSchema.optional(),
  createdAt: z.number().optional(),
});

export const updateRunInput = z.object({
  runId: idSchema,
  lifecycle: runLifecycle.optional(),
  assistantMessageId: z.string().optional(),
  endingWorkingGeneration: workingGenerationSchema.optional(),
  updatedAt: z.number().optional(),
});

export const createStepInput = z.object({
  stepId: idSchema,
  runId: idSchema,
  ordinal: z.number(),
  attempt: z.number(),
  toolName: z.string(),
  mutationAction: z.string().optional(),
  inputWorkingGeneration: workingGenerationSchema.optional(),
  affectedEntityReferences: z.array(z.string()).optional(),
  createdAt: z.number().optional(),
});

export const updateStepInput = z.object({
  stepId: idSchema,
  lifecycle: stepLifecycle.optional(),
  outputWorkingGeneration: workingGenerationSchema.optional(),
  affectedEntityReferences: z.array(z.string()).optional(),
  summary: z.string().optional(),
  settlementState: settlementState.optional(),
  updatedAt: z.number().optional(),
});

export const createOperationInput = z.object({
  operationId: idSchema,
  runId: idSchema,
  stepId: idSchema,
  idempotencyKey: idSchema,
  operations: operationsSchema,
  confirmationRequired: z.boolean(),
  createdAt: z.number().optional(),
});

export const updateOperationInput = z.object({
  operationId: idSchema,
  lifecycle: operationLifecycle.optional(),
  receiptReference: z.string().optional(),
  confirmationState: confirmationState.optional(),
  updatedAt: z.number().optional(),
});

export type CreateAgentRunInput = EdgeInput<typeof createRunInput>;
export type UpdateAgentRunInput = EdgeInput<typeof updateRunInput>;
export type CreateAgentRunStepInput = EdgeInput<typeof createStepInput>;
export type UpdateAgentRunStepInput = EdgeInput<typeof updateStepInput>;
export type CreateAgentRunOperationInput = EdgeInput<typeof createOperationInput>;
export type UpdateAgentRunOperationInput = EdgeInput<typeof updateOperationInput>;
