/**
 * Schema text for a project's assets and the transfers of their files. An asset is known by
 * project and id together, so two projects can each have a row for the same asset_id, and whatever
 * refers to an asset must name both columns. The local and the remote copy have separate states
 * and clean-up times in one row. The state columns have no CHECK, so the code that writes them has
 * to keep to the known values. Transfers don't cascade: with foreign keys enforced, an asset can
 * be deleted only after its transfer rows.
 */
export const CREATE_PROJECT_ASSETS_TABLE = `
  CREATE TABLE IF NOT EXISTS project_assets (
    asset_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    content_hash TEXT,
    byte_length INTEGER NOT NULL,
    media_type TEXT,
    duration_seconds REAL,
    channels INTEGER,
    sample_rate INTEGER,
    generated_provenance_json TEXT,
    storage_mode TEXT NOT NULL,
    local_relative_path TEXT,
    external_source_path TEXT,
    remote_storage_key TEXT,
    local_state TEXT NOT NULL,
    remote_state TEXT NOT NULL,
    local_gc_after INTEGER,
    remote_gc_after INTEGER,
    local_gc_claim_id TEXT,
    local_gc_attempt_count INTEGER NOT NULL DEFAULT 0,
    local_gc_next_attempt_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, asset_id)
  );
  CREATE INDEX IF NOT EXISTS idx_project_assets_project ON project_assets (project_id);
  CREATE INDEX IF NOT EXISTS idx_project_assets_remote_state ON project_assets (project_id, remote_state);
`;

/** At most one row for each asset and direction: a transfer that is needed again is set back to "pending". */
export const CREATE_ASSET_TRANSFERS_TABLE = `
  CREATE TABLE IF NOT EXISTS asset_transfers (
    id TEXT NOT NULL PRIMARY KEY,
    project_id TEXT NOT NULL,
    asset_id TEXT NOT NULL,
    direction TEXT NOT NULL,
    state TEXT NOT NULL,
    resumable_upload_id TEXT,
    bytes_transferred INTEGER NOT NULL DEFAULT 0,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    max_attempts INTEGER NOT NULL DEFAULT 8,
    next_attempt_at INTEGER,
    last_error TEXT,
    temp_relative_path TEXT,
    final_relative_path TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    FOREIGN KEY (project_id, asset_id) REFERENCES project_assets (project_id, asset_id)
  );
  CREATE INDEX IF NOT EXISTS idx_asset_transfers_project_state ON asset_transfers (project_id, state);
  CREATE INDEX IF NOT EXISTS idx_asset_transfers_asset ON asset_transfers (project_id, asset_id);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_asset_transfers_asset_direction
    ON asset_transfers (project_id, asset_id, direction);
`;
