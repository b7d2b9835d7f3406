import type { EngineProjectSnapshot, WorkingGeneration } from "@corvane/project-ops";
import { z } from "zod";
import { channel, confirmedRevisionSchema, idSchema } from "../edge.ts";
import { type EdgeInput, listPendingOptions, snapshotSchema } from "./argumentRules.ts";
import type { CatalogEntry } from "./catalog.ts";
import type { ProjectState } from "./projectState.ts";

/** The last two are final. */
export type PublicationAttemptState = "preparing" | "uploading" | "finalizing" | "blocked" | "finalized" | "cancelled";

/**
 * One try to bring a project to the hosted service. Its fence says what is published: the project as it was when the
 * attempt began. Edits after that are sent once the service has the project.
 */
export interface PublicationAttempt {
  readonly attemptId: string;
  readonly projectId: string;
  readonly state: PublicationAttemptState;
  readonly fencedWorkingGeneration: WorkingGeneration;
  /** The last entry of the log that the fenced snapshot contains. */
  readonly fencedLocalSequence: number;
  readonly fencedSnapshot: EngineProjectSnapshot;
  /** What the fenced snapshot plays. */
  readonly requiredAssetIds: readonly string[];
  /** The revision that the service gave the project. */
  readonly remoteRevision: number | null;
  /** How often the attempt was blocked. */
  readonly retryCount: number;
  readonly lastError: string | null;
  readonly nextRetryAt: number | null;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly finalizedAt: number | null;
  readonly cancelledAt: number | null;
}

export interface PublicationFenceCapture {
  readonly attempt: PublicationAttempt;
  readonly catalogLifecycle: "publishing";
  /** True for an attempt that had begun before, which keeps its fence. */
  readonly idempotent: boolean;
}

/** What became of the assets that a publication needs on the hosted service. */
export interface PublicationUploadPlan {
  readonly projectId: string;
  readonly requiredAssetIds: readonly string[];
  /** Waiting for their upload, or in it. */
  readonly queuedAssetIds: readonly string[];
  readonly alreadyAvailableAssetIds: readonly string[];
  /** This device has no file to upload. */
  readonly skippedAssetIds: readonly string[];
  readonly createdTransferCount: number;
  readonly resetTransferCount: number;
}

export interface PublicationCutover {
  readonly attempt: PublicationAttempt;
  readonly catalog: CatalogEntry;
  readonly state: ProjectState;
  /** True when the attempt had been finalized before and nothing was written. */
  readonly idempotent: boolean;
  /** How many operations the published snapshot contains. */
  readonly absorbedOperationCount: number;
  /** How many are still to be sent. */
  readonly pendingPostFenceCount: number;
}

export const attemptKey = z.object({ projectId: idSchema, attemptId: idSchema });

/** `serviceCancelled`: the hosted service has said so. An attempt that it may have finalized can't do without. */
const cancelInput = attemptKey.extend({ serviceCancelled: z.boolean().optional() });

export const markBlockedInput = attemptKey.extend({ error: z.string(), nextRetryAt: z.number().nullish() });

export const updateStateInput = attemptKey.extend({ state: z.enum(["preparing", "uploading", "finalizing"]) });

export const ensureUploadsInput = z.object({ projectId: idSchema, requiredAssetIds: z.array(z.string()) });

export const finalizeInput = attemptKey.extend({
  /** That the hosted service gave the project. */
  remoteRevision: confirmedRevisionSchema,
  /** The fenced snapshot, with the name that the service gave the project. */
  confirmedSnapshot: snapshotSchema,
  ownerUserId: z.string().nullish(),
});

export const publicationChannels = {
  capturePublicationFence: channel<[attempt: EdgeInput<typeof attemptKey>], PublicationFenceCapture>({
    name: "localproject/capture-publication-fence",
    args: z.tuple([attemptKey]),
  }),
  getCurrentPublicationAttempt: channel<[projectId: string], PublicationAttempt | null>({
    name: "localproject/get-current-publication-attempt",
    args: z.tuple([idSchema]),
  }),
  getPublicationAttempt: channel<[projectId: string, attemptId: string], PublicationAttempt | null>({
    name: "localproject/get-publication-attempt",
    args: z.tuple([idSchema, idSchema]),
  }),
  markPublicationAttemptBlocked: channel<[input: EdgeInput<typeof markBlockedInput>], PublicationAttempt>({
    name: "localproject/mark-publication-attempt-blocked",
    args: z.tuple([markBlockedInput]),
  }),
  cancelPublicationAttempt: channel<[input: EdgeInput<typeof cancelInput>], PublicationAttempt>({
    name: "localproject/cancel-publication-attempt",
    args: z.tuple([cancelInput]),
  }),
  updatePublicationAttemptState: channel<[input: EdgeInput<typeof updateStateInput>], PublicationAttempt>({
    name: "localproject/update-publication-attempt-state",
    args: z.tuple([updateStateInput]),
  }),
  listPendingPublicationAttempts: channel<[options?: EdgeInput<typeof listPendingOptions>], PublicationAttempt[]>({
    name: "localproject/list-pending-publication-attempts",
    args: z.tuple([listPendingOptions.optional()]),
  }),
  ensurePublicationAssetUploads: channel<[input: EdgeInput<typeof ensureUploadsInput>], PublicationUploadPlan>({
    name: "localproject/ensure-publication-asset-uploads",
    args: z.tuple([ensureUploadsInput]),
  }),
  finalizePublicationLocally: channel<[input: EdgeInput<typeof finalizeInput>], PublicationCutover>({
    name: "localproject/finalize-publication-locally",
    args: z.tuple([finalizeInput]),
  }),
};
