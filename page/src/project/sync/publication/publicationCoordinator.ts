import type { AssetTransferProgress, PublicationAttempt, PublicationUploadPlan } from "@corvane/agent";
import { discoverProjectAssets } from "@corvane/project-ops";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { getAuthenticatedUserId, onAuthenticatedUserChanged } from "../../../session/authenticatedUser.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { belongsToSignedInUser } from "../../core/catalog/catalogClient.ts";
import { serializeSessionMutation } from "../../core/mutations/submitChange.ts";
import { createProjectQueue } from "../../core/projectQueue.ts";
import { sessionForProject } from "../../core/projectSession.ts";
import { hasLocalProjectBridge, requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { leadsToCloudCopy, localCopyName } from "../coordinator/newerLocalCopy.ts";
import { defaultSyncCloud } from "../coordinator/syncCloud.ts";
import { onBackOnline } from "../network.ts";
import { outboxRetryDelayMs } from "../outbox/retryDelay.ts";
import { isServiceUnreachable, mayHaveBeenAccepted } from "../outbox/sendFailure.ts";
import { cancelPublication } from "./cancelPublication.ts";
import { blockedByService, cutOverLocally, finalizePublication } from "./finalizePublication.ts";
import {
  areAssetsCloudReady,
  blockedMessage,
  findAssetIssues,
  type PublicationAssetIssue,
} from "./publicationAssets.ts";
import type { PublicationResult } from "./publicationResult.ts";

interface AttemptInput {
  readonly projectId: string;
  readonly attemptId?: string;
  /** Otherwise the project is only brought to where the service could publish it. */
  readonly finalizeWhenReady?: boolean;
}

interface StartInput extends AttemptInput {
  readonly name?: string;
  readonly description?: string | null;
}

export interface PublicationRecoveryEntry {
  readonly projectId: string;
  readonly attemptId: string;
  /** Null when there was nothing to do. */
  readonly resume: PublicationResult | null;
}

/**
 * Brings projects that are only on this device to the hosted service. Nothing is kept here: each step reads and writes the
 * attempt in the store, so that whoever comes next can go on, also after a restart.
 */
export type ProjectPublicationCoordinator = typeof coordinator;

/** Null where no store keeps the projects. */
export const getPublicationCoordinator = (): ProjectPublicationCoordinator | null =>
  hasLocalProjectBridge() ? coordinator : null;

/** The user, a finished upload and a recovery may ask at the same time. */
const inOrder = createProjectQueue();

/** The service has neither done a step nor refused it, so that the publication goes on when it answers again. */
export const isInterruption = (error: unknown): boolean => isServiceUnreachable(error) || mayHaveBeenAccepted(error);

/** That has happened, whoever had asked for the step. */
const interrupted = createEventChannel<void>("publicationInterrupted");

async function tellingInterruption<Result>(step: Promise<Result>): Promise<Result> {
  try {
    return await step;
  } catch (error) {
    if (isInterruption(error)) interrupted.emit();
    throw error;
  }
}

const coordinator = {
  startOrResumePublication: (input: StartInput) =>
    tellingInterruption(inOrder(input.projectId, () => startOrResume(input))),

  /** Null when the project has no attempt that could go on. */
  resumePublicationAfterUploads: (input: AttemptInput) =>
    tellingInterruption(inOrder(input.projectId, () => resume(input))),

  cancelActivePublication: ({ projectId, attemptId }: Pick<AttemptInput, "projectId" | "attemptId">) =>
    inOrder(projectId, () => cancelPublication(projectId, attemptId)),

  recoverPublicationUploadAttempts,

  /** Ends the wait for a sound that won't arrive. Null when no publication waits for it. */
  blockPublicationOnFailedUpload: (transfer: AssetTransferProgress) =>
    inOrder(transfer.projectId, () => blockOnFailedUpload(transfer)),
};

async function startOrResume(input: StartInput): Promise<PublicationResult> {
  const { projectId, finalizeWhenReady = true } = input;
  const bridge = requireLocalProjectBridge();
  const current = await bridge.getCurrentPublicationAttempt(projectId);
  const attemptId = input.attemptId?.trim() || current?.attemptId || crypto.randomUUID();
  const { attempt, idempotent: isRevived } = await bridge.capturePublicationFence({ projectId, attemptId });

  const assetIssues = await findAssetIssues(projectId, attempt.requiredAssetIds);
  if (assetIssues.length > 0) {
    // Its fence is the project as it was then. The user may have done since what was asked.
    if (isRevived && !(await isAnyStillUsed(projectId, assetIssues))) {
      await cancelPublication(projectId, attemptId);
      return startOrResume({ ...input, attemptId: undefined });
    }
    const blockingError = blockedMessage(assetIssues);
    const blocked = await bridge.markPublicationAttemptBlocked({ projectId, attemptId, error: blockingError });
    return { outcome: "blocked", projectId, attemptId, attempt: blocked, blockingError, assetIssues };
  }

  const entry = await bridge.getCatalogProject(projectId);
  const { name = entry?.name, description = entry?.description ?? null } = input;
  await getAgentApiService().prepareProjectPublication(projectId, { attemptId, name, description });
  return advance(attempt, finalizeWhenReady);
}

async function isAnyStillUsed(projectId: string, issues: readonly PublicationAssetIssue[]): Promise<boolean> {
  const state = await requireLocalProjectBridge().getProjectState(projectId);
  const used = new Set(state && discoverProjectAssets(state.workingSnapshot).map(({ asset }) => asset.assetId));
  return issues.some(({ assetId }) => used.has(assetId));
}

async function resume({
  projectId,
  attemptId,
  finalizeWhenReady = true,
}: AttemptInput): Promise<PublicationResult | null> {
  const bridge = requireLocalProjectBridge();
  const current = await bridge.getCurrentPublicationAttempt(projectId);
  // A blocked one waits for the user.
  if (!current || current.state === "blocked") return null;
  if (attemptId?.trim() && attemptId.trim() !== current.attemptId) return null;
  return advance(current, finalizeWhenReady);
}

/** Goes as far as the service and the uploads allow. */
async function advance(attempt: PublicationAttempt, finalizeWhenReady: boolean): Promise<PublicationResult> {
  const { projectId, attemptId, requiredAssetIds } = attempt;
  const status = await getAgentApiService().getProjectPublicationStatus(projectId, attemptId);
  if (status.state === "finalized") {
    const { finalizedRevision: revision, projectName } = status;
    return cutOverLocally("recovered_finalized", attempt, { revision, projectName });
  }
  if (status.visibility === "visible") return joinPublished(projectId);
  if (status.state === "blocked" && status.blockingReason) return blockedByService(attempt, status.blockingReason);
  if (!(await areAssetsCloudReady(projectId, requiredAssetIds))) {
    const uploading = await toUploading(attempt);
    const uploadQueue = await queueFrozenUploads(attempt);
    return { outcome: "upload_required", projectId, attemptId, attempt: uploading, uploadQueue };
  }
  if (finalizeWhenReady) return finalizePublication(attempt);
  return { outcome: "prepared", projectId, attemptId, attempt };
}

/**
 * Another device has published this very project, as a copy of this one's home has it. From here on this device follows the
 * hosted service too. What only it has stays, as a project of its own.
 */
async function joinPublished(projectId: string): Promise<PublicationResult> {
  const bridge = requireLocalProjectBridge();
  const captureFence = () => bridge.capturePublicationFence({ projectId, attemptId: crypto.randomUUID() });
  await cancelPublication(projectId);
  const { attempt } = await captureFence();
  const { attemptId, fencedSnapshot } = attempt;
  const snapshot = await defaultSyncCloud.snapshot(projectId);
  const published = { revision: snapshot.revision, snapshot };
  if (await leadsToCloudCopy(defaultSyncCloud, snapshot, fencedSnapshot, 0)) {
    return cutOverLocally("recovered_finalized", attempt, published);
  }
  const name = localCopyName(fencedSnapshot.project.name);
  const { catalog: localCopy, sourceGeneration } = await bridge.duplicateLocalProject({
    sourceProjectId: projectId,
    name,
  });
  const result = await betweenEdits(projectId, async () => {
    // What comes after the fence is put on top of the service's, which may lack what it changes. The copy has it up to here.
    await bridge.cancelPublicationAttempt({ projectId, attemptId });
    const { attempt: latest } = await captureFence();
    if (latest.fencedWorkingGeneration !== sourceGeneration) return null;
    return cutOverLocally("recovered_finalized", latest, published);
  });
  if (result) return { ...result, localCopy };
  await bridge.archiveLocalProject(localCopy.projectId);
  return joinPublished(projectId);
}

function betweenEdits<Result>(projectId: string, run: () => Promise<Result>): Promise<Result> {
  const session = sessionForProject(projectId);
  return session ? serializeSessionMutation(session, run) : run();
}

async function toUploading(attempt: PublicationAttempt): Promise<PublicationAttempt> {
  const { projectId, attemptId, state } = attempt;
  if (state === "uploading") return attempt;
  return requireLocalProjectBridge().updatePublicationAttemptState({ projectId, attemptId, state: "uploading" });
}

const queueFrozenUploads = ({ projectId, requiredAssetIds }: PublicationAttempt): Promise<PublicationUploadPlan> =>
  requireLocalProjectBridge().ensurePublicationAssetUploads({ projectId, requiredAssetIds });

/** Goes on with what a lost connection or the end of the studio has interrupted, each attempt for itself. */
async function recoverPublicationUploadAttempts(): Promise<PublicationRecoveryEntry[]> {
  const bridge = requireLocalProjectBridge();
  const recovered: PublicationRecoveryEntry[] = [];
  for (const attempt of await bridge.listPendingPublicationAttempts()) {
    const { projectId, attemptId, state } = attempt;
    if (state === "blocked") continue;
    try {
      const entry = await bridge.getCatalogProject(projectId);
      if (!entry || !belongsToSignedInUser(entry)) continue;
      const key = { projectId, attemptId };
      const isPrepared = state !== "preparing";
      if (isPrepared) await queueFrozenUploads(attempt);
      const resumed = isPrepared
        ? await coordinator.resumePublicationAfterUploads(key)
        : await coordinator.startOrResumePublication(key);
      recovered.push({ ...key, resume: resumed });
    } catch (error) {
      const reason = errorMessageOf(error, "unknown error");
      pageLogger.warn("[localProjectPublication] An attempt could not go on:", projectId, reason);
    }
  }
  return recovered;
}

async function blockOnFailedUpload({
  projectId,
  assetId,
  direction,
  transferState,
  refusal,
}: AssetTransferProgress): Promise<PublicationResult | null> {
  if (direction !== "upload" || transferState !== "failed") return null;
  const bridge = requireLocalProjectBridge();
  const attempt = await bridge.getCurrentPublicationAttempt(projectId);
  const isWaiting = attempt?.state === "preparing" || attempt?.state === "uploading";
  if (!isWaiting || !attempt.requiredAssetIds.includes(assetId)) return null;
  const { attemptId } = attempt;
  const blockingError = ["Audio upload failed", refusal].filter(Boolean).join(": ");
  const blocked = await bridge.markPublicationAttemptBlocked({ projectId, attemptId, error: blockingError });
  return { outcome: "blocked", projectId, attemptId, attempt: blocked, blockingError, assetIssues: [] };
}

/** Never fails: the next sign-in or the next connection is another chance. */
export async function recoverBootPublications(): Promise<PublicationRecoveryEntry[]> {
  if (getAuthenticatedUserId() === null) return [];
  try {
    return (await getPublicationCoordinator()?.recoverPublicationUploadAttempts()) ?? [];
  } catch (error) {
    pageLogger.error("[localProjectPublication] Failed to recover publication upload attempts:", error);
    return [];
  }
}

/**
 * Recovers for whoever is signed in, after every sign-in and whenever the network comes back. That is there before it can be
 * used, and the service may be away without it: what was interrupted is tried again until it goes on.
 */
export function keepRecoveringPublications(apply: (entries: PublicationRecoveryEntry[]) => unknown): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let retries = 0;
  let latest: Promise<unknown> = Promise.resolve();
  let isDue = false;
  /** One after the other, and at most one that waits: a service that hangs isn't asked ever more. */
  function recover(): void {
    clearTimeout(timer);
    timer = undefined;
    if (isDue) return;
    isDue = true;
    latest = latest
      .then(() => {
        isDue = false;
        return recoverBootPublications().then(apply);
      })
      .catch((error) => pageLogger.error("[localProjectPublication] A recovery could not be shown:", error));
  }
  function beginAnew(): void {
    retries = 0;
    recover();
  }
  function retryLater(): void {
    if (timer) return;
    retries += 1;
    timer = setTimeout(recover, outboxRetryDelayMs(retries));
  }
  beginAnew();
  const stops = [onAuthenticatedUserChanged(beginAnew), onBackOnline(beginAnew), interrupted.on(retryLater)];
  return () => {
    for (const stop of stops) stop();
    clearTimeout(timer);
  };
}
