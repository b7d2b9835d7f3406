/*
 * Gives a test its own temporary folder with a SQLite repository in it, and a way to import bytes
 * through the real importer. The importer takes a path, so importBytes first writes the bytes to a
 * file.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { SqliteLocalProjectRepository } from "../../localProject/index.ts";
import { temporaryDirectory } from "../../localProject/testing/openTestStore.ts";
import { importProjectBundleFile } from "../importProjectBundleFile.ts";

/** A studio without projects, to import bundles into. */
export function openDevice() {
  const userDataPath = temporaryDirectory();
  const repo = new SqliteLocalProjectRepository(join(userDataPath, "ravo-local.db"));
  // Bound to the running test, so openDevice has to be called inside one.
  onTestFinished(() => repo.close());
  const filePath = join(userDataPath, "song.corbundle");
  const importBytes = async (bytes: Uint8Array) => {
    // Each import overwrites the same file; two at once would disturb each other.
    writeFileSync(filePath, bytes);
    const catalog = await importProjectBundleFile({ filePath, userDataPath, repo, ownerUserId: "me" });
    const state = (await repo.getProjectState(catalog.projectId))!;
    return { catalog, snapshot: state.workingSnapshot };
  };
  /** All files of all projects, and what is on its way there. */
  const files = () =>
    [repo.getProjectsBaseDir(), join(userDataPath, "project-bundle-imports")].flatMap((folder): string[] => {
      // A folder that can't be read, such as one not yet created, counts as empty.
      try {
        return readdirSync(folder, { recursive: true, encoding: "utf8" });
      } catch {
        return [];
      }
    });
  return { userDataPath, repo, importBytes, files };
}
