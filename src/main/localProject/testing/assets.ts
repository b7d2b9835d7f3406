/*
 * Writes asset and transfer rows straight into the store's database and reads them back, so that a
 * test can start from a chosen state without an import or an upload. Both inserts fill in
 * defaults, let the caller's fields replace them, and share one helper that builds the SQL from
 * the row's keys.
 */
import type { AssetTransferRow } from "../repository/records/assetTransfer.ts";
import type { ProjectAssetRow } from "../repository/records/projectAsset.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { PROJECT_ID } from "./projects.ts";

/** Records an asset that is on this device and not yet on the hosted service, unless said otherwise. Answers its id. */
export function insertTestAsset(store: LocalProjectStore, assetId: string, fields: Partial<ProjectAssetRow> = {}) {
  const row = {
    asset_id: assetId,
    project_id: PROJECT_ID,
    content_hash: "a".repeat(64),
    byte_length: 1000,
    storage_mode: "collected",
    local_relative_path: `assets/${assetId}/a.wav`,
    local_state: "present",
    remote_state: "upload_pending",
    created_at: 1,
    updated_at: 1,
    ...fields,
  };
  insertRow(store, "project_assets", row);
  return assetId;
}

/** A pending upload, unless said otherwise. Its id is the asset's with the direction. */
export function insertTestTransfer(
  store: LocalProjectStore,
  assetId: string,
  fields: Partial<AssetTransferRow> = {},
): string {
  // Settled before the row is built because the id contains it: a download of asset `x` gets the
  // id `download-x`.
  const direction = fields.direction ?? "upload";
  const id = `${direction}-${assetId}`;
  const row = {
    id,
    project_id: PROJECT_ID,
    asset_id: assetId,
    direction,
    state: "pending",
    created_at: 1,
    updated_at: 1,
  };
  insertRow(store, "asset_transfers", { ...row, ...fields });
  return id;
}

function insertRow({ db }: LocalProjectStore, table: string, row: object): void {
  const columns = Object.keys(row);
  const values = columns.map((column) => `@${column}`).join(", ");
  db.prepare(`INSERT INTO ${table} (${columns.join(", ")}) VALUES (${values})`).run(row);
}

export function assetRow({ db }: LocalProjectStore, assetId: string): ProjectAssetRow {
  // Expects the asset to have been inserted before.
  return db.prepare("SELECT * FROM project_assets WHERE asset_id = ?").get(assetId) as ProjectAssetRow;
}

export function transferRow({ db }: LocalProjectStore, id: string): AssetTransferRow {
  return db.prepare("SELECT * FROM asset_transfers WHERE id = ?").get(id) as AssetTransferRow;
}
