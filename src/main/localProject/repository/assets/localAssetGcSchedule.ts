import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { assetIdsUsedBesideSnapshots, collectReferencedAssetIds } from "./assetReferences.ts";
import { findAssetRow } from "./assetRows.ts";
import { recallSnapshotAssetIds } from "./snapshotAssetIds.ts";

/** So long does an unused file stay, in case that somebody changes their mind. */
export const DEFAULT_LOCAL_GC_GRACE_PERIOD_MS = 24 * 60 * 60 * 1000;

/** Brings the schedules of all projects up to date. One that can't say what it uses keeps its files and its schedule. */
export function syncLocalAssetGcSchedules(
  store: LocalProjectStore,
  now: number = Date.now(),
  gracePeriodMs: number = DEFAULT_LOCAL_GC_GRACE_PERIOD_MS,
): void {
  const query = statement<{ project_id: string }>(
    store,
    `SELECT DISTINCT project_id FROM project_assets
     WHERE (storage_mode = 'collected' AND local_state = 'present') OR local_gc_after IS NOT NULL`,
  );
  const skipped = query.all().flatMap(({ project_id: projectId }) => {
    try {
      reconcileLocalAssetGc(store, projectId, now, gracePeriodMs);
      return [];
    } catch (error) {
      return [`${projectId} (${(error as Error).message})`];
    }
  });
  const report = skipped.join(", ");
  // Once, not at every pass.
  if (skipped.length > 0 && report !== lastReport.get(store)) {
    console.warn(`[local-project] Left the unused assets of ${skipped.length} projects alone: ${report}`);
  }
  lastReport.set(store, report);
}

const lastReport = new WeakMap<LocalProjectStore, string>();

interface LocalAssetGcReconciliation {
  readonly scheduledAssetIds: string[];
  readonly unscheduledAssetIds: string[];
}

export function reconcileLocalAssetGc(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
  gracePeriodMs: number = DEFAULT_LOCAL_GC_GRACE_PERIOD_MS,
): LocalAssetGcReconciliation {
  return inTransaction(store, () => {
    const inSnapshots = recallSnapshotAssetIds(store, projectId);
    const referenced = [...inSnapshots, ...assetIdsUsedBesideSnapshots(store, projectId, now)];
    return {
      scheduledAssetIds: scheduleExcept(store, projectId, referenced, now, now + gracePeriodMs),
      unscheduledAssetIds: unschedule(store, projectId, referenced, now),
    };
  });
}

/** Plans the deletion of one asset, such as a recording that ended up in no clip, without waiting for the next pass. */
export function scheduleUnreferencedAssetGc(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  now: number = Date.now(),
  gracePeriodMs: number = DEFAULT_LOCAL_GC_GRACE_PERIOD_MS,
): { readonly scheduled: boolean } {
  return inTransaction(store, () => {
    const asset = findAssetRow(store, projectId, assetId);
    const isDeletable =
      asset?.storage_mode === "collected" && asset.local_state === "present" && asset.local_relative_path;
    if (!isDeletable) return { scheduled: false };
    if (asset.local_gc_after !== null && asset.local_gc_after <= now + gracePeriodMs) return { scheduled: true };
    if (collectReferencedAssetIds(store, projectId, now).includes(assetId)) return { scheduled: false };
    statement(
      store,
      "UPDATE project_assets SET local_gc_after = ?, updated_at = ? WHERE project_id = ? AND asset_id = ?",
    ).run(now + gracePeriodMs, now, projectId, assetId);
    return { scheduled: true };
  });
}

/**
 * Plans the deletion of every collected file that the project no longer uses, within the caller's transaction. Answers
 * the assets that were planned now.
 */
export function scheduleLocalGcCandidates(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
  gracePeriodMs: number = DEFAULT_LOCAL_GC_GRACE_PERIOD_MS,
): string[] {
  const referenced = collectReferencedAssetIds(store, projectId, now);
  return scheduleExcept(store, projectId, referenced, now, now + gracePeriodMs);
}

/** Takes the plan back for what the project uses again, within the caller's transaction. Answers those assets. */
export function unscheduleLocalGcCandidates(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
): string[] {
  return unschedule(store, projectId, collectReferencedAssetIds(store, projectId, now), now);
}

function scheduleExcept(
  store: LocalProjectStore,
  projectId: string,
  referenced: readonly string[],
  now: number,
  gcAfter: number,
): string[] {
  const query = statement<{ asset_id: string }>(
    store,
    `UPDATE project_assets SET local_gc_after = ?, updated_at = ?
     WHERE project_id = ? AND local_gc_after IS NULL AND storage_mode = 'collected' AND local_state = 'present'
       AND local_relative_path <> '' AND asset_id NOT IN (SELECT value FROM json_each(?))
     RETURNING asset_id`,
  );
  return query.all(gcAfter, now, projectId, JSON.stringify(referenced)).map((row) => row.asset_id);
}

function unschedule(store: LocalProjectStore, projectId: string, referenced: readonly string[], now: number): string[] {
  const query = statement<{ asset_id: string }>(
    store,
    `UPDATE project_assets SET local_gc_after = NULL, updated_at = ?
     WHERE project_id = ? AND local_gc_after IS NOT NULL AND local_state <> 'deleted'
       AND asset_id IN (SELECT value FROM json_each(?))
     RETURNING asset_id`,
  );
  return query.all(now, projectId, JSON.stringify(referenced)).map((row) => row.asset_id);
}
