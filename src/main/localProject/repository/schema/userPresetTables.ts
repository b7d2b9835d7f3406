// The preset library opens the same file on a connection of its own and creates these tables when it comes first.

export const CREATE_USER_PRESETS_TABLE = `
  CREATE TABLE IF NOT EXISTS user_presets (
    id TEXT PRIMARY KEY,
    revision TEXT NOT NULL,
    device_kind TEXT NOT NULL,
    schema_version INTEGER NOT NULL,
    name TEXT NOT NULL,
    category TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    lineage_json TEXT,
    payload_json TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_user_presets_device_updated
    ON user_presets (device_kind, updated_at DESC, name COLLATE NOCASE);
`;

export const CREATE_USER_PRESET_BLOBS_TABLE = `
  CREATE TABLE IF NOT EXISTS user_preset_blobs (
    content_hash TEXT PRIMARY KEY,
    byte_length INTEGER NOT NULL,
    media_type TEXT NOT NULL,
    relative_path TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
`;
