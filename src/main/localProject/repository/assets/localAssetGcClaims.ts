import { randomUUID } from "node:crypto";
import { resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import { type LocalGcFileOutcome, restoreClaimedFile } from "../../assetFiles/collectedFileRemoval.ts";
import { listDatabaseCopies } from "../../databaseCopies.ts";
import { deleteExpiredChatAttachmentDraftsTx } from "../chats/chatAttachmentHolds.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { collectReferencedAssetIds } from "./assetReferences.ts";
import { requireAssetRow } from "./assetRows.ts";
import { removeLeftTempFiles } from "./leftTempFiles.ts";
import { DEFAULT_LOCAL_GC_GRACE_PERIOD_MS } from "./localAssetGcSchedule.ts";

/** The right to delete one asset's file. It outlasts the program, so that an interrupted deletion is noticed. */
export interface LocalAssetGcClaim {
  readonly claimId: string;
  readonly projectId: string;
  readonly assetId: string;
  readonly storageMode: "collected";
  /** Empty when the asset has none. */
  readonly localRelativePath: string;
  readonly contentHash?: string;
  readonly localGcAfter: number;
  readonly attemptCount: number;
}

/** Claims the asset whose time came first, unless it turns out to be in use. */
export function claimNextLocalAssetGcCandidate(
  store: LocalProjectStore,
  now: number = Date.now(),
): LocalAssetGcClaim | null {
  return inTransaction(store, () => {
    // A copy of the database needs the files that were in use when it was made.
    const copies = listDatabaseCopies(store.db.name);
    const oldestCopy = copies.at(-1)?.madeAt ?? now;
    const dueUntil = Math.min(now, oldestCopy + DEFAULT_LOCAL_GC_GRACE_PERIOD_MS);
    for (const asset of firstDueAssetOfEachProject(store, now, dueUntil, (copies[0]?.madeAt ?? 0) + LONGEST_COPY_MS)) {
      const referenced = tryCollectReferencedAssetIds(store, asset.project_id, now);
      if (!referenced) continue;
      if (referenced.includes(asset.asset_id)) {
        statement(
          store,
          "UPDATE project_assets SET local_gc_after = NULL, updated_at = ? WHERE project_id = ? AND asset_id = ?",
        ).run(now, asset.project_id, asset.asset_id);
        return null;
      }
      const claimId = randomUUID();
      statement(
        store,
        "UPDATE project_assets SET local_gc_claim_id = ?, updated_at = ? WHERE project_id = ? AND asset_id = ?",
      ).run(claimId, now, asset.project_id, asset.asset_id);
      return rowToClaim({ ...asset, local_gc_claim_id: claimId });
    }
    return null;
  });
}

/** A copy has the time at which it was begun, and holds what came until its end. */
const LONGEST_COPY_MS = 10 * 60_000;

/** The earliest first. What came after the latest copy is in none. */
function firstDueAssetOfEachProject(
  store: LocalProjectStore,
  now: number,
  dueUntil: number,
  copiedUntil: number,
): ProjectAssetRow[] {
  const query = statement<ProjectAssetRow>(
    store,
    `SELECT *, MIN(local_gc_after) FROM project_assets
     WHERE storage_mode = 'collected' AND local_state = 'present' AND local_relative_path <> ''
       AND local_gc_after <= CASE WHEN created_at > ? THEN ? ELSE ? END
       AND local_gc_claim_id IS NULL AND COALESCE(local_gc_next_attempt_at, 0) <= ?
     GROUP BY project_id ORDER BY local_gc_after`,
  );
  return query.all(copiedUntil, now, dueUntil, now);
}

/** Null for a project that can't say what it uses, which the pass over all schedules reports. */
function tryCollectReferencedAssetIds(store: LocalProjectStore, projectId: string, now: number): string[] | null {
  try {
    return collectReferencedAssetIds(store, projectId, now);
  } catch {
    return null;
  }
}

interface LocalAssetGcCompletion {
  readonly claimId: string;
  readonly projectId: string;
  readonly assetId: string;
  /** How the collector found the file. */
  readonly fileOutcome: LocalGcFileOutcome;
  readonly now?: number;
}

/**
 * Notes that a claimed asset's file is gone. Fails when the project has begun to use the asset again, and gives the claim
 * up: the file has to stay, so keep it until this has gone through.
 */
export function completeLocalAssetGc(store: LocalProjectStore, completion: LocalAssetGcCompletion): void {
  const { claimId, projectId, assetId, now = Date.now() } = completion;
  const isReferenced = inTransaction(store, () => {
    const asset = requireAssetRow(store, projectId, assetId);
    if (asset.local_gc_claim_id !== claimId) {
      throw new Error(`Local GC claim "${claimId}" is not active for asset "${assetId}"`);
    }
    const referenced = collectReferencedAssetIds(store, projectId, now).includes(assetId);
    if (!referenced) deleteExpiredChatAttachmentDraftsTx(store, projectId, assetId, now);
    const deletion = "local_state = 'deleted', local_relative_path = NULL, local_gc_attempt_count = 0,";
    statement(
      store,
      `UPDATE project_assets SET ${referenced ? "" : deletion}
         local_gc_claim_id = NULL, local_gc_after = NULL, local_gc_next_attempt_at = NULL, updated_at = ?
       WHERE project_id = ? AND asset_id = ?`,
    ).run(now, projectId, assetId);
    return referenced;
  });
  if (isReferenced) throw new Error(`Asset "${assetId}" became referenced before local GC could complete`);
}

interface LocalAssetGcRelease {
  readonly claimId: string;
  readonly projectId: string;
  readonly assetId: string;
  /** For the caller's log. */
  readonly reason: string;
  /** Failed deletions so far. */
  readonly attemptCount: number;
  readonly nextAttemptAt?: number;
  readonly unschedule?: boolean;
  readonly now?: number;
}

/** Gives a claim up without a deletion. One that isn't the asset's any more is no concern. */
export function releaseLocalAssetGcClaim(store: LocalProjectStore, release: LocalAssetGcRelease): void {
  const { claimId, projectId, assetId, attemptCount, nextAttemptAt = null, unschedule, now = Date.now() } = release;
  statement(
    store,
    `UPDATE project_assets SET local_gc_claim_id = NULL, local_gc_attempt_count = ?, local_gc_next_attempt_at = ?,
       local_gc_after = CASE WHEN ? THEN NULL ELSE local_gc_after END, updated_at = ?
     WHERE project_id = ? AND asset_id = ? AND local_gc_claim_id = ?`,
  ).run(attemptCount, nextAttemptAt, unschedule ? 1 : 0, now, projectId, assetId, claimId);
}

/**
 * The claims that the program's end left behind, for the collector to release. Their files are in their places again, and
 * what else was left half done is removed.
 */
export function recoverInterruptedLocalAssetGcClaims(store: LocalProjectStore): LocalAssetGcClaim[] {
  const query = statement<ClaimedRow>(
    store,
    "SELECT * FROM project_assets WHERE local_gc_claim_id IS NOT NULL ORDER BY local_gc_after",
  );
  const claims = query.all().map(rowToClaim);
  for (const claim of claims) {
    try {
      restoreClaimedFile(resolveProjectRoot(store.projectsBaseDir, claim.projectId), claim);
    } catch (error) {
      console.warn(`[local-project] The file of asset "${claim.assetId}" couldn't be put back:`, error);
    }
  }
  removeLeftTempFiles(store);
  return claims;
}

type ClaimedRow = ProjectAssetRow & { readonly local_gc_claim_id: string };

function rowToClaim(row: ClaimedRow): LocalAssetGcClaim {
  if (row.storage_mode !== "collected") {
    throw new Error(`Local GC claim requires collected storage mode, got "${row.storage_mode}"`);
  }
  return {
    claimId: row.local_gc_claim_id,
    projectId: row.project_id,
    assetId: row.asset_id,
    storageMode: row.storage_mode,
    localRelativePath: row.local_relative_path ?? "",
    ...(row.content_hash && { contentHash: row.content_hash }),
    // None when the project uses the asset again: the deletion will be refused.
    localGcAfter: row.local_gc_after ?? 0,
    attemptCount: row.local_gc_attempt_count ?? 0,
  };
}
