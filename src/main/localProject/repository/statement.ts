import type Database from "better-sqlite3";

/** The store, or a repository on the store's connection. */
export interface Connected {
  readonly db: Database.Database;
}

const prepared = new WeakMap<Database.Database, Map<string, Database.Statement>>();

/**
 * A statement, prepared once for each connection: for many, preparing takes longer than running. Don't `iterate` one,
 * since it refuses every other use until the iteration has ended, nor set a mode such as `pluck`, which would stay set.
 */
export function statement<Row>({ db }: Connected, sql: string): Database.Statement<unknown[], Row> {
  const statements = prepared.get(db) ?? new Map<string, Database.Statement>();
  prepared.set(db, statements);
  const found = statements.get(sql) ?? db.prepare(sql);
  statements.set(sql, found);
  return found as Database.Statement<unknown[], Row>;
}

/** What is to be done once the transaction that runs on a connection has been committed. */
const afterwards = new WeakMap<Database.Database, (() => void)[]>();

/**
 * Runs the body as a whole or not at all; inside another transaction it becomes a part that can fail by itself. Every
 * transaction is started here: of another one, `afterCommit` would know no end.
 */
export function inTransaction<Result>({ db }: Connected, body: () => Result): Result {
  const deferred = afterwards.get(db) ?? [];
  afterwards.set(db, deferred);
  const known = deferred.length;
  try {
    const result = db.transaction(body)();
    if (!db.inTransaction) for (const act of deferred.splice(0)) act();
    return result;
  } catch (error) {
    deferred.length = known;
    throw error;
  }
}

/** For what is remembered beside the database: it must not outlive a transaction that fails. */
export function afterCommit({ db }: Connected, act: () => void): void {
  if (db.inTransaction) afterwards.get(db)!.push(act);
  else act();
}
