import type {
  AgentRun,
  AgentRunLifecycle,
  AgentRunOperation,
  AgentRunStep,
  AgentRunStepLifecycle,
  CreateAgentRunInput,
  CreateAgentRunOperationInput,
  CreateAgentRunStepInput,
  UpdateAgentRunInput,
} from "@corvane/agent";
import type { LocalProjectBridge, ProjectMutationReceipt } from "@corvane/page/project/core";
import type { WorkingGeneration } from "@corvane/project-ops";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import type { DestructiveOperationClassification } from "../ports/destructiveOperations.ts";
import {
  getOperationConfirmationRegistry,
  type OperationConfirmationRegistry,
  type OperationDecision,
} from "../ports/operationConfirmations.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { RunActivities } from "./runActivities.ts";

type AgentRunStore = Pick<
  LocalProjectBridge,
  | "createAgentRun"
  | "updateAgentRun"
  | "listNonterminalAgentRuns"
  | "createAgentRunStep"
  | "updateAgentRunStep"
  | "listAgentRunSteps"
  | "createAgentRunOperation"
  | "updateAgentRunOperation"
  | "listAgentRunOperations"
>;

export const STEP_TERMINAL_LIFECYCLES: ReadonlySet<AgentRunStepLifecycle> = new Set([
  "succeeded",
  "failed",
  "canceled",
  "interrupted",
  "conflict",
]);

type RunEnd = Pick<UpdateAgentRunInput, "assistantMessageId" | "endingWorkingGeneration">;

/** Puts the result of a change that did land into the conversation; answers whether that worked. */
type SettleReconciledStep = (
  run: Pick<AgentRun, "runId" | "chatId">,
  step: AgentRunStep,
  receipt: ProjectMutationReceipt,
) => Promise<boolean>;

/** Whether the run still waits for the user to answer what this step has asked. */
type IsStepAsking = (run: AgentRun, step: AgentRunStep) => Promise<boolean>;

/** Writes down what the agent does: its runs, their tool calls, and the operations of those. */
export class AgentRunRecorder {
  readonly #store: AgentRunStore;
  readonly #confirmations: OperationConfirmationRegistry;
  readonly #activities = new RunActivities();
  /** By run id, the latest creation of a step: two calls that start together need two ordinals. */
  readonly #stepCreations = new Map<string, Promise<unknown>>();
  /** By run id, the project of each run that this page works on. */
  readonly #ownRuns = new Map<string, string>();
  /** By run id, those that ask the user nothing any more. */
  readonly #silentRuns = new Set<string>();

  constructor(store: AgentRunStore, confirmations = getOperationConfirmationRegistry()) {
    this.#store = store;
    this.#confirmations = confirmations;
  }

  async createRun(input: CreateAgentRunInput): Promise<void> {
    this.noteOwnRun(input);
    await this.#store.createAgentRun(input);
  }

  /** For a run that the store has created along with something else: it is at work, and no leftover to be closed. */
  noteOwnRun({ runId, projectId }: Pick<AgentRun, "runId" | "projectId">): void {
    this.#ownRuns.set(runId, projectId);
  }

  async linkAssistantMessage(runId: string, assistantMessageId: string): Promise<void> {
    await this.#store.updateAgentRun({ runId, assistantMessageId });
  }

  /** The run isn't ended before the operation that this answers has been called. */
  beginStepActivity = (runId: string): (() => void) => this.#activities.begin(runId);

  async createStep(input: CreateAgentRunStepInput): Promise<AgentRunStep> {
    const { stepId } = await this.#store.createAgentRunStep(input);
    return this.#store.updateAgentRunStep({ stepId, lifecycle: "running" });
  }

  createNextStep(input: Omit<CreateAgentRunStepInput, "ordinal" | "attempt">): Promise<AgentRunStep> {
    const { runId } = input;
    const earlier = this.#stepCreations.get(runId) ?? Promise.resolve();
    const creation = earlier
      .catch(() => {})
      .then(async () => {
        const steps = await this.#store.listAgentRunSteps(runId);
        const ordinal = Math.max(-1, ...steps.map((step) => step.ordinal)) + 1;
        return this.createStep({ ...input, ordinal, attempt: 1 });
      })
      .finally(() => {
        if (this.#stepCreations.get(runId) === creation) this.#stepCreations.delete(runId);
      });
    this.#stepCreations.set(runId, creation);
    return creation;
  }

  createOperation = (input: CreateAgentRunOperationInput): Promise<AgentRunOperation> =>
    this.#store.createAgentRunOperation(input);

  async requestOperationConfirmation(
    { operationId, runId, stepId, payloadFingerprint }: AgentRunOperation,
    classification: DestructiveOperationClassification,
    isCurrent: () => boolean,
  ): Promise<OperationDecision> {
    await this.#store.updateAgentRunStep({ stepId, lifecycle: "awaiting_confirmation" });
    if (!isCurrent() || this.#silentRuns.has(runId)) return "canceled";
    const projectId = this.#ownRuns.get(runId);
    return this.#confirmations.request({
      ...(projectId && { projectId }),
      operationId,
      runId,
      stepId,
      payloadFingerprint,
      classification,
    });
  }

  /** Also those that a tool at work would only ask for later. */
  cancelConfirmations(runId: string): void {
    this.#silentRuns.add(runId);
    this.#confirmations.cancelRun(runId);
  }

  async approveOperationConfirmation(operationId: string, stepId: string): Promise<void> {
    await this.#store.updateAgentRunOperation({ operationId, confirmationState: "approved" });
    await this.#resumeStep(stepId);
  }

  async rejectOperationConfirmation(operationId: string, stepId: string): Promise<void> {
    await this.#store.updateAgentRunOperation({
      operationId,
      lifecycle: "rejected",
      confirmationState: "rejected",
    });
    await this.#resumeStep(stepId);
  }

  async cancelOperationConfirmation(operationId: string, stepId: string): Promise<void> {
    await this.#store.updateAgentRunOperation({
      operationId,
      lifecycle: "canceled",
      confirmationState: "canceled",
    });
    await this.#resumeStep(stepId);
  }

  async recordCommittedOperation(
    operationId: string,
    stepId: string,
    receipt: ProjectMutationReceipt,
    lifecycle: "committed" | "reconciled" = "committed",
  ): Promise<void> {
    const receiptReference = receiptReferenceOf(receipt);
    await this.#store.updateAgentRunOperation({ operationId, lifecycle, receiptReference });
    await this.#store.updateAgentRunStep({
      stepId,
      ...pickDefined({ outputWorkingGeneration: receipt.resultingWorkingGeneration }),
      affectedEntityReferences: toAffectedEntityReferences(receipt),
    });
  }

  async cancelOperation(operationId: string): Promise<void> {
    await this.#store.updateAgentRunOperation({ operationId, lifecycle: "canceled" });
  }

  /** Without a generation when the project has been left in the meantime. */
  async finishStep(stepId: string, output: unknown, outputWorkingGeneration?: WorkingGeneration): Promise<void> {
    const lifecycle = lifecycleOfOutput(output);
    await this.#store.updateAgentRunStep({ stepId, lifecycle, ...pickDefined({ outputWorkingGeneration }) });
  }

  /** Closes a step whose tool threw. One whose operation may still have landed is left to the run's end. */
  async failStep(stepId: string, summary: string): Promise<void> {
    for (const { runId } of await this.#store.listNonterminalAgentRuns()) {
      const step = (await this.#store.listAgentRunSteps(runId)).find((each) => each.stepId === stepId);
      if (!step) continue;
      if (STEP_TERMINAL_LIFECYCLES.has(step.lifecycle)) return;
      const operations = await this.#store.listAgentRunOperations(runId);
      if (operations.some((each) => each.stepId === stepId && each.lifecycle === "prepared")) return;
      const lifecycle = step.lifecycle === "pending" ? "canceled" : "failed";
      await this.#store.updateAgentRunStep({ stepId, lifecycle, summary });
      return;
    }
  }

  async recordSettlement(stepId: string, settlementState: "attached" | "retryable_failure"): Promise<void> {
    await this.#store.updateAgentRunStep({ stepId, settlementState });
  }

  /** A run with a result that the conversation lacks stays open, to be closed as interrupted later. */
  async completeRun({ runId, ...end }: { readonly runId: string } & RunEnd): Promise<void> {
    await this.#activities.ended(runId);
    if (!(await this.#isOpen(runId))) return;
    const steps = await this.#store.listAgentRunSteps(runId);
    if (steps.every(({ settlementState }) => settlementState === "attached")) {
      await this.#store.updateAgentRun({ runId, ...pickDefined(end), lifecycle: "completed" });
    }
  }

  failRun = (runId: string, end: RunEnd = {}) => this.#endRun(runId, "failed", end);
  cancelRun = (runId: string, end: RunEnd = {}) => this.#endRun(runId, "canceled", end);

  /**
   * Closes what earlier pages left open, and brings the results of changes that did land into the conversation. Fails when a
   * run can't be closed yet; the others are.
   */
  async reconcileProject(
    projectId: string,
    port: ProjectToolPort,
    settle?: SettleReconciledStep,
    isAsking?: IsStepAsking,
  ): Promise<void> {
    const runs = await this.#store.listNonterminalAgentRuns(projectId);
    const failures: unknown[] = [];
    const reconcileInOrder = async (chatRuns: readonly AgentRun[]) => {
      for (const run of chatRuns.toSorted((a, b) => a.createdAt - b.createdAt)) {
        if (this.#ownRuns.has(run.runId)) continue;
        const steps = await this.#store.listAgentRunSteps(run.runId);
        const [open, ...others] = steps.filter(({ lifecycle }) => !STEP_TERMINAL_LIFECYCLES.has(lifecycle));
        if (open && others.length === 0 && (await isAsking?.(run, open))) this.noteOwnRun(run);
        else await this.#reconcileRun(run, port, settle).catch((error) => failures.push(error));
      }
    };
    // All chats wait for this, and the service may take its time over each.
    await Promise.all(
      Map.groupBy(runs, ({ chatId }) => chatId)
        .values()
        .map(reconcileInOrder),
    );
    if (failures.length > 0) throw failures[0];
  }

  /** Brings the results of an ended run's changes into its conversation. Answers whether there were any. */
  async settleEndedRun(
    run: Pick<AgentRun, "runId" | "chatId">,
    port: ProjectToolPort,
    settle: SettleReconciledStep,
  ): Promise<boolean> {
    const steps = await this.#store.listAgentRunSteps(run.runId);
    let isSettled = false;
    for (const { stepId, lifecycle, idempotencyKey } of await this.#store.listAgentRunOperations(run.runId)) {
      const step = steps.find((each) => each.stepId === stepId);
      if (!step || (lifecycle !== "committed" && lifecycle !== "reconciled")) continue;
      const receipt = await port.replayProjectMutation?.(idempotencyKey);
      if (receipt && (await settle(run, step, receipt))) isSettled = true;
    }
    return isSettled;
  }

  async #reconcileRun(run: AgentRun, port: ProjectToolPort, settle?: SettleReconciledStep): Promise<void> {
    const { runId } = run;
    this.cancelConfirmations(runId);
    const receipts = new Map<string, ProjectMutationReceipt>();
    for (const operation of await this.#store.listAgentRunOperations(runId)) {
      const { operationId, stepId, lifecycle, idempotencyKey } = operation;
      if (lifecycle === "rejected" || lifecycle === "canceled") continue;
      const receipt = await port.replayProjectMutation?.(idempotencyKey);
      if (receipt) receipts.set(stepId, receipt);
      if (lifecycle !== "prepared") continue;
      if (receipt) await this.recordCommittedOperation(operationId, stepId, receipt, "reconciled");
      else await this.#cancelPrepared(operation);
    }
    for (const step of await this.#store.listAgentRunSteps(runId)) {
      const { stepId, lifecycle } = step;
      const receipt = receipts.get(stepId);
      if (receipt && settle && step.settlementState !== "attached") {
        const isAttached = await settle(run, step, receipt);
        await this.recordSettlement(stepId, isAttached ? "attached" : "retryable_failure");
      }
      if (STEP_TERMINAL_LIFECYCLES.has(lifecycle)) continue;
      await this.#store.updateAgentRunStep({
        stepId,
        lifecycle: "interrupted",
        ...pickDefined({ outputWorkingGeneration: receipt?.resultingWorkingGeneration }),
        ...(receipt && { affectedEntityReferences: toAffectedEntityReferences(receipt) }),
      });
    }
    const endingWorkingGeneration = port.getWorkingGeneration();
    await this.#store.updateAgentRun({ runId, lifecycle: "interrupted", endingWorkingGeneration });
  }

  async #endRun(runId: string, lifecycle: Extract<AgentRunLifecycle, "failed" | "canceled">, end: RunEnd) {
    // First: a tool that waits for the user's word is an activity that would otherwise never end.
    this.cancelConfirmations(runId);
    await this.#activities.ended(runId);
    if (!(await this.#isOpen(runId))) return;
    for (const operation of await this.#store.listAgentRunOperations(runId)) {
      if (operation.lifecycle === "prepared") await this.#cancelPrepared(operation);
    }
    for (const { stepId, lifecycle: present } of await this.#store.listAgentRunSteps(runId)) {
      if (STEP_TERMINAL_LIFECYCLES.has(present)) continue;
      await this.#store.updateAgentRunStep({ stepId, lifecycle: present === "pending" ? "canceled" : lifecycle });
    }
    await this.#store.updateAgentRun({ runId, ...pickDefined(end), lifecycle });
  }

  async #cancelPrepared({ operationId, confirmationState }: AgentRunOperation): Promise<void> {
    await this.#store.updateAgentRunOperation({
      operationId,
      lifecycle: "canceled",
      ...(confirmationState === "pending" && { confirmationState: "canceled" }),
    });
  }

  async #resumeStep(stepId: string): Promise<void> {
    await this.#store.updateAgentRunStep({ stepId, lifecycle: "running" });
  }

  async #isOpen(runId: string): Promise<boolean> {
    return (await this.#store.listNonterminalAgentRuns()).some((run) => run.runId === runId);
  }
}

function lifecycleOfOutput(output: unknown): AgentRunStepLifecycle {
  const status = isRecord(output) ? output.status : undefined;
  if (status === "canceled" || status === "cancelled" || status === "aborted") return "canceled";
  return status === "failure" || status === "error" ? "failed" : "succeeded";
}

export const receiptReferenceOf = ({ canonicalClientOpId, clientOpId }: ProjectMutationReceipt): string =>
  canonicalClientOpId || clientOpId;

/** "track:<id>" and its like, for everything that the change touched. */
export function toAffectedEntityReferences(receipt: ProjectMutationReceipt): string[] {
  const { projectId, affected } = receipt;
  const { trackIds, automationLaneIds } = affected;
  const clipIds = withoutRetimed(receipt);
  const { deletedTrackIds, deletedClipIds, deletedAutomationLaneIds } = affected;
  const references = [
    ...[...trackIds, ...deletedTrackIds].map((id) => `track:${id}`),
    ...[...clipIds, ...deletedClipIds].map((id) => `clip:${id}`),
    ...[...automationLaneIds, ...deletedAutomationLaneIds].map((id) => `automation_lane:${id}`),
    ...(affected.projectUpdated ? [`project:${projectId}`] : []),
  ];
  return [...new Set(references)].sort();
}

/** At another tempo a recording takes other beats, and sounds as before: nobody has edited it. */
function withoutRetimed({ affected: { clipIds }, changes }: ProjectMutationReceipt): readonly string[] {
  if (!changes.some(({ path }) => path === "project.tempo")) return clipIds;
  const changedIds = new Set(changes.map(({ path }) => path.split(".")[1]));
  return clipIds.filter((id) => changedIds.has(id));
}
