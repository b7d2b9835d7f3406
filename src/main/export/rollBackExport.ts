import { fileMatches, statusAt } from "./exactFile.ts";
import { type ExportedFile, reportTrustedExportError } from "./exportErrors.ts";
import { unlinkOwned } from "./ownedFile.ts";
import { relativeName, releaseOwners, type StagedExport, type StagedExportFile } from "./stagedExport.ts";
import {
  isPathInside,
  isSameBoundary,
  removeProbeLeftovers,
  tryRemoveDirectory,
  tryUnlink,
  unlinkOwnedStagingPath,
} from "./stagingFolder.ts";

export interface ExportRollbackOutcome {
  /** The folder is as it was before the export. */
  complete: boolean;
  /** Exported files that couldn't be removed. */
  remainingFiles: ExportedFile[];
  /** What stands where a file was to go, and isn't provably that file. */
  destinationsLeftInPlace: string[];
}

/**
 * Undoes an export. Outside the staging folder nothing is removed that isn't provably the placed file. Never fails: what went
 * wrong is in the outcome.
 */
export async function rollBackExport(work: StagedExport): Promise<ExportRollbackOutcome> {
  try {
    return await rollBack(work);
  } finally {
    await releaseOwners(work);
  }
}

async function rollBack(work: StagedExport): Promise<ExportRollbackOutcome> {
  const { boundary, staging, files, rootCreated } = work;
  if (!(await isSameBoundary(boundary).catch(() => false))) {
    return { complete: false, remainingFiles: [], destinationsLeftInPlace: [] };
  }

  let isClean = true;
  const note = (isGone: boolean) => {
    isClean &&= isGone;
  };
  const leftInPlace = new Set<string>();
  const stagingStatus = await statusAt(staging.path);
  // Before anything in it is named: a link there would lead elsewhere.
  if (stagingStatus && !stagingStatus.isDirectory()) note(await tryUnlink(staging.path));

  for (const file of files.toReversed()) {
    if (file.promotion.status === "promoted") note(await unlinkExactTarget(work, file, leftInPlace));
    note(await unlinkOwnedStagingPath(staging.path, file.stagingPath));
  }
  await releaseOwners(work);

  const left = await statusAt(staging.path);
  if (left?.isSymbolicLink()) note(await tryUnlink(staging.path));
  else if (left?.isDirectory()) {
    note(await removeProbeLeftovers(staging.path));
    note(await tryRemoveDirectory(staging.path));
  } else if (left) note(false);
  if (rootCreated) note(await tryRemoveDirectory(boundary.path));

  const remainingFiles = await remainingCompletedFiles(files);
  const isUndone = isClean && remainingFiles.length === 0 && leftInPlace.size === 0;
  return {
    complete: isUndone && (await statusAt(staging.path)) === null,
    remainingFiles,
    destinationsLeftInPlace: [...leftInPlace],
  };
}

/** Answers whether the placed file is gone. */
async function unlinkExactTarget(
  work: StagedExport,
  file: StagedExportFile,
  leftInPlace: Set<string>,
): Promise<boolean> {
  const { promotion, targetPath } = file;
  const isAllowed = work.kind === "file" || isPathInside(work.boundary.path, targetPath);
  if (!isAllowed || promotion.status !== "promoted") return false;
  if (!promotion.owner) return leaveInPlace(work, targetPath, leftInPlace);
  const outcome = await unlinkOwned(targetPath, promotion.owner);
  if (outcome === "kept") return false;
  if (outcome === "stuck") {
    promotion.owner = null;
    return false;
  }
  file.promotion = { status: "staged" };
  return outcome === "removed" || leaveInPlace(work, targetPath, leftInPlace);
}

/** Answers whether nothing stands there. */
async function leaveInPlace(work: StagedExport, path: string, leftInPlace: Set<string>): Promise<boolean> {
  if (!(await statusAt(path))) return true;
  const name = relativeName(work, path);
  leftInPlace.add(name);
  const message = `Left ${name} in place because it is not provably the exported file`;
  reportTrustedExportError("transaction-not-owned", new Error(message));
  return false;
}

async function remainingCompletedFiles(files: readonly StagedExportFile[]): Promise<ExportedFile[]> {
  const remaining: ExportedFile[] = [];
  for (const { promotion, targetPath, fileName, byteLength } of files) {
    if (promotion.status !== "promoted") continue;
    if (await fileMatches(targetPath, promotion.match)) remaining.push({ fileName, byteLength });
  }
  return remaining;
}
