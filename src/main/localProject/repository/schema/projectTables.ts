// What a project is: its state, the log of its operations and the queue that sends them.

export const CREATE_SCHEMA_META_TABLE = `
  CREATE TABLE IF NOT EXISTS schema_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
`;

/**
 * Each project has one row with two snapshots: the confirmed one goes with confirmed_revision, the
 * working one with working_generation. Neither may be null, so the first insert has to supply
 * both. Rows written without a replay_basis get 'confirmed'.
 */
export const CREATE_PROJECT_STATE_TABLE = `
  CREATE TABLE IF NOT EXISTS project_state (
    project_id TEXT PRIMARY KEY,
    confirmed_revision INTEGER NOT NULL,
    confirmed_snapshot_json TEXT NOT NULL,
    working_snapshot_json TEXT NOT NULL,
    working_generation INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    replay_basis TEXT NOT NULL DEFAULT 'confirmed'
  );
  CREATE INDEX IF NOT EXISTS idx_project_state_updated ON project_state (updated_at);
`;

/**
 * Within a project, local_sequence, a set remote_revision and a set client_op_id each occur once;
 * entries without the latter two are left out of those indexes. If an entry already holds revision
 * 7, taking in another one at 7 fails. `cameWithSnapshot` depends on accepted revisions being
 * recorded here: it takes a revision without a row as one that came with a whole snapshot.
 */
export const CREATE_PROJECT_OPERATION_LOG_TABLE = `
  CREATE TABLE IF NOT EXISTS project_operation_log (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    local_sequence INTEGER NOT NULL,
    client_op_id TEXT,
    base_revision INTEGER NOT NULL,
    remote_revision INTEGER,
    source TEXT NOT NULL,
    status TEXT NOT NULL,
    ops_json TEXT NOT NULL,
    metadata_json TEXT,
    created_at INTEGER NOT NULL,
    operation_time INTEGER NOT NULL,
    confirmed_at INTEGER,
    UNIQUE (project_id, local_sequence)
  );
  CREATE INDEX IF NOT EXISTS idx_project_operation_log_project_sequence
    ON project_operation_log (project_id, local_sequence);
  CREATE INDEX IF NOT EXISTS idx_project_operation_log_project_created
    ON project_operation_log (project_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_project_operation_log_project_status_sequence
    ON project_operation_log (project_id, status, local_sequence);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_project_operation_log_remote_revision
    ON project_operation_log (project_id, remote_revision) WHERE remote_revision IS NOT NULL;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_project_operation_log_client_op
    ON project_operation_log (project_id, client_op_id) WHERE client_op_id IS NOT NULL;
`;

/**
 * Several keys may lead to the same entry, which the single client_op_id column of the log can't
 * express, but a key leads to only one entry in its project. The entry must exist first, hence the
 * order in `insertSettledEntry`; deleting it deletes its keys.
 */
export const CREATE_CLIENT_OPERATION_KEYS_TABLE = `
  CREATE TABLE IF NOT EXISTS client_operation_keys (
    project_id TEXT NOT NULL,
    client_op_id TEXT NOT NULL,
    operation_id TEXT NOT NULL REFERENCES project_operation_log (id) ON DELETE CASCADE,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, client_op_id)
  );
  CREATE INDEX IF NOT EXISTS idx_client_operation_keys_operation ON client_operation_keys (operation_id);
`;

/**
 * An entry is queued at most once, and the log can't lose it while its row is here, since this
 * reference doesn't cascade. `markOwnOperationConfirmed` removes the row when the entry is
 * confirmed. The index on coalesce_key isn't unique: the table itself accepts two rows with the
 * same key.
 */
export const CREATE_SYNC_OUTBOX_TABLE = `
  CREATE TABLE IF NOT EXISTS sync_outbox (
    operation_id TEXT PRIMARY KEY REFERENCES project_operation_log (id),
    project_id TEXT NOT NULL,
    state TEXT NOT NULL,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    max_attempts INTEGER NOT NULL DEFAULT 8,
    next_attempt_at INTEGER,
    last_error TEXT,
    coalesce_key TEXT,
    ack_context_json TEXT,
    tombstone_json TEXT,
    created_at INTEGER NOT NULL,
    claimed_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_sync_outbox_project_state_created ON sync_outbox (project_id, state, created_at);
  CREATE INDEX IF NOT EXISTS idx_sync_outbox_coalesce ON sync_outbox (project_id, coalesce_key, state);
`;

/**
 * With project_id as the key, a project has one conflict at a time, and a further one must replace
 * or update the row. The operation ids are inside JSON, so the database doesn't check that their
 * entries still exist.
 */
export const CREATE_PROJECT_CONFLICTS_TABLE = `
  CREATE TABLE IF NOT EXISTS project_conflicts (
    project_id TEXT PRIMARY KEY,
    context_json TEXT NOT NULL,
    affected_operation_ids_json TEXT NOT NULL
  );
`;

/** The assets that an operation needs on the hosted service before it may be sent. */
export const CREATE_OPERATION_ASSET_DEPENDENCIES_TABLE = `
  CREATE TABLE IF NOT EXISTS operation_asset_dependencies (
    operation_id TEXT NOT NULL REFERENCES project_operation_log (id) ON DELETE CASCADE,
    project_id TEXT NOT NULL,
    asset_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (operation_id, asset_id),
    FOREIGN KEY (project_id, asset_id) REFERENCES project_assets (project_id, asset_id)
  );
  CREATE INDEX IF NOT EXISTS idx_operation_asset_dependencies_asset
    ON operation_asset_dependencies (project_id, asset_id);
`;
