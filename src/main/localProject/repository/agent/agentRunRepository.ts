/*
 * Keeps agent runs, their steps and the steps' operations in SQLite and hands them back as
 * records. Creating a step or an operation first checks its parents, and each update first loads
 * the stored row and has agentRunRules.ts judge the change. Then the SQL runs, and the row is read
 * again for the return value, so a caller gets what the database now holds and not its own input.
 * Which changes were committed or taken back is worked out by helpers that receive this object as
 * their connection.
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
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type Database from "better-sqlite3";
import type { HistoryStepCache } from "../edits/historyStepCache.ts";
import {
  type AgentRunOperationRow,
  type AgentRunRow,
  type AgentRunStepRow,
  operationFromRow,
  runFromRow,
  stepFromRow,
} from "../records/agentRun.ts";
import { encodeStringArray, optionalWorkingGeneration } from "../records/columns.ts";
import { encodeOperationPayload } from "../records/operationPayload.ts";
import { inTransaction, statement } from "../statement.ts";
import { listMutationTurns } from "./agentMutationTurns.ts";
import { isTerminalOperationLifecycle, isTerminalRunLifecycle, isTerminalStepLifecycle } from "./agentRunLifecycles.ts";
import {
  assertAgentRunOperationCreate,
  assertAgentRunOperationUpdate,
  assertAgentRunStepCreate,
  assertAgentRunStepUpdate,
  assertAgentRunUpdate,
} from "./agentRunRules.ts";
import {
  findReverted,
  listCommittedReceiptReferences,
  listRevertedReceiptReferences,
} from "./committedAgentChanges.ts";

/**
 * The ledger of the agent's turns. It is made before the migrations run, when an old database still has old column
 * names: prepare statements on first use, never here.
 */
export class AgentRunRepository {
  readonly db: Database.Database;
  readonly historySteps: HistoryStepCache;

  constructor(db: Database.Database, historySteps: HistoryStepCache) {
    this.db = db;
    this.historySteps = historySteps;
  }

  /**
   * The lifecycle 'running' stands in the SQL, so the input can't start a run in another state.
   * Both timestamps get the same value, which makes a run that was never updated recognisable by
   * equal times.
   */
  createRun(input: CreateAgentRunInput): AgentRun {
    const createdAt = input.createdAt ?? Date.now();
    statement(
      this,
      `INSERT INTO agent_runs (
         run_id, project_id, chat_id, user_message_id, lifecycle, starting_working_generation, created_at, updated_at
       ) VALUES (?, ?, ?, ?, 'running', ?, ?, ?)`,
    ).run(
      input.runId,
      input.projectId,
      input.chatId,
      input.userMessageId,
      optionalWorkingGeneration(input.startingWorkingGeneration),
      createdAt,
      createdAt,
    );
    return this.#requireRun(input.runId);
  }

  getRun(runId: string): AgentRun | null {
    const row = statement<AgentRunRow>(this, "SELECT * FROM agent_runs WHERE run_id = ?").get(runId);
    return row ? runFromRow(row) : null;
  }

  /**
   * The read, the check and the write share one transaction, so the state that the rules judged is
   * the state that gets overwritten. A field missing from the input keeps its stored value.
   */
  updateRun(input: UpdateAgentRunInput): AgentRun {
    return inTransaction(this, () => {
      const run = this.#requireRun(input.runId);
      // The step query is handed over as a callback because it is needed just when a running run
      // is about to end. An update that leaves the lifecycle alone returns from the rules before
      // it.
      assertAgentRunUpdate(run, input, () => this.#hasNonterminalStep(run.runId));
      const { lifecycle = run.lifecycle, updatedAt = Date.now() } = input;
      // The message ID falls back with ||, so an empty string counts as not given and can't erase
      // the stored ID. The generation falls back with ??, so a 0 is not replaced by the stored
      // number.
      statement(
        this,
        `UPDATE agent_runs SET lifecycle = ?, assistant_message_id = ?, ending_working_generation = ?, updated_at = ?,
           terminal_at = ?
         WHERE run_id = ?`,
      ).run(
        lifecycle,
        input.assistantMessageId || run.assistantMessageId || null,
        optionalWorkingGeneration(input.endingWorkingGeneration ?? run.endingWorkingGeneration),
        updatedAt,
        terminalTime(run, isTerminalRunLifecycle(lifecycle)),
        run.runId,
      );
      return this.#requireRun(run.runId);
    });
  }

  /** Of one project or of all, the oldest first. */
  listNonterminalRuns(projectId?: string): AgentRun[] {
    // The lifecycle is written out here and not taken from isTerminalRunLifecycle, so the two must
    // agree on which runs are open. The run_id settles the order of runs created in the same
    // millisecond.
    const query = statement<AgentRunRow>(
      this,
      `SELECT * FROM agent_runs WHERE lifecycle = 'running'${projectId === undefined ? "" : " AND project_id = ?"}
       ORDER BY created_at, run_id`,
    );
    // The parameter list depends on the same test as the SQL text above. They have to change
    // together, since better-sqlite3 throws when the number of bound values doesn't match the
    // placeholders. An empty string still filters, as just undefined means every project.
    return query.all(...(projectId === undefined ? [] : [projectId])).map(runFromRow);
  }

  createStep(input: CreateAgentRunStepInput): AgentRunStep {
    const { runId } = assertAgentRunStepCreate(this.getRun(input.runId), input.runId);
    const createdAt = input.createdAt ?? Date.now();
    // Lifecycle and settlement both start as 'pending', whatever the input holds. The operation is
    // not named here: createOperation links it later. Missing entity references are stored as an
    // encoded empty array, not as null.
    statement(
      this,
      `INSERT INTO agent_run_steps (
         step_id, run_id, ordinal, attempt, lifecycle, tool_name, mutation_action, input_working_generation,
         affected_entity_references_json, settlement_state, created_at, updated_at
       ) VALUES (?, ?, ?, ?, 'pending', ?, ?, ?, ?, 'pending', ?, ?)`,
    ).run(
      input.stepId,
      runId,
      input.ordinal,
      input.attempt,
      input.toolName,
      input.mutationAction ?? null,
      optionalWorkingGeneration(input.inputWorkingGeneration),
      encodeStringArray(input.affectedEntityReferences ?? []),
      createdAt,
      createdAt,
    );
    return this.#requireStep(input.stepId);
  }

  getStep(stepId: string): AgentRunStep | null {
    const row = statement<AgentRunStepRow>(this, "SELECT * FROM agent_run_steps WHERE step_id = ?").get(stepId);
    return row ? stepFromRow(row) : null;
  }

  updateStep(input: UpdateAgentRunStepInput): AgentRunStep {
    return inTransaction(this, () => {
      const step = this.#requireStep(input.stepId);
      const run = this.#requireRun(step.runId);
      // The operation is loaded through a callback, and the rules call it just when the update
      // names a terminal lifecycle and the step has an operation. This matters because
      // getOperation can throw on a damaged payload, which would otherwise block unrelated updates
      // such as a new summary.
      assertAgentRunStepUpdate(step, run, input, () => (step.operationId ? this.getOperation(step.operationId) : null));
      const { lifecycle = step.lifecycle, updatedAt = Date.now() } = input;
      // With ?? a stored value can be replaced but not cleared by leaving it out. An empty summary
      // or an empty list of references does replace the stored one, unlike the empty message ID of
      // a run.
      statement(
        this,
        `UPDATE agent_run_steps SET lifecycle = ?, output_working_generation = ?, affected_entity_references_json = ?,
           summary = ?, settlement_state = ?, updated_at = ?, terminal_at = ?
         WHERE step_id = ?`,
      ).run(
        lifecycle,
        optionalWorkingGeneration(input.outputWorkingGeneration ?? step.outputWorkingGeneration),
        encodeStringArray(input.affectedEntityReferences ?? step.affectedEntityReferences),
        input.summary ?? step.summary ?? null,
        input.settlementState ?? step.settlementState,
        updatedAt,
        terminalTime(step, isTerminalStepLifecycle(lifecycle)),
        step.stepId,
      );
      return this.#requireStep(step.stepId);
    });
  }

  /**
   * The attempts of one ordinal stay together: ordinal 1 attempt 1, ordinal 1 attempt 2, then
   * ordinal 2 attempt 1.
   */
  listSteps(runId: string): AgentRunStep[] {
    const query = statement<AgentRunStepRow>(
      this,
      "SELECT * FROM agent_run_steps WHERE run_id = ? ORDER BY ordinal, attempt, step_id",
    );
    return query.all(runId).map(stepFromRow);
  }

  /**
   * The parents are checked and the payload is encoded before the transaction opens, so a refused
   * or unencodable input writes nothing. The confirmation state follows from the flag: true is
   * stored as 1 with "pending", false as 0 with "not_required".
   */
  createOperation(input: CreateAgentRunOperationInput): AgentRunOperation {
    const { operationId, runId, stepId, confirmationRequired, createdAt = Date.now() } = input;
    assertAgentRunOperationCreate(this.getRun(runId), this.getStep(stepId), input);
    const { json, fingerprint } = encodeOperationPayload(input.operations);
    return inTransaction(this, () => {
      // The step can name only an operation that is there, and the operation only a step that is there.
      statement(
        this,
        `INSERT INTO agent_run_operations (
           operation_id, run_id, step_id, idempotency_key, operations_json, payload_fingerprint, confirmation_required,
           confirmation_state, lifecycle, created_at, updated_at
         ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'prepared', ?, ?)`,
      ).run(
        operationId,
        runId,
        stepId,
        input.idempotencyKey,
        json,
        fingerprint,
        confirmationRequired ? 1 : 0,
        confirmationRequired ? "pending" : "not_required",
        createdAt,
        createdAt,
      );
      // The condition on operation_id makes this claim the step just while it is free, and the one
      // on run_id keeps a step of another run from being linked.
      const link = statement(
        this,
        `UPDATE agent_run_steps SET operation_id = ?, updated_at = ?
         WHERE step_id = ? AND run_id = ? AND operation_id IS NULL`,
      ).run(operationId, createdAt, stepId, runId);
      // No changed row means that the step was already taken or is gone. The throw comes inside
      // the transaction, so the operation isn't kept without its link. Repeating a create with the
      // same operation ID therefore fails too, though the rules let that ID pass.
      if (link.changes !== 1) throw new Error(`Failed to link agent run operation to step: ${stepId}`);
      return this.#requireOperation(operationId);
    });
  }

  /** Fails when the stored operations aren't those that were prepared. */
  getOperation(operationId: string): AgentRunOperation | null {
    const query = statement<AgentRunOperationRow>(this, "SELECT * FROM agent_run_operations WHERE operation_id = ?");
    const row = query.get(operationId);
    return row ? operationFromRow(row) : null;
  }

  /**
   * Run and step are found through the stored operation, so the caller names nothing but the
   * operation. Loading it also verifies its payload, which means that an operation with a damaged
   * payload can't be advanced.
   */
  updateOperation(input: UpdateAgentRunOperationInput): AgentRunOperation {
    const operation = this.#requireOperation(input.operationId);
    const run = this.#requireRun(operation.runId);
    assertAgentRunOperationUpdate(operation, run, this.#requireStep(operation.stepId), input);
    const { lifecycle = operation.lifecycle, updatedAt = Date.now() } = input;
    // The payload and its fingerprint are not among the updated columns: what was prepared stays
    // as it was. An empty receipt reference counts as not given and leaves the stored one.
    statement(
      this,
      `UPDATE agent_run_operations SET lifecycle = ?, receipt_reference = ?, confirmation_state = ?, updated_at = ?,
         terminal_at = ?
       WHERE operation_id = ?`,
    ).run(
      lifecycle,
      input.receiptReference || operation.receiptReference || null,
      input.confirmationState ?? operation.confirmationState,
      updatedAt,
      terminalTime(operation, isTerminalOperationLifecycle(lifecycle)),
      operation.operationId,
    );
    return this.#requireOperation(operation.operationId);
  }

  listOperations(runId: string): AgentRunOperation[] {
    const query = statement<AgentRunOperationRow>(
      this,
      "SELECT * FROM agent_run_operations WHERE run_id = ? ORDER BY created_at, operation_id",
    );
    return query.all(runId).map(operationFromRow);
  }

  /** What a revert that still holds has taken back. */
  listRevertedReceiptReferences(projectId: string): Set<string> {
    return listRevertedReceiptReferences(this, projectId);
  }

  /** What the agent changed while it answered or wrote the messages, as far as it still holds, the newest first. */
  listCommittedReceiptReferencesForMessages(projectId: string, messageIds: readonly string[]): string[] {
    const reverted = this.listRevertedReceiptReferences(projectId);
    // Filtering keeps the order of the query. With c, b, a committed and b reverted, the result is
    // c, a.
    return listCommittedReceiptReferences(this, projectId, messageIds).filter((id) => !reverted.has(id));
  }

  listMutationTurns(projectId: string, currentSnapshot: EngineProjectSnapshot): AgentMutationTurn[] {
    // This needs the whole map of findReverted, with the places in the log at which things were
    // taken back, where the methods above make do with its keys.
    return listMutationTurns(this, projectId, currentSnapshot, findReverted(this, projectId));
  }

  /**
   * DISTINCT limits the result to one row per lifecycle, however many steps there are, and leaves
   * the decision on what is terminal to the shared function. A run without steps gives false and
   * so may end.
   */
  #hasNonterminalStep(runId: string): boolean {
    const query = statement<Pick<AgentRunStep, "lifecycle">>(
      this,
      "SELECT DISTINCT lifecycle FROM agent_run_steps WHERE run_id = ?",
    );
    return query.all(runId).some(({ lifecycle }) => !isTerminalStepLifecycle(lifecycle));
  }

  /**
   * Serves two purposes: before a write it refuses an unknown ID, and after a write it reads the
   * stored row back. The two methods below do the same for steps and operations.
   */
  #requireRun(runId: string): AgentRun {
    const run = this.getRun(runId);
    if (!run) throw new Error(`Agent run not found: ${runId}`);
    return run;
  }

  #requireStep(stepId: string): AgentRunStep {
    const step = this.getStep(stepId);
    if (!step) throw new Error(`Agent run step not found: ${stepId}`);
    return step;
  }

  #requireOperation(operationId: string): AgentRunOperation {
    const operation = this.getOperation(operationId);
    if (!operation) throw new Error(`Agent run operation not found: ${operationId}`);
    return operation;
  }
}

/** The time of the first end stays. */
function terminalTime({ terminalAt }: { readonly terminalAt?: number }, isTerminal: boolean): number | null {
  // The end time comes from the clock and not from the caller's updatedAt, so the two columns can
  // differ. A row with terminalAt 500 that is updated while terminal writes 500 again; a
  // nonterminal row writes null.
  return isTerminal ? (terminalAt ?? Date.now()) : null;
}
