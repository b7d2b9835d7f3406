/*
 * Kills a separate process that saves and imports bundles, several times at random moments, and
 * then checks what it left. All rounds use the same data folder and bundle folder, so each child
 * starts on what the last one left behind. Afterwards each visible bundle has to import, and each
 * project has to have its clips and sounds complete.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { expect, it, onTestFinished, vi } from "vitest";
import { computeContentHash } from "../localProject/assetFiles/assetFileStore.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { importProjectBundleFile } from "./index.ts";
import { openDevice } from "./testing/openDevice.ts";

const KILLS = 3;
const program = fileURLToPath(new URL("testing/saveAndImportUntilKilled.ts", import.meta.url));

it("leaves only whole bundles and whole projects, whenever it is killed", async () => {
  const { userDataPath, repo } = openDevice();
  const folder = temporaryDirectory();
  for (let kill = 1; kill <= KILLS; kill += 1) {
    const child = spawn(process.execPath, [program, userDataPath, folder], { stdio: ["ignore", "pipe", "inherit"] });
    // If the wait below fails, the child would otherwise outlive the test.
    onTestFinished(() => void child.kill("SIGKILL"));
    const closed = once(child, "close");
    let said = "";
    child.stdout.on("data", (data) => (said += data));
    await vi.waitFor(() => expect(said).toContain("done"), { timeout: 100_000 });
    // Up to 400 ms more, so that the kill meets the child at a different step each time.
    await wait(Math.random() * 400);
    child.kill("SIGKILL");
    // The next child opens the same folders, so this one has to be gone first.
    await closed;
  }
  const staging = join(userDataPath, "project-bundle-imports");
  // Makes sure that there is something to remove, even if no kill came during an import.
  mkdirSync(join(staging, "left"), { recursive: true });
  const bundles = readdirSync(folder).filter((name) => !name.startsWith("."));
  expect(bundles.length).toBeGreaterThanOrEqual(KILLS);
  for (const name of bundles) await importProjectBundleFile({ filePath: join(folder, name), userDataPath, repo });
  expect(readdirSync(staging)).toEqual([]);

  const projects = await repo.listCatalogProjects();
  // Each bundle was just imported once, and each child has to have finished at least one import: 3
  // bundles and 3 kills make at least 6 projects.
  expect(projects.length).toBeGreaterThanOrEqual(bundles.length + KILLS);
  for (const { projectId } of projects) {
    expect((await repo.getProjectState(projectId))?.workingSnapshot.clips).toHaveLength(2);
    const assets = await repo.listProjectAssets(projectId);
    expect(assets).toHaveLength(2);
    for (const { localRelativePath, contentHash } of assets) {
      const path = join(repo.getProjectsBaseDir(), projectId, localRelativePath!);
      // Computed from the file on the disk, so a sound that was only partly written would show.
      expect(await computeContentHash(path)).toBe(contentHash);
    }
  }
});
