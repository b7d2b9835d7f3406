import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { openTestStore, temporaryDirectory } from "../testing/openTestStore.ts";
import { PROJECT_ID } from "../testing/projects.ts";
import { requireProjectState } from "./projectStateRows.ts";
import { close } from "./store.ts";

const editor = fileURLToPath(new URL("../testing/editUntilKilled.ts", import.meta.url));

/** Answers the last generation that the process had answered. */
async function editAndKill(dbPath: string, edits: number): Promise<number> {
  const child = spawn(process.execPath, [editor, dbPath], { stdio: ["ignore", "pipe", "inherit"] });
  let answers = "";
  child.stdout.on("data", (data) => {
    answers += data;
    if (answers.split("\n").length > edits) child.kill("SIGKILL");
  });
  await once(child, "close");
  return Number(answers.split("\n").at(-2));
}

it("keeps every answered edit of a process that is killed, and no half of another", async () => {
  const directory = temporaryDirectory();
  for (let round = 1; round <= 5; round += 1) {
    const answered = await editAndKill(join(directory, "ravo-local.db"), Math.ceil(Math.random() * 200));
    const store = openTestStore(directory);
    const { workingGeneration, workingSnapshot } = requireProjectState(store, PROJECT_ID);
    expect(workingGeneration).toBeGreaterThanOrEqual(answered);
    expect(workingSnapshot.project.tempo).toBe(workingGeneration);
    const logged = store.db.prepare("SELECT COUNT(*) FROM project_operation_log").pluck().get();
    expect(logged).toBe(workingGeneration - 1);
    expect(store.db.pragma("integrity_check", { simple: true })).toBe("ok");
    close(store);
  }
});
