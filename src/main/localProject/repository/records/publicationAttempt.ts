import { type EngineProjectSnapshot, requireWorkingGeneration, type WorkingGeneration } from "@corvane/project-ops";
import { parseStoredSnapshot } from "./storedSnapshot.ts";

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

export interface PublicationAttemptRow {
  readonly attempt_id: string;
  readonly project_id: string;
  readonly state: PublicationAttemptState;
  readonly fenced_working_generation: number;
  readonly fenced_local_sequence: number;
  readonly fenced_snapshot_json: string | Buffer;
  readonly required_asset_ids_json: string;
  readonly remote_revision: number | null;
  readonly retry_count: number;
  readonly last_error: string | null;
  readonly next_retry_at: number | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly finalized_at: number | null;
  readonly cancelled_at: number | null;
}

/** Fails on a fence that can't be read. */
export function rowToPublicationAttempt(row: PublicationAttemptRow): PublicationAttempt {
  return {
    attemptId: row.attempt_id,
    projectId: row.project_id,
    state: row.state,
    fencedWorkingGeneration: requireWorkingGeneration(row.fenced_working_generation),
    fencedLocalSequence: row.fenced_local_sequence,
    fencedSnapshot: parseStoredSnapshot(row.fenced_snapshot_json),
    requiredAssetIds: JSON.parse(row.required_asset_ids_json),
    remoteRevision: row.remote_revision,
    retryCount: row.retry_count,
    lastError: row.last_error,
    nextRetryAt: row.next_retry_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    finalizedAt: row.finalized_at,
    cancelledAt: row.cancelled_at,
  };
}
