import { getAppView } from "../../../appState/appView.ts";
import { projectSessionFor } from "../projectSession.ts";
import { requireLocalProjectBridge } from "../store/localProjectBridge.ts";
import { type AppliedMutation, durableReceiptOfReplay, type ProjectMutationReceipt } from "../store/mutationReceipt.ts";
import { adoptAppliedMutation } from "./adoptAppliedMutation.ts";
import { reportMutationFailed, reportMutationStored } from "./mutationDiagnostics.ts";

/** Lets the page follow a change that the store has made by another way. */
export async function adoptCommittedMutation(
  reply: AppliedMutation,
  requestKey: string,
): Promise<ProjectMutationReceipt> {
  const session = projectSessionFor(reply.operation.projectId, getAppView().projectId);
  return (await adoptAppliedMutation(session, requestKey, reply)).receipt;
}

/** The receipt of an earlier change; null when the store has no such change. */
export async function replayProjectMutation(
  projectId: string,
  clientOpId: string,
): Promise<ProjectMutationReceipt | null> {
  try {
    const record = await requireLocalProjectBridge().getLocalMutationByClientOpId(projectId, clientOpId);
    if (!record) return null;
    const receipt = durableReceiptOfReplay(record);
    reportMutationStored(receipt);
    return receipt;
  } catch (error) {
    reportMutationFailed(projectId, clientOpId);
    throw error;
  }
}
