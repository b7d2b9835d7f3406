import { rmSync } from "node:fs";
import Database from "better-sqlite3";
import { columnsOf, type Row, readableRows, readDamaged, tryTo } from "./damagedDatabase.ts";
import { close, openStore } from "./repository/openStore.ts";
import { isLocalFirstLifecycle } from "./repository/projects/projectLifecycle.ts";
import type { CatalogRow } from "./repository/records/catalogEntry.ts";
import type { ProjectStateRow } from "./repository/records/projectState.ts";
import { parseStoredSnapshot } from "./repository/records/storedSnapshot.ts";
import { CREATE_TABLES } from "./repository/schema.ts";
import { inTransaction } from "./repository/statement.ts";

export interface ReadableProjects {
  /** By name. */
  readonly saved: readonly string[];
  /** Those that no hosted service has either. */
  readonly lost: readonly string[];
  /** How many of those that are saved come from the first file. */
  readonly fromFirst: number;
}

/** By project. One that the user has deleted has no name to tell; of one that isn't whole only the name is known. */
type Found = Map<string, { readonly name: string | null; readonly isWhole: boolean }>;

/**
 * Writes a new database with all projects that can be read whole in damaged ones. Of a project that is in several files, the
 * first one's counts.
 */
export function saveReadableProjects(damaged: readonly string[], target: string): ReadableProjects {
  removeDatabase(target);
  const found: Found = new Map();
  const namesOf = (wanted: boolean) =>
    [...found.values()].flatMap(({ name, isWhole }) => (isWhole === wanted ? (name ?? []) : []));
  const counts: number[] = [];
  const db = new Database(target);
  try {
    db.pragma("foreign_keys = OFF");
    for (const path of damaged) {
      readDamaged(path, (source) => inTransaction({ db }, () => takeOver(source, db, found)));
      counts.push(namesOf(true).length);
    }
    removeStrays(db);
  } finally {
    db.close();
  }
  close(openStore(target));
  return { saved: namesOf(true), lost: namesOf(false), fromFirst: counts[0] ?? 0 };
}

export function removeDatabase(path: string): void {
  for (const ending of ["", "-wal", "-shm"]) rmSync(`${path}${ending}`, { force: true });
}

function takeOver(source: Database.Database, target: Database.Database, found: Found): void {
  // With the tables of its own age, so that they are brought up to date as always.
  const tables = [...readableRows(source, "sqlite_schema")].map(({ sql }) => sql as string | null);
  for (const sql of [...tables, ...CREATE_TABLES]) tryTo(() => sql && target.exec(sql));

  /** Of each project, whether it has the working snapshot that the user left. */
  const taken = new Map<unknown, boolean>();
  const insertState = inserter(source, target, "project_state");
  for (const row of readableRows(source, "project_state") as Generator<Row & ProjectStateRow>) {
    const { project_id: id } = row;
    const state = found.get(id)?.isWhole ? undefined : wholeState(row);
    if (!state || !insertState(state)) continue;
    taken.set(id, state.working_snapshot_json === row.working_snapshot_json);
    found.set(id, { name: snapshotOf(id, state.working_snapshot_json)!.project.name, isWhole: true });
  }

  let hasWholeLog = true;
  for (const table of tableNames(target)) {
    if (table === "project_state") continue;
    const insert = inserter(source, target, table);
    const onFault = () => {
      if (table === "project_operation_log") hasWholeLog = false;
    };
    for (const row of readableRows(source, table, onFault)) {
      if (table === "local_project_catalog") noteName(row as Row & CatalogRow, found);
      if (!("project_id" in row) || taken.has(row.project_id)) insert(row);
    }
  }
  for (const [id, isAsLeft] of taken) {
    completeProject(target, id as string, found.get(id as string)!.name, isAsLeft && !hasWholeLog);
  }
}

/** Of the two snapshots one is enough: the entries that wait lead from the confirmed one to the other. */
function wholeState(row: Row & ProjectStateRow): (Row & ProjectStateRow) | undefined {
  const { project_id: id, confirmed_snapshot_json: confirmed, working_snapshot_json: working } = row;
  const hasConfirmed = snapshotOf(id, confirmed) !== undefined;
  if (snapshotOf(id, working) === undefined) {
    return hasConfirmed ? { ...row, working_snapshot_json: confirmed, replay_basis: "confirmed" } : undefined;
  }
  if (hasConfirmed) return row;
  // What the hosted service has confirmed can't be made up, and comes from there.
  if (row.confirmed_revision > 0) return undefined;
  return { ...row, confirmed_snapshot_json: working, replay_basis: "stored_snapshot" };
}

function snapshotOf(projectId: string, json: string | Buffer | null) {
  const snapshot = tryTo(() => parseStoredSnapshot(json!));
  return snapshot?.projectId === projectId ? snapshot : undefined;
}

function noteName({ project_id: id, lifecycle, name }: CatalogRow, found: Found): void {
  const known = found.get(id);
  if (known && lifecycle === "archived") found.set(id, { ...known, name: null });
  if (!known && isLocalFirstLifecycle(lifecycle)) found.set(id, { name, isWhole: false });
}

function completeProject(db: Database.Database, id: string, name: string | null, standsForItself: boolean): void {
  db.prepare(
    `INSERT OR IGNORE INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at)
     SELECT project_id, CASE confirmed_revision WHEN 0 THEN 'local_only' ELSE 'cloud_backed' END, ?, updated_at, updated_at
     FROM project_state WHERE project_id = ?`,
  ).run(name, id);
  if (!standsForItself || !columnsOf(db, "project_state").includes("replay_basis")) return;
  // The snapshot has what the lost entries did.
  db.prepare("UPDATE project_state SET replay_basis = 'stored_snapshot' WHERE project_id = ?").run(id);
}

/** Answers whether the row could be taken: what it must have may be damaged. */
function inserter(source: Database.Database, target: Database.Database, table: string): (row: Row) => boolean {
  const known = columnsOf(target, table);
  const columns = columnsOf(source, table).filter((column) => known.includes(column));
  if (columns.length === 0) return () => false;
  const places = columns.map((column) => `@${column}`).join(", ");
  const insert = target.prepare(`INSERT OR IGNORE INTO ${table} (${columns.join(", ")}) VALUES (${places})`);
  return (row) => insert.run(row).changes > 0;
}

const tableNames = (db: Database.Database): string[] =>
  db
    .prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .pluck()
    .all();

/** Rows whose owner is lost, which would keep later changes from being written. */
function removeStrays(db: Database.Database): void {
  for (;;) {
    const strays = db.pragma("foreign_key_check") as { table: string; rowid: number }[];
    if (strays.length === 0) return;
    for (const { table, rowid } of strays) db.prepare(`DELETE FROM ${table} WHERE rowid = ?`).run(rowid);
  }
}
