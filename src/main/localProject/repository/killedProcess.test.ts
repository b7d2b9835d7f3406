/*
 * Kills an editing process again and again and checks that the database holds what it should. Each
 * round starts the editor at the first unanswered edit, kills it at a random moment, reopens the
 * store and compares it with a model that gets the same edits in memory.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { applyProjectOperations, type EngineProjectSnapshot } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { editNumber } from "../testing/editStream.ts";
import { openTestStore } from "../testing/openTestStore.ts";
import { PROJECT_ID, testClip, testId, testSnapshot } from "../testing/projects.ts";
import { openSeededStore } from "../testing/seededStore.ts";
import { close } from "./openStore.ts";
import { getProjectState } from "./projectState.ts";

const KILLS = Number(process.env.KILLS ?? 5);
const editor = fileURLToPath(new URL("../testing/editUntilKilled.ts", import.meta.url));

/** Answers how many edits the process had an answer to, with those before its first. */
async function editAndKill(dbPath: string, first: number): Promise<number> {
  const child = spawn(process.execPath, [editor, dbPath, String(first)], { stdio: ["ignore", "pipe", "inherit"] });
  let answers = "";
  child.stdout.on("data", (data) => (answers += data));
  const closed = once(child, "close");
  // Waiting for the close as well keeps the test from hanging when the child ends before its first
  // answer.
  await Promise.race([once(child.stdout, "data"), closed]);
  await wait(Math.random() * 100);
  child.kill("SIGKILL");
  await closed;
  // Only lines with their line break count: "0", "1" and a cut off "2" give 1 + 1 = 2 answered
  // edits. Without any full line the result is NaN, which fails the check of the stored count.
  return Number(answers.split("\n").at(-2)) + 1;
}

const contentOf = ({ project, tracks, clips }: EngineProjectSnapshot) => ({
  tempo: project.tempo,
  entities: [...tracks, ...clips].map((entity) => ({ ...entity, version: null })),
});

it("keeps every answered edit of a process that is killed, and applies none twice", async () => {
  const clips = Array.from({ length: 300 }, (_, index) => testClip({ id: testId(100 + index), name: `Old ${index}` }));
  let model = testSnapshot({ clips });
  const seeded = openSeededStore("local_only", model);
  const directory = join(seeded.db.name, "..");
  // The child process is to open this database itself, so the seeding connection is closed first.
  close(seeded);

  let applied = 0;
  let answered = 0;
  for (let kill = 1; kill <= KILLS; kill += 1) {
    // What got no answer is asked for again, as the page does, whether or not it had been applied.
    answered = await editAndKill(seeded.db.name, answered);
    const store = openTestStore(directory);
    const stored = store.db.prepare("SELECT COUNT(*) FROM client_operation_keys").pluck().get() as number;
    // The kill may fall between the commit and the answer, so with 7 answers there may be 7 or 8
    // stored keys.
    expect([answered, answered + 1]).toContain(stored);
    // The count goes on across the kills, so the model gets each edit once. An edit stored twice
    // would show as a difference.
    for (; applied < stored; applied += 1) model = applyProjectOperations(model, [editNumber(applied)]).snapshot;
    expect(contentOf(getProjectState(store, PROJECT_ID)!.workingSnapshot)).toEqual(contentOf(model));
    expect(store.db.pragma("integrity_check", { simple: true })).toBe("ok");
    close(store);
  }
}, 3_600_000);
