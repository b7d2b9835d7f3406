import { pageLogger } from "@corvane/page/log";
import { type ProjectMutationReceipt, WorkingGenerationConflictError } from "@corvane/page/project/core";
import type { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import { toolCanceledError } from "../toolCancellation.ts";
import { classifyDestructiveOperations, DestructiveOperationRejectedError } from "./destructiveOperations.ts";
import type { ProjectOperationsRequest, ProjectToolPort, ReplanOperations } from "./projectToolPort.ts";

interface AgentRunToolPortOptions {
  readonly port: ProjectToolPort;
  readonly recorder: AgentRunRecorder;
  readonly runId: string;
  readonly stepId: string;
  readonly toolName: string;
  readonly isCurrent?: () => boolean;
  readonly createId?: () => string;
}

export interface AgentRunToolPort extends ProjectToolPort {
  getAgentRunBinding(): { readonly runId: string; readonly stepId: string };
}

/** The port of a tool call whose run is recorded: what it changes is written down, and what destroys waits for the user's word. */
export function createAgentRunToolPort(options: AgentRunToolPortOptions): AgentRunToolPort {
  const { port, runId, stepId } = options;
  return {
    getAgentRunBinding: () => ({ runId, stepId }),
    getSnapshot: () => port.getSnapshot(),
    getWorkingGeneration: () => port.getWorkingGeneration(),
    adoptCommittedMutation: (result, requestKey) => port.adoptCommittedMutation(result, requestKey),
    applyProjectOperations: (request, replan) => applyRecorded(options, request, replan),
    replayProjectMutation: async (clientOpId) => (await port.replayProjectMutation?.(clientOpId)) ?? null,
    listRegisteredAssets: () => port.listRegisteredAssets(),
    getExportReadiness: (query) => port.getExportReadiness(query),
    getTransportSnapshot: () => port.getTransportSnapshot(),
    executeTransportCommand: (command) => port.executeTransportCommand(command),
  };
}

async function applyRecorded(
  options: AgentRunToolPortOptions,
  request: ProjectOperationsRequest,
  replan: ReplanOperations | undefined,
): Promise<ProjectMutationReceipt> {
  const { port, recorder, runId, stepId, toolName, createId = () => crypto.randomUUID() } = options;
  const operationId = createId();
  const idempotencyKey = request.clientOpId ?? createId();
  const operations = structuredClone(request.operations);
  const toldClips = clipsGoingWithTracks(operations, port);
  const wasAsked = await confirmIfDestructive(options, { operationId, idempotencyKey, operations });

  let receipt: ProjectMutationReceipt | null = null;
  try {
    receipt = await applyToProject(port, toolName, {
      ...request,
      operations,
      ...(wasAsked && replan && (await planApproved(port, request, replan, toldClips))),
      clientOpId: idempotencyKey,
      originatingTool: request.originatingTool ?? toolName,
    });
    await recorder.recordCommittedOperation(operationId, stepId, receipt);
    return receipt;
  } catch (error) {
    const landed = receipt ?? (await replay(error));
    if (!landed) {
      await recorder.cancelOperation(operationId).catch(logUnrecorded);
      throw error;
    }
    // The change stands, whatever the ledger can say of it: called a failure, it would be made a second time.
    await recorder.recordCommittedOperation(operationId, stepId, landed).catch(logUnrecorded);
    return landed;
  }

  /** When nobody can say whether the change landed, the operation stays open, and is looked up again when the run is closed. */
  async function replay(cause: unknown): Promise<ProjectMutationReceipt | null> {
    try {
      return (await port.replayProjectMutation?.(idempotencyKey)) ?? null;
    } catch {
      throw cause;
    }
  }

  function logUnrecorded(error: unknown): void {
    pageLogger.warn("[AgentRunToolPort] An operation's end was not recorded", { runId, stepId, operationId }, error);
  }
}

/** Whether the user was asked, and has said yes. */
async function confirmIfDestructive(
  { port, recorder, runId, stepId, isCurrent = () => true }: AgentRunToolPortOptions,
  operation: { operationId: string; idempotencyKey: string; operations: ProjectOperationsRequest["operations"] },
): Promise<boolean> {
  const classification = classifyDestructiveOperations(operation.operations, () => port.getSnapshot().entities);
  const { operationId } = operation;
  const record = await recorder.createOperation({
    ...operation,
    operations: [...operation.operations],
    runId,
    stepId,
    confirmationRequired: classification !== null,
  });
  if (!classification) return false;
  switch (await recorder.requestOperationConfirmation(record, classification, isCurrent)) {
    case "rejected":
      await recorder.rejectOperationConfirmation(operationId, stepId);
      throw new DestructiveOperationRejectedError();
    case "canceled":
      await recorder.cancelOperationConfirmation(operationId, stepId);
      throw toolCanceledError();
    case "approved":
      await recorder.approveOperationConfirmation(operationId, stepId);
      if (isCurrent()) return true;
      await recorder.cancelOperation(operationId);
      throw toolCanceledError();
  }
}

/**
 * The user may have gone on editing before he said yes. What he was asked is made of the project as it is then, as long as
 * it destroys no more than he was told.
 */
async function planApproved(
  port: ProjectToolPort,
  approved: ProjectOperationsRequest,
  replan: ReplanOperations,
  toldClips: ReadonlySet<string>,
): Promise<Partial<ProjectOperationsRequest>> {
  if (port.getWorkingGeneration() === approved.expectedWorkingGeneration) return {};
  const { operations, expectedWorkingGeneration } = await replan();
  const isAsApproved =
    destroyedBy(operations).isSubsetOf(destroyedBy(approved.operations)) &&
    clipsGoingWithTracks(operations, port).isSubsetOf(toldClips);
  if (!isAsApproved) throw new ChangedSinceAskedError(approved, operations, port);
  return { operations, expectedWorkingGeneration };
}

/** The agent can ask anew, and the user then sees all that goes. */
class ChangedSinceAskedError extends WorkingGenerationConflictError {
  constructor(
    { expectedWorkingGeneration }: ProjectOperationsRequest,
    operations: ProjectOperationsRequest["operations"],
    port: ProjectToolPort,
  ) {
    super(expectedWorkingGeneration, port.getWorkingGeneration());
    const { details = [] } = classifyDestructiveOperations(operations, () => port.getSnapshot().entities) ?? {};
    this.message = `Nothing was done: the project has changed since the user was asked, and the same call would do something else by now (${details.join("; ")}). Tell them, or make the call again: they are asked about all of it then.`;
  }
}

/** By ids: another track may have got the name meanwhile. */
const destroyedBy = (operations: ProjectOperationsRequest["operations"]): ReadonlySet<string> =>
  new Set(classifyDestructiveOperations(operations, () => ({ tracks: new Map(), clips: new Map() }))?.details);

/** The user may bring another clip to a track while the question is open. */
function clipsGoingWithTracks(
  operations: ProjectOperationsRequest["operations"],
  port: ProjectToolPort,
): ReadonlySet<string> {
  const trackIds = new Set(operations.flatMap((each) => (each.type === "track.delete" ? [each.trackId] : [])));
  if (trackIds.size === 0) return trackIds;
  const clips = [...port.getSnapshot().entities.clips.values()];
  return new Set(clips.filter(({ trackId }) => trackIds.has(trackId)).map(({ id }) => id));
}

/**
 * A recording can't be made again when somebody has edited the project in the meantime, and it doesn't depend on that
 * edit. So it is sent once more, for the project as it is now.
 */
async function applyToProject(
  port: ProjectToolPort,
  toolName: string,
  request: ProjectOperationsRequest,
): Promise<ProjectMutationReceipt> {
  try {
    return await port.applyProjectOperations(request);
  } catch (error) {
    if (toolName !== "request_media_action" || !(error instanceof WorkingGenerationConflictError)) throw error;
    const expectedWorkingGeneration = port.getWorkingGeneration();
    if (expectedWorkingGeneration === request.expectedWorkingGeneration) throw error;
    return applyToProject(port, toolName, { ...request, expectedWorkingGeneration });
  }
}
