import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** A file that has been put into a new project's folder. The provenance stays the text that it was. */
export type NewProjectAsset = Pick<
  ProjectAssetRow,
  | "asset_id"
  | "content_hash"
  | "byte_length"
  | "media_type"
  | "duration_seconds"
  | "channels"
  | "sample_rate"
  | "generated_provenance_json"
  | "local_relative_path"
  | "external_source_path"
  | "remote_storage_key"
>;

/** Publication uploads it, if the project is ever published. */
export function insertNewProjectAsset(
  store: LocalProjectStore,
  projectId: string,
  asset: NewProjectAsset,
  now: number,
): void {
  statement(
    store,
    `INSERT INTO project_assets (
       project_id, asset_id, content_hash, byte_length, media_type, duration_seconds, channels, sample_rate,
       generated_provenance_json, storage_mode, local_relative_path, external_source_path, remote_storage_key,
       local_state, remote_state, created_at, updated_at
     ) VALUES (
       @projectId, @asset_id, @content_hash, @byte_length, @media_type, @duration_seconds, @channels, @sample_rate,
       @generated_provenance_json, 'collected', @local_relative_path, @external_source_path, @remote_storage_key,
       'present', 'local_only', @now, @now
     )`,
  ).run({ ...asset, projectId, now });
}
