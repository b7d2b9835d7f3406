// What an edit of a large project takes until it is safe on the disk. The reference is a second database, which gets the
// same rows in one transaction for each edit, with nothing to work out.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectOperation } from "@corvane/project-ops";
import { applyLocalMutation } from "../localProject/repository/edits/localMutation.ts";
import { close, openStore } from "../localProject/repository/openStore.ts";
import { seedProjectState } from "../localProject/repository/projectSeed.ts";
import type { LocalProjectStore } from "../localProject/repository/store.ts";
import { largeProject } from "../localProject/testing/largeProject.ts";

const MAX_RATIO = 3;
const WARM_UP = 400;
const EDITS = 1000;

const directory = mkdtempSync(join(tmpdir(), "corvane-bench-"));
const { projectId, tracks, clips } = largeProject();
const [store, bare] = [openProject("edited.db"), openProject("bare.db")];

// In turns, so that whatever else the machine does falls on both alike.
const times = Array.from({ length: WARM_UP + EDITS }, (_, number) => {
  const start = performance.now();
  const { operation } = applyLocalMutation(store, { projectId, clientOpId: `edit ${number}`, ops: [edit(number)] });
  return { editing: performance.now() - start, writing: writeSameRows(operation.id) };
}).slice(WARM_UP);
for (const each of [store, bare]) close(each);
rmSync(directory, { recursive: true });

console.log(`an edit of a project with ${tracks.length} tracks and ${clips.length} clips, against writing its rows:`);
const ratios = [compare("median", 0.5), compare("95th percentile", 0.95)];
process.exit(Math.max(...ratios) > MAX_RATIO ? 1 : 0);

/** A project that lives on this device only: with each edit, the one before is settled. */
function openProject(name: string): LocalProjectStore {
  const opened = openStore(join(directory, name));
  opened.db
    .prepare(
      `INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at)
       VALUES (?, 'local_only', 'Song', 1, 1)`,
    )
    .run(projectId);
  seedProjectState(opened, largeProject());
  return opened;
}

/** Notes written into one clip after another, and a fader moved now and then. */
function edit(number: number): ProjectOperation {
  const track = tracks[number % tracks.length]!;
  if (number % 4 === 0) return { type: "track.update", trackId: track.id, updates: { volume: (number % 90) / 90 } };
  const clip = clips.filter(({ trackId, asset }) => trackId === track.id && !asset)[number % 20]!;
  const added = "\n@4:3 E4 → 1".repeat(1 + (number % 7));
  return { type: "clip.update", clipId: clip.id, patch: { ravoscript: clip.ravoscript + added } };
}

/** Answers how long it took. */
function writeSameRows(operationId: string): number {
  const rows = [
    ["project_operation_log", "id"],
    ["client_operation_keys", "operation_id"],
    ["sync_outbox", "operation_id"],
  ].map(([table, column]) => {
    const row = store.db.prepare(`SELECT * FROM ${table} WHERE ${column} = ?`).raw().get(operationId) as unknown[];
    const values = row.map(() => "?").join(", ");
    return { row, insert: bare.db.prepare(`INSERT INTO ${table} VALUES (${values})`) };
  });
  const state = store.db
    .prepare(
      `SELECT CAST(confirmed_snapshot_json AS BLOB), CAST(working_snapshot_json AS BLOB), working_generation, updated_at
       FROM project_state`,
    )
    .raw()
    .get() as unknown[];
  const update = bare.db.prepare(
    `UPDATE project_state SET confirmed_snapshot_json = CAST(? AS TEXT), working_snapshot_json = CAST(? AS TEXT),
       working_generation = ?, updated_at = ?`,
  );
  const settle = bare.db.prepare("UPDATE project_operation_log SET status = 'confirmed' WHERE status = 'pending'");
  const unqueue = bare.db.prepare("DELETE FROM sync_outbox");
  const start = performance.now();
  bare.db.transaction(() => {
    unqueue.run();
    settle.run();
    for (const { row, insert } of rows) insert.run(row);
    update.run(state);
  })();
  return performance.now() - start;
}

function compare(name: string, share: number): number {
  const [editing, writing] = (["editing", "writing"] as const).map((what) => {
    const sorted = times.map((time) => time[what]).sort((a, b) => a - b);
    return sorted[Math.floor(share * sorted.length)]!;
  }) as [number, number];
  const ratio = editing / writing;
  const figures = `${editing.toFixed(2)} ms, the rows alone ${writing.toFixed(2)} ms`;
  console.log(`${name}: ${figures}, ${ratio.toFixed(2)} times as long (at most ${MAX_RATIO})`);
  return ratio;
}
