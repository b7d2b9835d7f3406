import { lstatSync, mkdirSync, renameSync, rmdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, posix } from "node:path";
import { AssetFileStoreError, assertNoSymlinkInExistingPath } from "./assetFileStore.ts";
import {
  ASSETS_DIR_NAME,
  AssetPathError,
  resolvePathWithinRoot,
  resolveTempPath,
  TEMP_DIR_NAME,
} from "./assetPaths.ts";

interface ClaimedFile {
  readonly claimId: string;
  /** Empty when the asset has none. */
  readonly localRelativePath: string;
}

/** How the file was found. */
export type LocalGcFileOutcome = "deleted" | "already_missing";

/**
 * Deletes the file of a claimed asset once `complete` has gone through. Until then it only lies aside, and it comes back
 * when `complete` fails: the project may have begun to use the asset again.
 */
export async function removeClaimedFile(
  projectRoot: string,
  claim: ClaimedFile,
  complete: (outcome: LocalGcFileOutcome) => void | Promise<void>,
): Promise<LocalGcFileOutcome> {
  const outcome = setFileAside(projectRoot, claim);
  try {
    await complete(outcome);
  } catch (error) {
    restoreClaimedFile(projectRoot, claim);
    throw error;
  }
  if (outcome === "deleted") await removeFileAside(projectRoot, claim);
  return outcome;
}

/** Also for a claim that was left when the program ended in the middle of a removal. */
export function restoreClaimedFile(projectRoot: string, claim: ClaimedFile): void {
  if (claim.localRelativePath === "") return;
  const aside = asidePath(projectRoot, claim);
  if (!lstatSync(aside, { throwIfNoEntry: false })) return;
  const path = collectedPath(projectRoot, claim);
  mkdirSync(dirname(path), { recursive: true });
  renameSync(aside, path);
  rmdirSync(dirname(aside));
}

function setFileAside(projectRoot: string, claim: ClaimedFile): LocalGcFileOutcome {
  if (claim.localRelativePath === "") return "already_missing";
  const path = collectedPath(projectRoot, claim);
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return "already_missing";
  if (status.isDirectory()) throw new AssetFileStoreError(`Path is not a regular file: "${path}"`);
  const aside = asidePath(projectRoot, claim);
  mkdirSync(dirname(aside), { recursive: true });
  renameSync(path, aside);
  return "deleted";
}

/** The asset is gone for the project either way, so a failure here is none of the deletion. */
async function removeFileAside(projectRoot: string, claim: ClaimedFile): Promise<void> {
  const folder = dirname(asidePath(projectRoot, claim));
  await rm(folder, { recursive: true, force: true }).catch((error: Error) => {
    console.warn(`[local-project] An unused file is left in ${folder}:`, error.message);
  });
}

function collectedPath(projectRoot: string, { localRelativePath }: ClaimedFile): string {
  assertAppManagedDeletableRelativePath(localRelativePath);
  const path = resolvePathWithinRoot(projectRoot, localRelativePath);
  assertNoSymlinkInExistingPath(dirname(path));
  return path;
}

const MANAGED_ROOTS: readonly string[] = [ASSETS_DIR_NAME, TEMP_DIR_NAME];

/** Whatever the database says, nothing else in a project's folder is the program's to delete. */
export function assertAppManagedDeletableRelativePath(relativePath: string): void {
  const [root = ""] = posix.normalize(relativePath.replaceAll("\\", "/")).split("/");
  if (!MANAGED_ROOTS.includes(root)) {
    throw new AssetPathError(`Refusing to delete non-managed path: "${relativePath}"`);
  }
}

/** In a folder of its own among the project's temporary files. */
function asidePath(projectRoot: string, { claimId, localRelativePath }: ClaimedFile): string {
  const path = resolveTempPath(projectRoot, claimId, localRelativePath);
  assertNoSymlinkInExistingPath(dirname(path));
  return path;
}
