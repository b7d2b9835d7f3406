import { closeSync, openSync, readdirSync, readSync, renameSync, statSync } from "node:fs";
import { basename, dirname } from "node:path";
import Database from "better-sqlite3";

const TABLES = `
  CREATE TABLE IF NOT EXISTS users (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS profiles (
    id TEXT PRIMARY KEY REFERENCES users ON DELETE CASCADE,
    full_name TEXT,
    avatar_url TEXT
  ) STRICT;
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    created_at INTEGER NOT NULL
  ) STRICT;
  -- Only hashes: who reads this file can't sign in with it.
  CREATE TABLE IF NOT EXISTS session_tokens (
    hash TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('access', 'refresh')),
    predecessor TEXT,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS tokens_of_session ON session_tokens (session_id);

  CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    visibility TEXT NOT NULL CHECK (visibility IN ('staging', 'visible')),
    revision INTEGER NOT NULL,
    /* The project's record in its snapshot. */
    record TEXT NOT NULL,
    layout TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  -- The rows' order is that of the snapshot's lists.
  CREATE TABLE IF NOT EXISTS entities (
    place INTEGER PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('track', 'clip', 'lane')),
    id TEXT NOT NULL,
    record TEXT NOT NULL,
    UNIQUE (project_id, kind, id)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS events (
    project_id TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
    revision INTEGER NOT NULL,
    client_op_id TEXT NOT NULL,
    event TEXT NOT NULL,
    PRIMARY KEY (project_id, revision),
    UNIQUE (project_id, client_op_id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS publications (
    project_id TEXT NOT NULL,
    attempt_id TEXT NOT NULL,
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    state TEXT NOT NULL,
    blocking_reason TEXT,
    finalized_revision INTEGER,
    PRIMARY KEY (project_id, attempt_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS chats (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    project_id TEXT NOT NULL,
    title TEXT,
    metadata TEXT NOT NULL DEFAULT '{}',
    messages TEXT NOT NULL DEFAULT '[]',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS chats_of_project ON chats (project_id);
  -- Which studio's session has brought a message in.
  CREATE TABLE IF NOT EXISTS message_senders (
    chat_id TEXT NOT NULL REFERENCES chats ON DELETE CASCADE,
    message_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    PRIMARY KEY (chat_id, message_id)
  ) STRICT, WITHOUT ROWID;
  -- What the model gets of a long chat's older part: up to which message.
  CREATE TABLE IF NOT EXISTS chat_summaries (
    chat_id TEXT PRIMARY KEY REFERENCES chats ON DELETE CASCADE,
    last_id TEXT NOT NULL,
    summary TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS user_settings (
    user_id TEXT PRIMARY KEY REFERENCES users ON DELETE CASCADE,
    settings TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  -- The keys themselves are elsewhere, protected.
  CREATE TABLE IF NOT EXISTS provider_keys (
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    provider TEXT NOT NULL,
    last4 TEXT NOT NULL,
    sealed TEXT,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, provider)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS assets (
    project_id TEXT NOT NULL,
    asset_id TEXT NOT NULL,
    user_id TEXT NOT NULL REFERENCES users ON DELETE CASCADE,
    content_hash TEXT NOT NULL,
    byte_length INTEGER NOT NULL,
    /* Media type, length and origin, as the studio gave them. */
    facts TEXT NOT NULL,
    reserved_at INTEGER NOT NULL,
    uploaded_at INTEGER,
    /* Once an accepted edit or a published project has named it, it stays. */
    was_used INTEGER NOT NULL DEFAULT 0,
    /* Its studio was told when it would go. */
    was_scheduled INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (project_id, asset_id)
  ) STRICT;
`;

export type ServiceDatabase = Database.Database;

export class DataInUseError extends Error {
  override readonly name = "DataInUseError";

  constructor() {
    super("Another service works with the same data folder.");
  }
}

/** Who started the service may have a copy of them. */
export class DataDamagedError extends Error {
  override readonly name = "DataDamagedError";
}

/** Most of a damaged file is read only after it was opened. */
export const isDataDamage = (error: unknown): boolean =>
  error instanceof DataDamagedError || /^SQLITE_(CORRUPT|NOTADB)/.test((error as { code?: string }).code ?? "");

/** An emptied or lost file would become a new database, as if there had never been anything. */
function assertNotEmptied(path: string): void {
  if (path === ":memory:" || statSync(path, { throwIfNoEntry: false })?.size) return;
  const hasCopy = readdirSync(dirname(path)).some((name) => name.startsWith(`${basename(path)}.copy-`));
  if (hasCopy) throw new DataDamagedError("The service's file is empty or gone.");
}

/** Only the file's first bytes change then, which needs no room on a full disk. */
const NO_LOG = "journal_mode = MEMORY";

/**
 * A service that is killed leaves its log beside the file. SQLite takes it for that of whatever lies in the place, and would
 * write it into a backup that was put back. A file that was closed knows no log.
 */
function putForeignLogAside(path: string): void {
  const log = `${path}-wal`;
  if (!statSync(log, { throwIfNoEntry: false })?.size || !isClosed(path)) return;
  const kept = `${path}.left-${Date.now()}-wal`;
  renameSync(log, kept);
  console.warn(`Another file was put in the place of the service's. What was left of the former: "${kept}".`);
}

/** By SQLite's "write version", which says how the file is written. */
function isClosed(path: string): boolean {
  if (!statSync(path, { throwIfNoEntry: false })) return false;
  const file = openSync(path, "r");
  try {
    const version = Buffer.alloc(1);
    readSync(file, version, 0, 1, 18);
    return version[0] === 1;
  } finally {
    closeSync(file);
  }
}

/** Leaves a file without a log, so that none that is found beside it later passes for its own. */
export function closeDatabase(db: ServiceDatabase): void {
  try {
    db.pragma(NO_LOG);
  } finally {
    db.close();
  }
}

export function openDatabase(path: string): ServiceDatabase {
  assertNotEmptied(path);
  putForeignLogAside(path);
  const db = new Database(path, { timeout: 1000 });
  try {
    // The projects are also held in memory, so that a second service here would work on old ones.
    db.pragma("locking_mode = EXCLUSIVE");
    if (db.pragma("journal_mode", { simple: true }) !== "wal") db.pragma(NO_LOG);
    db.pragma("journal_mode = WAL");
    // What was accepted has to outlast a power cut too.
    db.pragma("synchronous = FULL");
    db.pragma("foreign_keys = ON");
    db.exec(TABLES);
    return db;
  } catch (error) {
    db.close();
    const { code = "" } = error as { code?: string };
    throw code.startsWith("SQLITE_BUSY") ? new DataInUseError() : error;
  }
}

const prepared = new WeakMap<ServiceDatabase, Map<string, Database.Statement<unknown[], unknown>>>();

/** Each statement is prepared once. */
export function statement<Row = unknown>(db: ServiceDatabase, sql: string): Database.Statement<unknown[], Row> {
  const statements = prepared.get(db) ?? new Map<string, Database.Statement<unknown[], unknown>>();
  prepared.set(db, statements);
  const found = statements.get(sql) ?? db.prepare<unknown[], unknown>(sql);
  statements.set(sql, found);
  return found as Database.Statement<unknown[], Row>;
}
