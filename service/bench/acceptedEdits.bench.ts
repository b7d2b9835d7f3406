// Accepted edits a second, over HTTP and with everything that an edit takes, against bare transactions that write as many
// bytes to the same disk.
import { join } from "node:path";
import { openDatabase, statement } from "../src/store/openDatabase.ts";
import { newClip, startBenchStudio } from "./benchStudio.ts";

const MIN_RATIO = 0.5;
const ROUNDS = 5;
const EDITS = 200;
/** So many projects are edited at once. */
const PROJECTS = 8;

const studio = await startBenchStudio();
const projects = await Promise.all(Array.from({ length: PROJECTS }, studio.createProject));
const bare = openDatabase(join(studio.dataFolder, "bare.db"));
bare.exec("CREATE TABLE written (id INTEGER PRIMARY KEY, text TEXT) STRICT");

await editAll(EDITS);
let best = { ratio: 0, edits: 0, transactions: 0 };
// In turns, so that whatever else the machine does falls on both alike.
for (let round = 0; round < ROUNDS; round++) {
  const begun = performance.now();
  const bytes = await editAll(EDITS);
  const edited = performance.now();
  writeAll(bytes, EDITS);
  const [edits, transactions] = [edited - begun, performance.now() - edited].map((ms) => (EDITS * 1000) / ms);
  if (edits / transactions > best.ratio) best = { ratio: edits / transactions, edits, transactions };
}
bare.close();
await studio.end();

const { ratio, edits, transactions } = best;
console.log(
  `${edits.toFixed(0)} accepted edits a second, ${transactions.toFixed(0)} bare transactions: ${ratio.toFixed(2)} times as many (at least ${MIN_RATIO})`,
);
process.exit(ratio < MIN_RATIO ? 1 : 0);

async function editAll(count: number): Promise<number> {
  const sizes = await Promise.all(
    projects.map(async (project) => {
      let size = 0;
      for (let each = 0; each < count / PROJECTS; each++) size += await studio.edit(project, newClip(project));
      return size;
    }),
  );
  return sizes.reduce((sum, size) => sum + size, 0);
}

function writeAll(bytes: number, count: number): void {
  const text = "x".repeat(bytes / count);
  for (let each = 0; each < count; each++) statement(bare, "INSERT INTO written (text) VALUES (?)").run(text);
}
