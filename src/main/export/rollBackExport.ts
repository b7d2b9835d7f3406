import type { FileHandle } from "node:fs/promises";
import type { MediaExportRecovery } from "@corvane/agent";
import { fileMatches, statusAt } from "./exactFile.ts";
import { ExportDestinationError, type ExportedFile, reportTrustedExportError } from "./exportErrors.ts";
import { unlinkOwned } from "./ownedFile.ts";
import { placeNoReplace } from "./placeFile.ts";
import {
  afterMoveIn,
  originalName,
  relativeName,
  releaseOwners,
  type StagedExport,
  type StagedExportFile,
} from "./stagedExport.ts";
import {
  isPathInside,
  isSameBoundary,
  removeProbeLeftovers,
  tryRemoveDirectory,
  tryUnlink,
  unlinkOwnedStagingPath,
} from "./stagingFolder.ts";

export interface ExportRollbackOutcome extends MediaExportRecovery {
  /** The folder is as it was before the export. */
  complete: boolean;
  /** Exported files that couldn't be removed. */
  remainingFiles: ExportedFile[];
}

/**
 * Undoes an export. Outside the staging folder nothing is removed that isn't provably the placed file, and an original that
 * can't go back stays where it was put. Never fails: what went wrong is in the outcome.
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
    const preservedOriginals = files.flatMap((file) => keptOriginal(work, file) ?? []);
    return { complete: false, remainingFiles: [], preservedOriginals, destinationsLeftInPlace: [] };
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
    if (file.backup.status === "moved") note(await restoreOriginal(work, file));
    note(await unlinkOwnedStagingPath(staging.path, file.stagingPath));
    if (file.backup.status === "restored") note(await unlinkOwnedStagingPath(staging.path, file.backup.path));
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
  const { restored, preservedOriginals } = await remainingBackups(work, leftInPlace);
  const isUndone = isClean && remainingFiles.length === 0 && restored && leftInPlace.size === 0;
  return {
    complete: isUndone && (await statusAt(staging.path)) === null,
    remainingFiles,
    preservedOriginals,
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

async function restoreOriginal(work: StagedExport, file: StagedExportFile): Promise<boolean> {
  if (file.backup.status !== "moved") return true;
  const { path, match } = file.backup;
  const placed: { owner?: FileHandle } = {};
  try {
    if (!(await fileMatches(path, match))) throw new ExportDestinationError("The export backup is unsafe.");
    await placeNoReplace({
      from: path,
      source: match,
      to: file.targetPath,
      afterMove: afterMoveIn(work),
      claim: ({ owner }) => {
        placed.owner = owner;
      },
      message: "The restored export target is unsafe.",
    });
    file.backup = { status: "restored", path };
    return true;
  } catch (error) {
    reportTrustedExportError("transaction-restore", error);
    if (placed.owner) await unlinkOwned(file.targetPath, placed.owner);
    return false;
  } finally {
    await placed.owner?.close().catch(() => {});
  }
}

async function remainingCompletedFiles(files: readonly StagedExportFile[]): Promise<ExportedFile[]> {
  const remaining: ExportedFile[] = [];
  for (const { promotion, targetPath, fileName, byteLength } of files) {
    if (promotion.status !== "promoted" || !promotion.complete) continue;
    if (await fileMatches(targetPath, promotion.match)) remaining.push({ fileName, byteLength });
  }
  return remaining;
}

async function remainingBackups(work: StagedExport, leftInPlace: Set<string>) {
  let restored = true;
  const preservedOriginals: MediaExportRecovery["preservedOriginals"] = [];
  for (const file of work.files) {
    const kept = keptOriginal(work, file);
    if (!kept || file.backup.status !== "moved") continue;
    const { path, match } = file.backup;
    if (await statusAt(path)) {
      restored = false;
      preservedOriginals.push(kept);
      if (await statusAt(file.targetPath)) leftInPlace.add(relativeName(work, file.targetPath));
    } else if (await fileMatches(file.targetPath, afterMoveIn(work)(match))) {
      file.backup = { status: "restored", path };
    } else {
      restored = false;
    }
  }
  return { restored, preservedOriginals };
}

function keptOriginal(work: StagedExport, file: StagedExportFile) {
  if (file.backup.status !== "moved") return null;
  return { fileName: originalName(file), keptAs: relativeName(work, file.backup.path) };
}
