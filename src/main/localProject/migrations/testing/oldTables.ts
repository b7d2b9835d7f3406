/** The tables as a program of version 13 made them, without those that came later. */
export const OLD_TABLES = `
  CREATE TABLE schema_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE project_state (
    project_id TEXT PRIMARY KEY,
    confirmed_revision INTEGER NOT NULL,
    confirmed_snapshot_json TEXT NOT NULL,
    working_snapshot_json TEXT NOT NULL,
    working_generation INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE project_operation_log (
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
    confirmed_at INTEGER,
    UNIQUE (project_id, local_sequence)
  );
  CREATE INDEX idx_project_operation_log_project_status ON project_operation_log (project_id, status);
  CREATE TABLE sync_outbox (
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
    created_at INTEGER NOT NULL
  );
  CREATE TABLE project_conflicts (
    project_id TEXT PRIMARY KEY,
    context_json TEXT NOT NULL,
    affected_operation_ids_json TEXT NOT NULL
  );
  CREATE TABLE project_assets (
    asset_id TEXT NOT NULL,
    project_id TEXT NOT NULL,
    content_hash TEXT,
    byte_length INTEGER NOT NULL,
    media_type TEXT,
    duration_seconds REAL,
    channels INTEGER,
    sample_rate INTEGER,
    storage_mode TEXT NOT NULL,
    local_relative_path TEXT,
    external_source_path TEXT,
    remote_storage_key TEXT,
    local_state TEXT NOT NULL,
    remote_state TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, asset_id)
  );
  CREATE TABLE local_project_catalog (
    project_id TEXT PRIMARY KEY,
    lifecycle TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    owner_user_id TEXT,
    remote_revision INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    opened_at INTEGER,
    archived_at INTEGER
  );
  CREATE TABLE publication_attempts (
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
  CREATE TABLE local_chats (
    chat_id TEXT NOT NULL,
    project_id TEXT NOT NULL REFERENCES local_project_catalog (project_id),
    user_id TEXT NOT NULL,
    title TEXT,
    metadata_json TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, chat_id)
  );
  CREATE TABLE local_chat_messages (
    project_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    messages_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, chat_id),
    FOREIGN KEY (project_id, chat_id) REFERENCES local_chats (project_id, chat_id) ON DELETE CASCADE
  );
  CREATE TABLE agent_runs (
    run_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES local_project_catalog (project_id) ON DELETE CASCADE,
    chat_id TEXT NOT NULL,
    user_message_id TEXT NOT NULL,
    assistant_message_id TEXT,
    lifecycle TEXT NOT NULL,
    starting_project_revision INTEGER,
    ending_project_revision INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    terminal_at INTEGER
  );
`;
