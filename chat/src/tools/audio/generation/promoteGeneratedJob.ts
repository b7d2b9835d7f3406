/*
 * Moves a finished job into the project inside the shared commit step and has the page adopt the
 * resulting change. A refusal by the desktop side is returned, whereas an error is thrown. What an
 * error means depends on whether the promotion had succeeded by then, which one flag keeps track
 * of.
 */
import type { GeneratedAudioPromotionOutcome } from "@corvane/agent";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { CommitStep } from "../../clientTool.ts";
import type { AgentRunToolPort } from "../../ports/agentRunToolPort.ts";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { toolCanceledError } from "../../toolCancellation.ts";
import { cancelGeneration, type GenerationInvocation, requireGeneratedAudioBridge } from "./awaitGeneratedJob.ts";

export interface PromotionInvocation extends GenerationInvocation {
  readonly projectId: string;
  readonly port: ProjectToolPort;
  readonly commit: CommitStep;
}

type Failed = Extract<GeneratedAudioPromotionOutcome, { ok: false }>;
type Promoted = Extract<GeneratedAudioPromotionOutcome, { ok: true }>["data"];

export type Promotion =
  Failed | { readonly ok: true; readonly promoted: Promoted; readonly receipt: ProjectMutationReceipt };

/**
 * Has the desktop side put the sound into the project, in turn with all other changes. The page follows in the same turn:
 * the next change would otherwise be made for the project as it was before.
 */
export async function promoteGeneratedJob(jobId: string, invocation: PromotionInvocation): Promise<Promotion> {
  const { projectId, port, invocationId, isCurrent, commit } = invocation;
  // Set once the desktop side reports success. From then on the sound is in the project, and an
  // error must not be passed off as a cancellation.
  let isCommitted = false;
  try {
    return await commit(async (): Promise<Promotion> => {
      // Other changes may have gone first, so the user can have stopped the call while it waited
      // for its turn.
      if (!isCurrent()) throw toolCanceledError();
      // Not every port has this method, so the binding is left out of the promotion where there is
      // none.
      const runBinding = (port as Partial<AgentRunToolPort>).getAgentRunBinding?.();
      const outcome = await requireGeneratedAudioBridge().promote({
        projectId,
        jobId,
        ...(runBinding && { runBinding }),
      });
      if (!outcome.ok) return outcome;
      isCommitted = true;
      const { result } = outcome.data;
      const { clientOpId } = result.operation;
      if (!clientOpId) throw new Error("Generated-audio promotion is missing clientOpId");
      return { ok: true, promoted: outcome.data, receipt: await port.adoptCommittedMutation(result, clientOpId) };
    });
  } catch (error) {
    // A failure after the commit, or in a call that is still current, is a real error. Only a
    // stopped call without a commit has its generation canceled and ends as canceled.
    if (isCommitted || isCurrent()) throw error;
    await cancelGeneration(invocationId);
    throw toolCanceledError();
  }
}
