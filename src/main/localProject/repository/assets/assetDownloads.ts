import { randomUUID } from "node:crypto";
import { DEFAULT_MAX_ATTEMPTS } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * Queues the download of an asset that the project needs now, within the caller's transaction. One that had come to an
 * end, good or bad, gets all its tries again.
 */
export function queueDownloadTx(store: LocalProjectStore, projectId: string, assetId: string, now: number): void {
  statement(
    store,
    `INSERT INTO asset_transfers (id, project_id, asset_id, direction, state, max_attempts, created_at, updated_at)
     VALUES (@id, @projectId, @assetId, 'download', 'pending', ${DEFAULT_MAX_ATTEMPTS}, @now, @now)
     ON CONFLICT (project_id, asset_id, direction) DO UPDATE SET
       attempt_count = CASE WHEN state IN ('pending', 'active') THEN attempt_count ELSE 0 END,
       last_error = CASE WHEN state IN ('pending', 'active') THEN last_error END,
       state = CASE WHEN state = 'active' THEN 'active' ELSE 'pending' END,
       next_attempt_at = NULL,
       updated_at = excluded.updated_at`,
  ).run({ id: randomUUID(), projectId, assetId, now });
}
