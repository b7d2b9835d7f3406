import type { ProjectAsset } from "@corvane/agent";
import type { GeneratedAssetProvenanceSource } from "@corvane/sound-catalog";
import { LONGEST_RETRY_PAUSE_MS } from "../../retryPause.ts";
import { type AssetTransfer, type AssetTransferRow, rowToAssetTransfer } from "../records/assetTransfer.ts";
import { type ProjectAssetRow, rowToProjectAsset } from "../records/projectAsset.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { requireAssetRow, withReadableProvenance } from "./assetRows.ts";
import { provenanceSourceFromObjectKey } from "./provenanceSource.ts";

const ASSET_FACTS = [
  "contentHash",
  "byteLength",
  "mediaType",
  "durationSeconds",
  "channels",
  "sampleRate",
  "generatedProvenance",
  "localRelativePath",
] as const satisfies (keyof ProjectAsset)[];

/** A transfer in the worker's hands, with what it needs to know of the asset. */
export interface ClaimedAssetTransfer extends AssetTransfer, Pick<ProjectAsset, (typeof ASSET_FACTS)[number]> {
  readonly contentHash: string;
  /** Where the hosted service finds the prompt of a generated sound that is here without it. */
  readonly generatedProvenanceSource?: GeneratedAssetProvenanceSource;
}

const REFUSED_PROJECT_WAIT_MS = 60_000;

/**
 * Uploads come first, since edits wait for them. A transfer whose asset isn't ready is passed over. A project that was
 * refused lets all others go first for a while: it may be another account's, and would be refused for ever. So do the
 * suspects, whose connection has failed, and among them the one goes first that has waited longest.
 */
export function claimNextAssetTransfer(
  store: LocalProjectStore,
  now: number,
  suspectIds: readonly string[] = [],
): ClaimedAssetTransfer | null {
  const due = `COALESCE(transfer.next_attempt_at, 0) NOT BETWEEN ? AND ?
    ORDER BY transfer.project_id IN (
        SELECT project_id FROM asset_transfers
        WHERE state = 'pending' AND last_error = 'auth_required' AND updated_at > ?
      ),
      CASE WHEN transfer.id IN (SELECT value FROM json_each(?)) THEN transfer.next_attempt_at END,
      transfer.direction = 'upload' DESC, transfer.created_at`;
  // What lies further ahead was noted before the clock was set back.
  const pause = [now + 1, now + LONGEST_RETRY_PAUSE_MS];
  const values = [...pause, now - REFUSED_PROJECT_WAIT_MS, JSON.stringify(suspectIds)];
  return claimFirst(store, "'pending'", due, values, now);
}

/** Somebody waits for this asset: its download may be tried before its time, and anew when it had been given up. */
export function claimAssetDownload(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  now: number,
): ClaimedAssetTransfer | null {
  const wanted = "transfer.direction = 'download' AND transfer.project_id = ? AND transfer.asset_id = ?";
  return claimFirst(store, "'pending', 'failed'", wanted, [projectId, assetId], now);
}

const IS_READY = `asset.content_hash <> '' AND (
  (transfer.direction = 'upload' AND asset.remote_state = 'upload_pending' AND asset.storage_mode = 'collected'
    AND asset.local_state = 'present' AND asset.local_relative_path <> '')
  OR (transfer.direction = 'download' AND asset.remote_state = 'available' AND asset.local_state <> 'present')
)`;

function claimFirst(
  store: LocalProjectStore,
  states: string,
  condition: string,
  values: readonly unknown[],
  now: number,
): ClaimedAssetTransfer | null {
  return inTransaction(store, () => {
    const query = statement<AssetTransferRow>(
      store,
      `SELECT transfer.* FROM asset_transfers AS transfer JOIN project_assets AS asset USING (project_id, asset_id)
       WHERE transfer.state IN (${states}) AND ${IS_READY} AND ${condition} LIMIT 1`,
    );
    const found = query.get(...values);
    if (!found) return null;
    const claim = statement<AssetTransferRow>(
      store,
      `UPDATE asset_transfers SET state = 'active', updated_at = ?,
         attempt_count = CASE state WHEN 'failed' THEN 0 ELSE attempt_count END
       WHERE id = ? RETURNING *`,
    );
    const transfer = claim.get(now, found.id)!;
    const asset = requireAssetRow(store, transfer.project_id, transfer.asset_id);
    return claimedTransfer(transfer, asset);
  });
}

function claimedTransfer(transfer: AssetTransferRow, row: ProjectAssetRow): ClaimedAssetTransfer {
  const [asset] = withReadableProvenance([row]).map(rowToProjectAsset) as [ProjectAsset];
  const { contentHash = "", generatedProvenance, remoteStorageKey } = asset;
  const hasLostPrompt = generatedProvenance && !("prompt" in generatedProvenance);
  const source = hasLostPrompt && remoteStorageKey && provenanceSourceFromObjectKey(remoteStorageKey, contentHash);
  const facts = ASSET_FACTS.filter((fact) => fact in asset).map((fact) => [fact, asset[fact]]);
  return {
    ...rowToAssetTransfer(transfer),
    ...(Object.fromEntries(facts) as Pick<ProjectAsset, (typeof ASSET_FACTS)[number]>),
    contentHash,
    ...(source && { generatedProvenanceSource: source }),
  };
}
