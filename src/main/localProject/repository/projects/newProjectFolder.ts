import { existsSync, mkdirSync } from "node:fs";
import { rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { ensureProjectSubdirectories, TEMP_DIR_NAME } from "../../assetFiles/assetPaths.ts";

/** Lies in the folder of a project that is being made. */
export const unfinishedMark = (projectRoot: string): string => join(projectRoot, TEMP_DIR_NAME, "unfinished-project");

/**
 * Makes a new project's folder and what goes with it. Nothing is left when that fails; when the studio is killed, the next
 * start finds the mark, and removes what no project has.
 */
export async function withNewProjectFolder<Project>(
  projectRoot: string,
  make: () => Promise<Project>,
): Promise<Project> {
  const existedBefore = existsSync(projectRoot);
  try {
    ensureProjectSubdirectories(projectRoot);
    if (!existedBefore) mkdirSync(unfinishedMark(projectRoot));
    const project = await make();
    await rmdir(unfinishedMark(projectRoot)).catch(() => {});
    return project;
  } catch (error) {
    if (!existedBefore) await rm(projectRoot, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}
