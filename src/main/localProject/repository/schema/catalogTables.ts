/**
 * Schema text for the list of projects and the attempts to publish them. Other tables hang on a
 * catalog row in different ways: agent runs are deleted with it, whereas publication attempts and
 * local chats block its deletion while they exist. The index of active attempts counts every state
 * except 'finalized' and 'cancelled' as active, so a new final state, or the spelling 'canceled',
 * would keep a project from starting another attempt. Projects never opened have a null opened_at
 * and come last in descending order.
 */
export const CREATE_LOCAL_PROJECT_CATALOG_TABLE = `
  CREATE TABLE IF NOT EXISTS local_project_catalog (
    project_id TEXT PRIMARY KEY,
    lifecycle TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    owner_user_id TEXT,
    remote_revision INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    opened_at INTEGER,
    archived_at INTEGER,
    pending_remote_delete INTEGER NOT NULL DEFAULT 0,
    remote_delete_completed_at INTEGER,
    archived_from_lifecycle TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_local_project_catalog_lifecycle_updated
    ON local_project_catalog (lifecycle, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_local_project_catalog_opened ON local_project_catalog (opened_at DESC);
`;

/** The unique index gives a project at most one active attempt, whatever the code above it does. */
export const CREATE_PUBLICATION_ATTEMPTS_TABLE = `
  CREATE TABLE IF NOT EXISTS publication_attempts (
    attempt_id TEXT NOT NULL,
    project_id TEXT NOT NULL REFERENCES local_project_catalog (project_id),
    state TEXT NOT NULL,
    fenced_working_generation INTEGER NOT NULL,
    fenced_local_sequence INTEGER NOT NULL,
    fenced_snapshot_json TEXT NOT NULL,
    required_asset_ids_json TEXT NOT NULL,
    remote_revision INTEGER,
    retry_count INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    next_retry_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    finalized_at INTEGER,
    cancelled_at INTEGER,
    PRIMARY KEY (project_id, attempt_id)
  );
  CREATE INDEX IF NOT EXISTS idx_publication_attempts_project_state ON publication_attempts (project_id, state);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_publication_attempts_active_attempt
    ON publication_attempts (project_id) WHERE state NOT IN ('finalized', 'cancelled');
`;
