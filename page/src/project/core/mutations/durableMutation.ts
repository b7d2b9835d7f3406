import {
  EdgeError,
  matchEdgeFailure,
  type OperationMetadata,
  type ShownContent,
  workingGenerationConflict,
} from "@corvane/agent";
import type { ProjectOperation, WorkingGeneration } from "@corvane/project-ops";
import { pageLogger } from "../../../log/pageLogger.ts";
import { renderSessionIntents } from "../adoption/publishProjection.ts";
import { isCurrentProjectSession, type ProjectSession, retireAcceptedIntent } from "../projectSession.ts";
import { hasLocalProjectBridge, requireLocalProjectBridge } from "../store/localProjectBridge.ts";
import { type AppliedMutation, durableReceiptOfReplay } from "../store/mutationReceipt.ts";
import { type OriginatingTool, originatingToolMetadata } from "../store/originatingTool.ts";
import { adoptAppliedMutation } from "./adoptAppliedMutation.ts";
import { reportMutationFailed, reportMutationStored } from "./mutationDiagnostics.ts";
import { historyStepOfReplay, type ProjectMutationOutcome, ProjectSessionChangedError } from "./mutationOutcome.ts";
import { dropSessionIntent, rereadAfterUncertainty, scheduleReread } from "./shownIntent.ts";

export interface DurableMutation extends OriginatingTool {
  readonly projectId: string;
  readonly ops: readonly ProjectOperation[];
  readonly shown?: ShownContent;
  /** The changes of one gesture carry the same one: they become one entry on their way to the hosted service. */
  readonly coalesceKey?: string;
  /** What is kept with the change besides, for when it meets others' changes. */
  readonly metadata?: OperationMetadata;
  /** Without it, the latest edit wins. */
  readonly expectedWorkingGeneration?: WorkingGeneration;
  /** It does so too when the project only has to be the expected one here, and others may have edited it. */
  readonly guardPolicy?: "latest";
}

interface PlannedAttempt {
  /** Whether a conflict is the end, and not the occasion to plan anew. */
  readonly final: boolean;
}

/** Writes a change, and finds out what became of it if the answer is lost. */
export async function runDurableMutation(
  session: ProjectSession,
  mutation: DurableMutation,
  requestKey: string,
  planned?: PlannedAttempt,
): Promise<ProjectMutationOutcome> {
  const { projectId } = mutation;
  const reject = (error: unknown): ProjectMutationOutcome => {
    dropSessionIntent(session, requestKey);
    return { status: "rejected", requestKey, error };
  };
  if (planned && !isCurrentProjectSession(session)) return reject(new ProjectSessionChangedError());

  let reply: AppliedMutation;
  try {
    reply = await durableProjectMutation(mutation, requestKey);
  } catch (error) {
    // A declared failure says that nothing was written, and without a bridge nothing was sent.
    if (!(error instanceof EdgeError) && hasLocalProjectBridge()) {
      const outcome = await recoverUncertainMutation(session, mutation, requestKey, error);
      if (outcome.status !== "accepted") reportMutationFailed(projectId, requestKey);
      return outcome;
    }
    const rejected = reject(error);
    const isConflict = isWorkingGenerationConflict(error);
    if (isConflict) await rereadAfterUncertainty(session).catch(() => {});
    if (!isConflict || planned?.final !== false) reportMutationFailed(projectId, requestKey);
    return rejected;
  }
  return adoptAppliedMutation(session, requestKey, reply);
}

export const isWorkingGenerationConflict = (error: unknown): boolean =>
  matchEdgeFailure(workingGenerationConflict, error) !== null;

async function durableProjectMutation(mutation: DurableMutation, clientOpId: string): Promise<AppliedMutation> {
  const { projectId, ops, shown, coalesceKey, expectedWorkingGeneration } = mutation;
  const guardPolicy = expectedWorkingGeneration === undefined ? "latest" : mutation.guardPolicy;
  const metadata = { ...mutation.metadata, ...originatingToolMetadata(mutation) };
  const request = {
    projectId,
    ops,
    clientOpId,
    ...(shown && { shown }),
    ...(Object.keys(metadata).length > 0 && { metadata }),
    ...(expectedWorkingGeneration !== undefined && { expectedWorkingGeneration }),
    ...(guardPolicy && { guardPolicy }),
  };
  const bridge = requireLocalProjectBridge();
  return coalesceKey
    ? bridge.applyCoalescedLocalMutation({ ...request, coalesceKey })
    : bridge.applyLocalMutation(request);
}

/** The store applies a client operation id once: what was written the first time is only answered again. */
async function recoverUncertainMutation(
  session: ProjectSession,
  mutation: DurableMutation,
  requestKey: string,
  firstError: unknown,
): Promise<ProjectMutationOutcome> {
  const { projectId } = mutation;
  let reply: AppliedMutation;
  try {
    reply = await durableProjectMutation(mutation, requestKey);
  } catch {
    const record = await requireLocalProjectBridge()
      .getLocalMutationByClientOpId(projectId, requestKey)
      .catch(() => undefined);
    if (!record) {
      dropSessionIntent(session, requestKey);
      if (record === undefined) scheduleReread(session);
      return { status: record === null ? "rejected" : "unknown", requestKey, error: firstError };
    }
    const receipt = durableReceiptOfReplay(record);
    reportMutationStored(receipt);
    retireAcceptedIntent(session, requestKey);
    await rereadAfterUncertainty(session).catch((error) =>
      pageLogger.warn("[projectClient] authoritative re-read failed", error),
    );
    renderSessionIntents(session);
    return { status: "accepted", requestKey, receipt, step: historyStepOfReplay(record), adoption: "reread" };
  }
  return adoptAppliedMutation(session, requestKey, reply);
}
