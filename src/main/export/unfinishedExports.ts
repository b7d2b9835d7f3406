import { type BigIntStats, fstatSync, lstatSync, readdirSync, rmdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isSameId, usableId } from "./exactFile.ts";
import { reportTrustedExportError } from "./exportErrors.ts";
import type { StagedExport, StagedExportFile } from "./stagedExport.ts";

/**
 * Those to be undone should the studio end before them. Nobody would ever find the hidden folder, which may hold gigabytes.
 */
export const unfinishedExports = new Set<StagedExport>();

process.on("exit", () => {
  for (const work of unfinishedExports) {
    try {
      undoAtOnce(work);
    } catch (error) {
      reportTrustedExportError("transaction-staging-cleanup", error);
    }
  }
});

/** All in one step, as nothing that takes a while ends any more. What isn't provably ours stays. */
function undoAtOnce({ boundary, staging, files, rootCreated }: StagedExport): void {
  const folder = statusNow(staging.path);
  if (!folder?.isDirectory() || !isSameId(folder, staging)) return;
  for (const file of files) if (isPlacedByUs(file)) rmSync(file.targetPath);
  for (const name of readdirSync(staging.path)) if (name.startsWith("stage-")) rmSync(join(staging.path, name));
  rmdirSync(staging.path);
  if (rootCreated) rmdirSync(boundary.path);
}

function isPlacedByUs({ targetPath, promotion }: StagedExportFile): boolean {
  if (promotion.status !== "promoted" || !promotion.owner) return false;
  const held = usableId(fstatSync(promotion.owner.fd, { bigint: true }));
  const found = statusNow(targetPath);
  return held !== null && found !== undefined && isSameId(found, held);
}

const statusNow = (path: string): BigIntStats | undefined => lstatSync(path, { bigint: true, throwIfNoEntry: false });
