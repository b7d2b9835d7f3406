/**
 * Schema text for the record of agent runs, in three levels: a run belongs to a catalog project, a
 * step to a run, and an operation to a step. Deleting the project or the run takes everything
 * below it along, provided that foreign keys are enforced on the connection. Steps and operations
 * also refer to each other, which fixes the order of writing: first the step with a null
 * operation_id, then the operation, then the step's link to it. IF NOT EXISTS lets the text run
 * again, but a table that is there already keeps its old columns and checks.
 */
export const CREATE_AGENT_RUNS_TABLE = `
  CREATE TABLE IF NOT EXISTS agent_runs (
    run_id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES local_project_catalog (project_id) ON DELETE CASCADE,
    chat_id TEXT NOT NULL,
    user_message_id TEXT NOT NULL,
    assistant_message_id TEXT,
    lifecycle TEXT NOT NULL CHECK (lifecycle IN ('running', 'completed', 'failed', 'canceled', 'interrupted')),
    starting_working_generation INTEGER,
    ending_working_generation INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    terminal_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_agent_runs_project_created ON agent_runs (project_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_agent_runs_nonterminal
    ON agent_runs (project_id, created_at ASC) WHERE lifecycle = 'running';
  CREATE INDEX IF NOT EXISTS idx_agent_runs_chat_created ON agent_runs (project_id, chat_id, created_at DESC);
`;

/** Names the operations table before it exists: such references are looked up when rows are written. */
export const CREATE_AGENT_RUN_STEPS_TABLE = `
  CREATE TABLE IF NOT EXISTS agent_run_steps (
    step_id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES agent_runs (run_id) ON DELETE CASCADE,
    ordinal INTEGER NOT NULL,
    attempt INTEGER NOT NULL,
    lifecycle TEXT NOT NULL CHECK (lifecycle IN (
      'pending', 'running', 'awaiting_confirmation', 'succeeded', 'failed', 'canceled', 'interrupted', 'conflict'
    )),
    tool_name TEXT NOT NULL,
    mutation_action TEXT,
    input_working_generation INTEGER,
    output_working_generation INTEGER,
    affected_entity_references_json TEXT NOT NULL,
    summary TEXT,
    operation_id TEXT,
    settlement_state TEXT NOT NULL CHECK (settlement_state IN ('pending', 'attached', 'retryable_failure')),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    terminal_at INTEGER,
    FOREIGN KEY (operation_id, run_id, step_id) REFERENCES agent_run_operations (operation_id, run_id, step_id),
    UNIQUE (run_id, step_id),
    UNIQUE (run_id, ordinal, attempt)
  );
  CREATE INDEX IF NOT EXISTS idx_agent_run_steps_run_ordinal ON agent_run_steps (run_id, ordinal, attempt);
`;

/**
 * A step has at most one operation, so another try needs a step row of its own with a higher
 * attempt. The two checks tie confirmation to progress: with confirmation_required = 1 and
 * confirmation_state 'pending', lifecycle may be 'prepared', but an update to 'committed' fails
 * until the state is 'approved'. The unique triple looks redundant beside the primary key, yet
 * SQLite needs it as the target of the three-column reference in the steps table. An idempotency
 * key is unique only within its run.
 */
export const CREATE_AGENT_RUN_OPERATIONS_TABLE = `
  CREATE TABLE IF NOT EXISTS agent_run_operations (
    operation_id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES agent_runs (run_id) ON DELETE CASCADE,
    step_id TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    operations_json TEXT NOT NULL,
    payload_fingerprint TEXT NOT NULL,
    receipt_reference TEXT,
    confirmation_required INTEGER NOT NULL CHECK (confirmation_required IN (0, 1)),
    confirmation_state TEXT NOT NULL CHECK (confirmation_state IN (
      'not_required', 'pending', 'approved', 'rejected', 'canceled'
    )),
    lifecycle TEXT NOT NULL CHECK (lifecycle IN ('prepared', 'committed', 'rejected', 'canceled', 'reconciled')),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    terminal_at INTEGER,
    FOREIGN KEY (run_id, step_id) REFERENCES agent_run_steps (run_id, step_id) ON DELETE CASCADE,
    CHECK (
      (confirmation_required = 0 AND confirmation_state = 'not_required')
      OR (confirmation_required = 1 AND confirmation_state <> 'not_required')
    ),
    CHECK (
      confirmation_required = 0
      OR lifecycle NOT IN ('committed', 'reconciled')
      OR confirmation_state = 'approved'
    ),
    UNIQUE (operation_id, run_id, step_id),
    UNIQUE (step_id),
    UNIQUE (run_id, idempotency_key)
  );
  CREATE INDEX IF NOT EXISTS idx_agent_run_operations_run_created
    ON agent_run_operations (run_id, created_at, operation_id);
`;
