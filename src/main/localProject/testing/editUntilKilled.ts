// Edits the project in the database that it is given, without end, and says after each edit which generation it made.
import { writeSync } from "node:fs";
import { seedProjectState } from "../repository/projectSeed.ts";
import { readProjectState, writeWorkingSnapshot } from "../repository/projectStateRows.ts";
import { inTransaction } from "../repository/statement.ts";
import { LocalProjectStore } from "../repository/store.ts";
import { insertLogEntry, PROJECT_ID, testClip, testId, testSnapshot } from "./projects.ts";

const store = new LocalProjectStore(process.argv[2] as string);
const clips = Array.from({ length: 300 }, (_, index) => testClip({ id: testId(100 + index) }));
let state = readProjectState(store, PROJECT_ID) ?? seedProjectState(store, testSnapshot({ clips }));

for (;;) {
  const edit = state.workingGeneration + 1;
  const changed = state.workingSnapshot.clips.map((clip, index) =>
    index === edit % clips.length ? { ...clip, name: "la ".repeat(edit % 90) } : clip,
  );
  state = inTransaction(store, () => {
    insertLogEntry(store, { clientOpId: `edit ${edit}`, status: "confirmed" });
    const project = { ...state.workingSnapshot.project, tempo: edit };
    return writeWorkingSnapshot(store, state, { ...state.workingSnapshot, project, clips: changed }, edit);
  });
  writeSync(1, `${state.workingGeneration}\n`);
}
