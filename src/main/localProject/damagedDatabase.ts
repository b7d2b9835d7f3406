import { closeSync, copyFileSync, existsSync, openSync, readSync, rmSync, writeSync } from "node:fs";
import Database from "better-sqlite3";
import { close, openStore } from "./repository/openStore.ts";

// SQLite reads everything in a damaged file that the damage doesn't touch, if it is asked row by row.

export type Row = Readonly<Record<string, unknown>>;

/** Works on a copy of the file, which is left as it is. Undefined when nothing in it is a projects' database. */
export function readDamaged<Result>(path: string, read: (db: Database.Database) => Result): Result | undefined {
  const copy = `${path}.reading`;
  try {
    copyFileSync(path, copy);
    if (existsSync(`${path}-wal`)) copyFileSync(`${path}-wal`, `${copy}-wal`);
    for (const repair of [() => {}, () => replaceTableOfContents(copy)]) {
      repair();
      const db = new Database(copy);
      try {
        // Without these it refuses a file that is too short, and all tables when one isn't described well.
        db.unsafeMode(true);
        db.pragma("writable_schema = ON");
        if (hasTable(db, "project_state")) return read(db);
      } finally {
        db.close();
      }
    }
    return undefined;
  } finally {
    for (const ending of ["", "-wal", "-shm"]) rmSync(`${copy}${ending}`, { force: true });
  }
}

function hasTable(db: Database.Database, name: string): boolean {
  try {
    db.prepare(`SELECT rowid FROM ${name} LIMIT 1`).get();
    return true;
  } catch {
    return false;
  }
}

/**
 * The file's first page says where each table begins. Where it is lost, that of a new database mostly says the same: the
 * tables are made in the same order. What then stands elsewhere isn't taken for a project.
 */
function replaceTableOfContents(path: string): void {
  const fresh = `${path}-new`;
  try {
    const store = openStore(fresh);
    const pageSize = store.db.pragma("page_size", { simple: true }) as number;
    const pages = store.db.prepare<[], number>("SELECT pageno FROM dbstat WHERE name = 'sqlite_schema'").pluck().all();
    close(store);
    const [from, to] = [openSync(fresh, "r"), openSync(path, "r+")];
    const page = Buffer.alloc(pageSize);
    for (const number of pages) {
      const start = (number - 1) * pageSize;
      readSync(from, page, 0, pageSize, start);
      // The number of pages, which holds only if the two counts of changes are the same.
      if (number === 1) page.writeUInt32BE(page.readUInt32BE(24) + 1, 92);
      writeSync(to, page, 0, pageSize, start);
    }
    for (const file of [from, to]) closeSync(file);
  } finally {
    for (const ending of ["", "-wal", "-shm"]) rmSync(`${fresh}${ending}`, { force: true });
  }
}

/** All rows of a table that can be reached, with null for what is damaged in them. `onFault` hears that something is missing. */
export function* readableRows(db: Database.Database, table: string, onFault: () => void = () => {}): Generator<Row> {
  const columns = columnsOf(db, table);
  if (columns.length === 0) return;
  const wholeRow = db.prepare<[number], Row>(`SELECT * FROM ${table} WHERE rowid = ?`);
  const values = columns.map((column) => {
    const value = db.prepare<[number], unknown>(`SELECT ${column} FROM ${table} WHERE rowid = ?`).pluck();
    return (id: number) => [column, tryTo(() => value.get(id)) ?? null];
  });
  for (const id of rowIds(db, table, onFault)) {
    const whole = tryTo(() => wholeRow.get(id));
    const row: Row = whole ?? Object.fromEntries(values.map((read) => read(id)));
    const broken = Object.keys(row).filter((column) => column.endsWith("_json") && !isJson(row[column]));
    if (!whole || broken.length > 0) onFault();
    yield { ...row, ...Object.fromEntries(broken.map((column) => [column, null])) };
  }
}

/** From both ends of the table, and by its index, which stands elsewhere. */
function rowIds(db: Database.Database, table: string, onFault: () => void): Set<number> {
  const ids = new Set<number>();
  for (const way of ["NOT INDEXED ORDER BY rowid", "NOT INDEXED ORDER BY rowid DESC", ""]) {
    try {
      for (const id of db.prepare<[], number>(`SELECT rowid FROM ${table} ${way}`).pluck().iterate()) ids.add(id);
      break;
    } catch {
      onFault();
    }
  }
  return ids;
}

export const columnsOf = (db: Database.Database, table: string): string[] =>
  (db.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name);

const isJson = (value: unknown): boolean =>
  value === null || (tryTo(() => JSON.parse(value as string) !== undefined) ?? false);

export function tryTo<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
