/*
 * Cancels an attempt at the service first and in the store second, since the store is told whether
 * the service agreed. A failed call to the service doesn't stop the local step, but a 409 does,
 * and then the store isn't asked to cancel.
 */
import { AgentApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import type { PublicationCancelResult, PublicationServerCleanup } from "./publicationResult.ts";

/** Takes a publication back, unless the service has finished it. */
export async function cancelPublication(projectId: string, givenId?: string): Promise<PublicationCancelResult> {
  const bridge = requireLocalProjectBridge();
  // A blank id counts as none, so it too leads to the project's current attempt.
  const attemptId = givenId?.trim() || (await bridge.getCurrentPublicationAttempt(projectId))?.attemptId;
  if (!attemptId) return { outcome: "no_active_attempt", projectId };
  const attempt = await bridge.getPublicationAttempt(projectId, attemptId);
  if (attempt?.state === "finalized") {
    throw new Error(`Cannot cancel finalized publication attempt "${attemptId}"`);
  }
  // Cancelling twice is no error: the second call returns the cancelled attempt. One that the
  // store doesn't know is left out of the result.
  if (!attempt || attempt.state === "cancelled") {
    return { outcome: "no_active_attempt", projectId, attemptId, ...(attempt && { attempt }) };
  }
  const serverCleanup = await tryServerPublicationCancel(projectId, attemptId);
  // The store refuses this without the service's word where the project may be published already.
  const serviceCancelled = serverCleanup.succeeded;
  const cancelled = await bridge.cancelPublicationAttempt({ projectId, attemptId, serviceCancelled });
  return { outcome: "cancelled", projectId, attemptId, attempt: cancelled, serverCleanup };
}

/** Fails only when the service has published the project. */
async function tryServerPublicationCancel(projectId: string, attemptId: string): Promise<PublicationServerCleanup> {
  try {
    const answer = await getAgentApiService().cancelProjectPublication(projectId, { attemptId });
    if (answer.state === "finalized") {
      // The 409 carries this error through the `catch` below, like one that the service sends
      // itself. Without it, the finished publication would be reported as a failed cleanup and the
      // local cancel would go on.
      const details = { status: 409, code: "publication_finalized" };
      throw new AgentApiError("Publication is already finalized on the server", details);
    }
    return { attempted: true, succeeded: true, stagingProjectRemoved: answer.stagingProjectRemoved };
  } catch (error) {
    if (error instanceof AgentApiError && error.status === 409) throw error;
    return { attempted: true, succeeded: false, error: errorMessageOf(error, "Server publication cancel failed") };
  }
}
