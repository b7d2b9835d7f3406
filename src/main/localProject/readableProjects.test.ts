/*
 * Damages copies of a real database in chosen places and checks what can be saved from them. One
 * helper builds the songs and returns a function that copies the file, damages the copy, saves
 * what is readable and opens the result with the ordinary repository. The tests differ only in the
 * damage and in how much must survive it.
 */
import { closeSync, copyFileSync, openSync, statSync, writeSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { saveReadableProjects } from "./readableProjects.ts";
import { SqliteLocalProjectRepository } from "./sqliteLocalProjectRepository.ts";
import { temporaryDirectory } from "./testing/openTestStore.ts";

/**
 * Has to match the page size of the database file, since pages are counted and overwritten by it.
 */
const PAGE = 4096;
const SONGS = 8;
const TRACKS = ["One", "Two", "Three", "Four"];

async function songs() {
  const folder = temporaryDirectory();
  const path = join(folder, "ravo-local.db");
  const repository = new SqliteLocalProjectRepository(path);
  for (let song = 0; song < SONGS; song += 1) {
    const { catalog } = await repository.createLocalProject({ name: `Song ${song}` });
    for (const name of TRACKS) {
      // About 4500 characters, so the text of a single track is already larger than a page and the
      // songs spread over many of them.
      const track = { name, ravoscript: "N: C4 @1:1 → 1\n".repeat(300) };
      const ops = [{ type: "track.create" as const, track }];
      await repository.applyLocalMutation({ projectId: catalog.projectId, clientOpId: `${song} ${name}`, ops });
    }
  }
  // A deleted project must turn up neither among the saved names nor among the lost ones.
  const { catalog } = await repository.createLocalProject({ name: "Deleted" });
  await repository.archiveLocalProject(catalog.projectId);
  const rows = allRows(repository.store.db);
  // Closed before the file is measured and copied, so that no edits are left behind in a
  // write-ahead log.
  repository.close();
  const damaged = join(folder, "damaged.db");
  return {
    rows,
    pages: statSync(path).size / PAGE,
    /** Everything that the studio finds in a copy to which this was done. */
    async saveAfter(damage: (path: string) => void) {
      // Each call starts from the intact file, so damage doesn't add up from one round to the
      // next.
      copyFileSync(path, damaged);
      damage(damaged);
      const target = join(folder, "saved.db");
      const result = saveReadableProjects([damaged], target);
      const saved = new SqliteLocalProjectRepository(target);
      try {
        expect(saved.store.db.pragma("integrity_check", { simple: true })).toBe("ok");
        const projects = await saved.listCatalogProjects();
        const states = await Promise.all(projects.map(({ projectId }) => saved.getProjectState(projectId)));
        return { ...result, rows: allRows(saved.store.db), states };
      } finally {
        saved.close();
      }
    },
  };
}

const overwrite =
  (...pages: number[]) =>
  (path: string): void => {
    // "r+" writes in place; "w" would cut the file to nothing first. Pages are counted from 0
    // here.
    const file = openSync(path, "r+");
    for (const page of pages) writeSync(file, Buffer.alloc(PAGE, 0x5a), 0, PAGE, page * PAGE);
    closeSync(file);
  };

const allRows = (db: Database.Database) =>
  Object.fromEntries(
    db
      .prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
      .pluck()
      .all()
      .map((table) => [table, db.prepare(`SELECT * FROM ${table}`).all()]),
  );

it("saves everything when only the first page is lost, which says where the rest is", async () => {
  const { rows, saveAfter } = await songs();
  // The first page holds the start of the schema table. The rows must come back equal in every
  // table, the deleted project's included.
  const saved = await saveAfter(overwrite(0));
  expect(saved.saved).toHaveLength(SONGS);
  expect(saved.rows).toEqual(rows);
});

it("saves whole projects or none, wherever the file is damaged", async () => {
  const { pages, saveAfter } = await songs();
  let saves = 0;
  // Moves through the file in steps of a twentieth and ruins two neighbouring pages each time.
  // With 400 pages the step is 20, and pages 40 to 380 make 18 rounds.
  for (let page = 40; page < pages; page += Math.floor(pages / 20)) {
    const { saved, lost, states } = await saveAfter(overwrite(page, page + 1));
    // Saved and lost together give each song exactly once, so none is forgotten or named twice.
    expect([...saved, ...lost].sort()).toEqual(Array.from({ length: SONGS }, (_, song) => `Song ${song}`));
    expect(states).toHaveLength(saved.length);
    for (const state of states) {
      const names = state?.workingSnapshot.tracks.map(({ name }) => name);
      // The last edit may be lost together with the snapshot that had it.
      expect([TRACKS, TRACKS.slice(0, -1)]).toContainEqual(names);
    }
    saves += saved.length;
  }
  // Without this, a run that lost every project would pass too. In the example of 18 rounds, 144
  // saves are possible and more than 120 are asked for.
  expect(saves).toBeGreaterThan(15 * SONGS);
});

it("makes a lost snapshot anew with the edits that still wait, also when those of another project are damaged", async () => {
  const { saveAfter } = await songs();
  const { states } = await saveAfter((path) => {
    const db = new Database(path);
    // A lone brace can't be parsed as JSON. Song 0 loses its working snapshot and has to go on
    // from the confirmed one with its waiting edits; Song 1 loses the operations of its last edit,
    // but its working snapshot still has all four tracks.
    db.exec(`
      UPDATE project_state SET working_snapshot_json = '{' WHERE working_snapshot_json LIKE '%"Song 0"%';
      UPDATE project_operation_log SET ops_json = '{' WHERE client_op_id = '1 Four'`);
    db.close();
  });
  expect(states).toHaveLength(SONGS);
  for (const state of states) expect(state?.workingSnapshot.tracks.map(({ name }) => name)).toEqual(TRACKS);
});
