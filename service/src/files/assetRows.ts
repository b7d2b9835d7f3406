/*
 * Looks up rows of the assets table and marks those in use. A user's request goes through
 * `ownAsset`, which adds an owner check to `findAsset`. `keepAssetsNamedIn` sets the `was_used`
 * flag that later decides what may be collected.
 */
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

export interface AssetRow {
  readonly project_id: string;
  readonly asset_id: string;
  readonly user_id: string;
  readonly content_hash: string;
  readonly byte_length: number;
  readonly facts: string;
  readonly reserved_at: number;
  readonly uploaded_at: number | null;
  readonly was_used: number;
  readonly was_scheduled: number;
}

export const findAsset = (db: ServiceDatabase, projectId: string, assetId: string): AssetRow | undefined =>
  statement<AssetRow>(db, "SELECT * FROM assets WHERE project_id = ? AND asset_id = ?").get(projectId, assetId);

export function ownAsset(
  db: ServiceDatabase,
  userId: string,
  { projectId, assetId }: { readonly projectId?: string; readonly assetId?: string },
): AssetRow | undefined {
  const asset = findAsset(db, projectId ?? "", assetId ?? "");
  // Without a row the left side is undefined, which equals no user's id. So a missing asset and
  // another user's give the same result.
  return asset?.user_id === userId ? asset : undefined;
}

/**
 * Files that an accepted edit, a published project or a chat names are never collected: a studio that still waits with
 * its edits may need them.
 */
export function keepAssetsNamedIn(db: ServiceDatabase, projectId: string, text: string): void {
  const unused = statement<{ asset_id: string }>(
    db,
    "SELECT asset_id FROM assets WHERE project_id = ? AND was_used = 0",
  ).all(projectId);
  const keep = statement(db, "UPDATE assets SET was_used = 1 WHERE project_id = ? AND asset_id = ?");
  // A plain search for the id anywhere in the text, whatever its format. The flag is only ever
  // raised here, never taken back.
  for (const { asset_id: assetId } of unused) if (text.includes(assetId)) keep.run(projectId, assetId);
}
