// A project is read whole when it is opened, and compared with its log. The reference is what its two snapshots cost to
// read at the least.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { close, openStore } from "../localProject/repository/openStore.ts";
import { seedProjectState } from "../localProject/repository/projectSeed.ts";
import { getProjectState } from "../localProject/repository/projectState.ts";
import { largeProject } from "../localProject/testing/largeProject.ts";
import { insertLogEntry } from "../localProject/testing/projects.ts";

const MAX_RATIO = 3;

const directory = mkdtempSync(join(tmpdir(), "corvane-bench-"));
const dbPath = join(directory, "ravo-local.db");
const { projectId, tracks, clips } = storeLargeProject();

const texts = readTexts();
// In turns and the fastest of each, since whatever else the machine does only adds to them.
const times = Array.from({ length: 60 }, () => {
  const start = performance.now();
  for (const text of texts) JSON.parse(text);
  const parsed = performance.now();
  const store = openStore(dbPath);
  getProjectState(store, projectId);
  const opened = performance.now();
  store.db.close();
  return { parsing: parsed - start, opening: opened - parsed };
});
const parsing = Math.min(...times.map((time) => time.parsing));
const opening = Math.min(...times.map((time) => time.opening));
rmSync(directory, { recursive: true });

const ratio = opening / parsing;
console.log(
  `JSON.parse of both snapshots, ${tracks.length} tracks and ${clips.length} clips: ${parsing.toFixed(2)} ms`,
);
console.log(`opening the project: ${opening.toFixed(2)} ms, ${ratio.toFixed(2)} times as long (at most ${MAX_RATIO})`);
process.exit(ratio > MAX_RATIO ? 1 : 0);

/** With one edit that is still pending, as a project usually has. */
function storeLargeProject() {
  const project = largeProject();
  const store = openStore(dbPath);
  seedProjectState(store, project);
  const clipId = project.clips[1000]!.id;
  insertLogEntry(store, { ops: [{ type: "clip.update", clipId, patch: { name: "Chorus" } }] });
  getProjectState(store, project.projectId);
  close(store);
  return project;
}

function readTexts(): string[] {
  const store = openStore(dbPath);
  const query = store.db.prepare<[], string[]>(
    "SELECT confirmed_snapshot_json, working_snapshot_json FROM project_state",
  );
  const texts = query.raw().get();
  close(store);
  return texts ?? [];
}
