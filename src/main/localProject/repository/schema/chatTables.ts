/**
 * Schema text for chats: a queue of commands, the chats with their messages and activity, and the
 * attachments. The queue's three partial indexes allow one pending command of each type for a
 * chat, so a second rename must change the waiting row instead of adding one. Rows in other states
 * don't count, but setting one back to 'pending' fails if a newer one of its type waits already.
 * These indexes go by chat_id alone, across projects.
 */
export const CREATE_CHAT_COMMAND_OUTBOX_TABLE = `
  CREATE TABLE IF NOT EXISTS chat_command_outbox (
    command_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    command_type TEXT NOT NULL,
    payload_json TEXT NOT NULL,
    state TEXT NOT NULL DEFAULT 'pending',
    attempt_count INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_chat_command_outbox_project_state ON chat_command_outbox (project_id, state);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_chat_command_outbox_pending_rename
    ON chat_command_outbox (chat_id) WHERE command_type = 'rename' AND state = 'pending';
  CREATE UNIQUE INDEX IF NOT EXISTS idx_chat_command_outbox_pending_pin
    ON chat_command_outbox (chat_id) WHERE command_type = 'pin' AND state = 'pending';
  CREATE UNIQUE INDEX IF NOT EXISTS idx_chat_command_outbox_pending_delete
    ON chat_command_outbox (chat_id) WHERE command_type = 'delete' AND state = 'pending';
`;

/**
 * The catalog row must exist before the chat. Deleting a chat takes its messages by cascade and
 * its activity by trigger. INSERT OR REPLACE would delete the old row first and so lose the
 * messages; an update of an existing chat has to be an upsert or UPDATE.
 */
export const CREATE_LOCAL_CHATS_TABLE = `
  CREATE TABLE IF NOT EXISTS local_chats (
    chat_id TEXT NOT NULL,
    project_id TEXT NOT NULL REFERENCES local_project_catalog (project_id),
    user_id TEXT NOT NULL,
    title TEXT,
    metadata_json TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, chat_id)
  );
  CREATE INDEX IF NOT EXISTS idx_local_chats_project_updated ON local_chats (project_id, updated_at DESC);
`;

/**
 * One row holds all messages of a chat as a single JSON value, so changing one message means
 * writing the whole value again. The chat's own row has to be there first.
 */
export const CREATE_LOCAL_CHAT_MESSAGES_TABLE = `
  CREATE TABLE IF NOT EXISTS local_chat_messages (
    project_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    messages_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, chat_id),
    FOREIGN KEY (project_id, chat_id) REFERENCES local_chats (project_id, chat_id) ON DELETE CASCADE
  );
`;

/** Chats of the hosted service have activity too but no row here, so triggers clean up in place of foreign keys. */
export const CREATE_LOCAL_CHAT_ACTIVITY_TABLE = `
  CREATE TABLE IF NOT EXISTS local_chat_activity (
    project_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    last_user_message_id TEXT,
    last_user_message_at INTEGER,
    last_user_message_snippet TEXT,
    last_viewed_at INTEGER,
    PRIMARY KEY (project_id, chat_id)
  );
  CREATE TRIGGER IF NOT EXISTS local_chat_activity_delete_chat AFTER DELETE ON local_chats BEGIN
    DELETE FROM local_chat_activity WHERE project_id = OLD.project_id AND chat_id = OLD.chat_id;
  END;
  CREATE TRIGGER IF NOT EXISTS local_chat_activity_delete_project AFTER DELETE ON local_project_catalog BEGIN
    DELETE FROM local_chat_activity WHERE project_id = OLD.project_id;
  END;
`;

/**
 * The asset row must be written before the attachment and can't be deleted while one refers to it.
 * Nothing ties chat_id to a chat's row, so deleting a chat leaves its attachments here.
 */
export const CREATE_CHAT_ATTACHMENTS_TABLE = `
  CREATE TABLE IF NOT EXISTS chat_attachments (
    project_id TEXT NOT NULL,
    attachment_id TEXT NOT NULL,
    asset_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    state TEXT NOT NULL,
    draft_expires_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (project_id, attachment_id),
    FOREIGN KEY (project_id, asset_id) REFERENCES project_assets (project_id, asset_id)
  );
  CREATE INDEX IF NOT EXISTS idx_chat_attachments_chat ON chat_attachments (project_id, chat_id);
  CREATE INDEX IF NOT EXISTS idx_chat_attachments_asset ON chat_attachments (project_id, asset_id);
`;
