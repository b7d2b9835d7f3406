/*
 * Maps a database row to a publication attempt, including the project as it stood at the fence:
 * its working generation, local sequence and snapshot. The generation and the snapshot go through
 * the same checks as in a project's state, and a failure there means that no attempt is returned.
 */
import type { PublicationAttempt, PublicationAttemptState } from "@corvane/agent";
import { requireWorkingGeneration } from "@corvane/project-ops";
import { parseStoredSnapshot } from "./storedSnapshot.ts";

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
  // Nulls are passed on as null here, not left out as in `rowToOutboxEntry`: `remoteRevision`,
  // `lastError` and the times are present as keys in each attempt.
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
