import { type Dirent, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { TEMP_DIR_NAME } from "../../assetFiles/assetPaths.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** Removes what imports, copies and deletions that broke off have left among the temporary files of all projects. */
export function removeLeftTempFiles(store: LocalProjectStore): void {
  const needed = neededFolders(store);
  for (const project of foldersIn(store.projectsBaseDir)) {
    const temp = join(store.projectsBaseDir, project.name, TEMP_DIR_NAME);
    for (const { name } of foldersIn(temp)) {
      const folder = join(temp, name);
      if (needed.has(`${project.name}/${name}`) || !isFromEarlierRun(folder)) continue;
      try {
        rmSync(folder, { recursive: true, force: true });
      } catch (error) {
        console.warn(`[local-project] A temporary folder couldn't be removed:`, (error as Error).message);
      }
    }
  }
}

/** Those of transfers that go on, and of deletions whose files couldn't be put back. */
function neededFolders(store: LocalProjectStore): ReadonlySet<string> {
  const query = statement<{ project_id: string; folder: string }>(
    store,
    `SELECT project_id, temp_relative_path AS folder FROM asset_transfers
     WHERE temp_relative_path <> '' AND state IN ('pending', 'active')
     UNION ALL
     SELECT project_id, '${TEMP_DIR_NAME}/' || local_gc_claim_id FROM project_assets WHERE local_gc_claim_id <> ''`,
  );
  return new Set(query.all().map(({ project_id, folder }) => `${project_id}/${folder.split("/")[1]}`));
}

/** By now somebody may be importing again. */
function isFromEarlierRun(path: string): boolean {
  try {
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
