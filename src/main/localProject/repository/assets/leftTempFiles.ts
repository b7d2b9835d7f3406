/*
 * Clears the projects' folders of what an earlier run of the program left unfinished. It first
 * reads from the database which temporary folders are still needed, then goes through the projects
 * on disk: one that was never completed goes as a whole, and from the others just the old,
 * unneeded temporary folders.
 */
import { type Dirent, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { TEMP_DIR_NAME } from "../../assetFiles/assetPaths.ts";
import { unfinishedMark } from "../projects/newProjectFolder.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** Removes what imports, copies and deletions that broke off have left in the folders of all projects. */
export function removeLeftTempFiles(store: LocalProjectStore): void {
  const needed = neededFolders(store);
  for (const project of foldersIn(store.projectsBaseDir)) {
    const root = join(store.projectsBaseDir, project.name);
    // Both conditions count: a project that is in the database stays even if its mark was left
    // behind. Without a mark the first is false.
    if (isFromEarlierRun(unfinishedMark(root)) && !isStored(store, project.name)) {
      remove(root);
      continue;
    }
    const temp = join(root, TEMP_DIR_NAME);
    for (const { name } of foldersIn(temp)) {
      const folder = join(temp, name);
      if (!needed.has(`${project.name}/${name}`) && isFromEarlierRun(folder)) remove(folder);
    }
  }
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    // One folder that can't be removed must not keep the rest from being cleared.
    console.warn(`[local-project] A temporary folder couldn't be removed:`, (error as Error).message);
  }
}

const isStored = (store: LocalProjectStore, projectId: string): boolean =>
  statement(store, "SELECT 1 FROM project_state WHERE project_id = ?").get(projectId) !== undefined;

/** Those of transfers that go on, and of deletions whose files couldn't be put back. */
function neededFolders(store: LocalProjectStore): ReadonlySet<string> {
  const query = statement<{ project_id: string; folder: string }>(
    store,
    `SELECT project_id, temp_relative_path AS folder FROM asset_transfers
     WHERE temp_relative_path <> '' AND state IN ('pending', 'active')
     UNION ALL
     SELECT project_id, '${TEMP_DIR_NAME}/' || local_gc_claim_id FROM project_assets WHERE local_gc_claim_id <> ''`,
  );
  // Keeps the part after the first slash: "temp/abc/kick.wav" of project p1 becomes "p1/abc".
  return new Set(query.all().map(({ project_id, folder }) => `${project_id}/${folder.split("/")[1]}`));
}

/** By now somebody may be importing again. */
function isFromEarlierRun(path: string): boolean {
  try {
    // Compares with the start of this process; anything changed since then may be in use.
    return statSync(path).mtimeMs < performance.timeOrigin;
  } catch {
    return false;
  }
}

function foldersIn(path: string): Dirent[] {
  try {
    return readdirSync(path, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  } catch {
    return [];
  }
}
