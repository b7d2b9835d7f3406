/*
 * Takes the last steps of a publication: the service makes the project, then the store is switched
 * over to it. A refusal is written to the attempt as its block instead. The coordinator enters at
 * the cutover when the service turns out to have finished already, and at the block when its
 * status gives a reason, so both work without a finalize call before them.
 */
import type { PublicationAttempt, PublicationCutover } from "@corvane/agent";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { AgentApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import type { PublicationResult } from "./publicationResult.ts";

/** What the service says of a project that it has published. */
interface PublishedProject {
  readonly revision?: number | null;
  readonly projectName?: string;
  /** Where it isn't the fenced one. */
  readonly snapshot?: EngineProjectSnapshot;
}

/** Has the service make the project from the fenced snapshot, all of whose sounds it has. */
export async function finalizePublication(attempt: PublicationAttempt): Promise<PublicationResult> {
  const { projectId, attemptId, fencedSnapshot, requiredAssetIds } = attempt;
  const bridge = requireLocalProjectBridge();
  // From here on the project may be published without this device hearing of it.
  const finalizing = await bridge.updatePublicationAttemptState({ projectId, attemptId, state: "finalizing" });
  try {
    const published = await getAgentApiService().finalizeProjectPublication(projectId, {
      attemptId,
      clientOpId: crypto.randomUUID(),
      snapshot: fencedSnapshot,
      requiredAssetIds,
    });
    return await cutOverLocally("finalized", finalizing, published);
  } catch (error) {
    // Only a 409 is a refusal. After anything else the outcome is open, so the attempt isn't
    // marked blocked, and the next resume asks the service for its status before it sends this
    // again.
    if (!(error instanceof AgentApiError) || error.status !== 409) throw error;
    return blockedByService(attempt, blockingReasonOf(error));
  }
}

function blockingReasonOf({ payload, payloadMessage, message }: AgentApiError): string {
  const reason = isRecord(payload) ? payload.blockingReason : undefined;
  // A `blockingReason` that isn't a string is passed over. An empty one isn't, and the list shows
  // its general text for it.
  return typeof reason === "string" ? reason : (payloadMessage ?? message);
}

export async function blockedByService(
  { projectId, attemptId }: PublicationAttempt,
  blockingError: string,
): Promise<PublicationResult> {
  const bridge = requireLocalProjectBridge();
  const attempt = await bridge.markPublicationAttemptBlocked({ projectId, attemptId, error: blockingError });
  return { outcome: "server_blocked", projectId, attemptId, attempt, blockingError };
}

/** From here on the project's edits go to the service, those made since the fence first. */
export async function cutOverLocally(
  outcome: "finalized" | "recovered_finalized",
  attempt: PublicationAttempt,
  published: PublishedProject,
): Promise<Extract<PublicationResult, { outcome: "recovered_finalized" | "finalized" }>> {
  const { projectId, attemptId } = attempt;
  const localCutover = await tryLocalCutover(attempt, published);
  // Without a cutover the outcome still tells of the service's success, with the attempt as it was
  // passed in.
  if (!localCutover) return { outcome, projectId, attemptId, attempt };
  return { outcome, projectId, attemptId, attempt: localCutover.attempt, localCutover };
}

async function tryLocalCutover(
  { projectId, attemptId, fencedSnapshot }: PublicationAttempt,
  { revision, projectName, snapshot = fencedSnapshot }: PublishedProject,
): Promise<PublicationCutover | null> {
  // Needs a finite revision of 1 or more: null, 0 and `NaN` end here, as does the snapshot of
  // another project.
  if (!revision || !Number.isFinite(revision) || revision < 1 || snapshot.projectId !== projectId) return null;
  // The service's name wins, as the preparation may have given it another than the fence has. The
  // spreads below leave the fenced snapshot itself unchanged.
  const name = projectName?.trim() || snapshot.project.name;
  return requireLocalProjectBridge().finalizePublicationLocally({
    projectId,
    attemptId,
    remoteRevision: confirmedRevision(revision),
    confirmedSnapshot: { ...snapshot, project: { ...snapshot.project, name } },
  });
}
