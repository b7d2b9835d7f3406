/*
 * Turns the database rows of agent runs, their steps and their operations into the records that
 * the rest of the program works with. Columns with a fixed set of values are checked against the
 * lists in agentRunLifecycles, and an unknown value throws instead of being passed on. Null
 * columns become undefined before pickDefined builds the record. Working generations are treated
 * more gently than the rest: one that can't be read is dropped and the record still comes through.
 */
import type { AgentRun, AgentRunOperation, AgentRunStep } from "@corvane/agent";
import { decodeWorkingGeneration, type WorkingGeneration } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import {
  AGENT_RUN_CONFIRMATION_STATES,
  AGENT_RUN_LIFECYCLES,
  AGENT_RUN_OPERATION_LIFECYCLES,
  AGENT_RUN_SETTLEMENT_STATES,
  AGENT_RUN_STEP_LIFECYCLES,
} from "../agent/agentRunLifecycles.ts";
import { decodeBooleanInteger, decodeEnum, decodeStringArray } from "./columns.ts";
import { assertFingerprint, decodeOperationPayload } from "./operationPayload.ts";

/**
 * The row as SQL returns it. The lifecycle is a plain string here, because it is known to be one
 * of the allowed values only after runFromRow has checked it.
 */
export interface AgentRunRow {
  readonly run_id: string;
  readonly project_id: string;
  readonly chat_id: string;
  readonly user_message_id: string;
  readonly assistant_message_id: string | null;
  readonly lifecycle: string;
  readonly starting_working_generation: number | null;
  readonly ending_working_generation: number | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly terminal_at: number | null;
}

/**
 * Lifecycle and settlement state are separate columns, each checked against its own list. The
 * entity references are a JSON array of strings held in one text column.
 */
export interface AgentRunStepRow {
  readonly step_id: string;
  readonly run_id: string;
  readonly ordinal: number;
  readonly attempt: number;
  readonly lifecycle: string;
  readonly tool_name: string;
  readonly mutation_action: string | null;
  readonly input_working_generation: number | null;
  readonly output_working_generation: number | null;
  readonly affected_entity_references_json: string;
  readonly summary: string | null;
  readonly operation_id: string | null;
  readonly settlement_state: string;
  readonly created_at: number;
  readonly updated_at: number;
  readonly terminal_at: number | null;
}

/**
 * The fingerprint belongs to the operations in operations_json, so the two have to be written
 * together: operationFromRow checks one against the other on reading. The confirmation requirement
 * is stored as 0 or 1.
 */
export interface AgentRunOperationRow {
  readonly operation_id: string;
  readonly run_id: string;
  readonly step_id: string;
  readonly idempotency_key: string;
  readonly operations_json: string;
  readonly payload_fingerprint: string;
  readonly receipt_reference: string | null;
  readonly confirmation_required: number;
  readonly confirmation_state: string;
  readonly lifecycle: string;
  readonly created_at: number;
  readonly updated_at: number;
  readonly terminal_at: number | null;
}

/**
 * An empty assistant message id counts as absent, just like null. The terminal time is tested for
 * null only, so a time of 0 would be kept.
 */
export function runFromRow(row: AgentRunRow): AgentRun {
  return pickDefined({
    runId: row.run_id,
    projectId: row.project_id,
    chatId: row.chat_id,
    userMessageId: row.user_message_id,
    assistantMessageId: row.assistant_message_id || undefined,
    lifecycle: decodeEnum(row.lifecycle, AGENT_RUN_LIFECYCLES, "agent run lifecycle"),
    startingWorkingGeneration: readGeneration(row.starting_working_generation),
    endingWorkingGeneration: readGeneration(row.ending_working_generation),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    terminalAt: row.terminal_at ?? undefined,
  });
}

/**
 * A damaged list of entity references or an unknown state makes the whole step fail, while a lost
 * working generation only leaves its member out.
 */
export function stepFromRow(row: AgentRunStepRow): AgentRunStep {
  return pickDefined({
    stepId: row.step_id,
    runId: row.run_id,
    ordinal: row.ordinal,
    attempt: row.attempt,
    lifecycle: decodeEnum(row.lifecycle, AGENT_RUN_STEP_LIFECYCLES, "agent run step lifecycle"),
    toolName: row.tool_name,
    mutationAction: row.mutation_action || undefined,
    inputWorkingGeneration: readGeneration(row.input_working_generation),
    outputWorkingGeneration: readGeneration(row.output_working_generation),
    affectedEntityReferences: decodeEntityReferences(row.affected_entity_references_json),
    summary: row.summary || undefined,
    operationId: row.operation_id || undefined,
    settlementState: decodeEnum(row.settlement_state, AGENT_RUN_SETTLEMENT_STATES, "agent run step settlement state"),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    terminalAt: row.terminal_at ?? undefined,
  });
}

/**
 * Decodes the payload once and uses the result both for the fingerprint check and for the record,
 * so what is returned is exactly what was checked.
 */
export function operationFromRow(row: AgentRunOperationRow): AgentRunOperation {
  const operations = decodeOperationPayload(row.operations_json);
  // The check gives no result to look at and can stop the reading only by throwing, so it stands
  // before the record is built.
  assertFingerprint(operations, row.payload_fingerprint);
  return pickDefined({
    operationId: row.operation_id,
    runId: row.run_id,
    stepId: row.step_id,
    idempotencyKey: row.idempotency_key,
    operations,
    payloadFingerprint: row.payload_fingerprint,
    receiptReference: row.receipt_reference || undefined,
    confirmationRequired: decodeBooleanInteger(
      row.confirmation_required,
      "agent run operation confirmation requirement",
    ),
    confirmationState: decodeEnum(
      row.confirmation_state,
      AGENT_RUN_CONFIRMATION_STATES,
      "agent run operation confirmation state",
    ),
    lifecycle: decodeEnum(row.lifecycle, AGENT_RUN_OPERATION_LIFECYCLES, "agent run operation lifecycle"),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    terminalAt: row.terminal_at ?? undefined,
  });
}

/**
 * Gives the list its label, so that a bad value is reported alike wherever it is read. '[]' yields
 * an empty list; null or '["a",1]' throws.
 */
export function decodeEntityReferences(json: unknown): string[] {
  return decodeStringArray(json, "agent run step affected entity references");
}

/** A run is worth showing also when one of its counts was lost. */
function readGeneration(value: unknown): WorkingGeneration | undefined {
  // Only null and undefined are replaced, so a generation of 0 would stay a value of its own.
  return decodeWorkingGeneration(value) ?? undefined;
}
