import type { CatalogEntry, PublicationAttempt, PublicationCutover, PublicationUploadPlan } from "@corvane/agent";
import type { PublicationAssetIssue } from "./publicationAssets.ts";

/** How far a publication has come, with the attempt as it is after the step. */
export type PublicationResult = {
  readonly projectId: string;
  readonly attemptId: string;
  readonly attempt: PublicationAttempt;
} & (
  | {
      /** Sounds are missing on this device, or couldn't be uploaded. */
      readonly outcome: "blocked";
      readonly blockingError: string;
      readonly assetIssues: readonly PublicationAssetIssue[];
    }
  | { readonly outcome: "server_blocked"; readonly blockingError: string }
  | {
      /** "recovered_finalized": the service had done it before, and its answer was lost. */
      readonly outcome: "finalized" | "recovered_finalized";
      /** Absent when the service didn't say at which revision. */
      readonly localCutover?: PublicationCutover;
      /** What this device had, where the service had got another version of the project from another device. */
      readonly localCopy?: CatalogEntry;
    }
  | { readonly outcome: "upload_required"; readonly uploadQueue: PublicationUploadPlan }
  | { readonly outcome: "prepared" }
);

export interface PublicationServerCleanup {
  readonly attempted: true;
  readonly succeeded: boolean;
  readonly stagingProjectRemoved?: boolean;
  readonly error?: string;
}

export type PublicationCancelResult = { readonly projectId: string } & (
  | { readonly outcome: "no_active_attempt"; readonly attemptId?: string; readonly attempt?: PublicationAttempt }
  | {
      readonly outcome: "cancelled";
      readonly attemptId: string;
      readonly attempt: PublicationAttempt;
      readonly serverCleanup: PublicationServerCleanup;
    }
);
