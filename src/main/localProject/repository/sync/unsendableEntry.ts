import type { OutboxJoinRow } from "@corvane/agent";
import { locallyCreatedIds, targetsOf } from "@corvane/project-ops";
import { queueNeededTransfersTx } from "../assets/neededAssets.ts";
import { soundName } from "../assets/soundName.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { loadOutboxJoinRows } from "./outboxRows.ts";

/**
 * Why the hosted service will never be able to take the entry: a recording that it names can't get there, or it builds on
 * another entry that is given up. Null for one that only has to wait, or can go.
 */
export function reasonNotToSend(store: LocalProjectStore, entry: OutboxJoinRow, now: number): string | null {
  const lost = findLostAsset(store, entry, now);
  if (lost !== null) {
    const { workingSnapshot } = requireProjectState(store, entry.outbox.projectId);
    return `The recording “${soundName(workingSnapshot, lost, entry.operation.ops)}” couldn't be uploaded`;
  }
  const targets = new Set(entry.operation.ops.flatMap(targetsOf).map(({ id }) => id));
  const basis = loadOutboxJoinRows(store, { projectId: entry.outbox.projectId, states: ["dead"] }).find(
    ({ operation }) => !locallyCreatedIds(operation.ops).isDisjointFrom(targets),
  );
  return basis?.outbox.lastError ?? null;
}

interface AwaitedAssetRow {
  readonly asset_id: string;
  readonly can_arrive: 0 | 1;
}

/** One that the service lacks and this device can't give it. An upload that was refused has used up all its tries. */
function findLostAsset(store: LocalProjectStore, { outbox }: OutboxJoinRow, now: number): string | null {
  const { operationId, projectId } = outbox;
  const query = statement<AwaitedAssetRow>(
    store,
    `SELECT asset_id, storage_mode = 'collected' AND local_state = 'present' AND COALESCE(local_relative_path, '') <> ''
         AND NOT EXISTS (
           SELECT 1 FROM asset_transfers AS upload
           WHERE upload.project_id = asset.project_id AND upload.asset_id = asset.asset_id
             AND upload.direction = 'upload' AND upload.state = 'failed'
         ) AS can_arrive
     FROM operation_asset_dependencies JOIN project_assets AS asset USING (project_id, asset_id)
     WHERE operation_id = ? AND remote_state <> 'available'`,
  );
  const awaited = query.all(operationId);
  const lost = awaited.find((asset) => !asset.can_arrive);
  if (lost) return lost.asset_id;
  // The service may have deleted its copy since the edit was made.
  const assetIds = awaited.map((asset) => asset.asset_id);
  if (assetIds.length > 0) queueNeededTransfersTx(store, projectId, assetIds, now);
  return null;
}
