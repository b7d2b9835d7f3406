/*
 * Maps a database row to a project asset and checks the one column that holds JSON, the
 * provenance, against its schemas. Optional columns that are null leave their key out of the
 * result. The claim and attempt columns of the local collection stay behind in the row; only the
 * two times after which a copy may go are passed on.
 */
import type {
  AssetLocalState,
  AssetRemoteState,
  AssetStorageMode,
  ProjectAsset,
  StoredAssetProvenance,
} from "@corvane/agent";
import { generatedAssetProvenanceSchema, redactedGeneratedAssetProvenanceSchema } from "@corvane/sound-catalog";
import { z } from "zod";

export interface ProjectAssetRow {
  readonly asset_id: string;
  readonly project_id: string;
  readonly content_hash: string | null;
  readonly byte_length: number;
  readonly media_type: string | null;
  readonly duration_seconds: number | null;
  readonly channels: number | null;
  readonly sample_rate: number | null;
  readonly generated_provenance_json: string | null;
  readonly storage_mode: AssetStorageMode;
  readonly local_relative_path: string | null;
  readonly external_source_path: string | null;
  readonly remote_storage_key: string | null;
  readonly local_state: AssetLocalState;
  readonly remote_state: AssetRemoteState;
  readonly local_gc_after: number | null;
  readonly remote_gc_after: number | null;
  readonly local_gc_claim_id: string | null;
  readonly local_gc_attempt_count: number;
  readonly local_gc_next_attempt_at: number | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export function rowToProjectAsset(row: ProjectAssetRow): ProjectAsset {
  // Numbers are compared with null, since 0 is a value: a `duration_seconds` of 0 gives
  // `durationSeconds: 0`. Texts are tested for truth, so an empty hash or path is left out just
  // like null.
  return {
    assetId: row.asset_id,
    projectId: row.project_id,
    ...(row.content_hash && { contentHash: row.content_hash }),
    byteLength: row.byte_length,
    ...(row.media_type && { mediaType: row.media_type }),
    ...(row.duration_seconds !== null && { durationSeconds: row.duration_seconds }),
    ...(row.channels !== null && { channels: row.channels }),
    ...(row.sample_rate !== null && { sampleRate: row.sample_rate }),
    ...(row.generated_provenance_json && { generatedProvenance: parseProvenance(row.generated_provenance_json) }),
    storageMode: row.storage_mode,
    ...(row.local_relative_path && { localRelativePath: row.local_relative_path }),
    ...(row.external_source_path && { externalSourcePath: row.external_source_path }),
    ...(row.remote_storage_key && { remoteStorageKey: row.remote_storage_key }),
    localState: row.local_state,
    remoteState: row.remote_state,
    ...(row.local_gc_after !== null && { localGcAfter: row.local_gc_after }),
    ...(row.remote_gc_after !== null && { remoteGcAfter: row.remote_gc_after }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/**
 * The forms are tried in this order, so a provenance that fits both comes out as the first one
 * parses it.
 */
const provenanceSchema = z.union([generatedAssetProvenanceSchema, redactedGeneratedAssetProvenanceSchema]);

/** Fails on a stored provenance of neither form. */
export function parseProvenance(json: string): StoredAssetProvenance {
  // Malformed JSON throws a `SyntaxError`, a wrong form a `ZodError`. Either one also fails
  // `rowToProjectAsset`, so the asset isn't returned without its provenance.
  return provenanceSchema.parse(JSON.parse(json));
}
