import { lstat, mkdir, open, realpath, rename, rmdir, unlink } from "node:fs/promises";
import { join, resolve } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { type FileId, isSameId, statusAt, usableId } from "./exactFile.ts";
import { ExportDestinationError, reportTrustedExportError } from "./exportErrors.ts";

const PROBE_DIRECTORY = "probe";
const PROBE_FILE = "probe-file";

/** A folder that has to stay the one it was. */
export interface PinnedFolder extends FileId {
  readonly path: string;
}

export async function pinFolder(path: string, message: string): Promise<PinnedFolder> {
  const status = await lstat(path, { bigint: true });
  if (!status.isDirectory()) throw new ExportDestinationError(message);
  return { path, dev: status.dev, ino: status.ino };
}

/** Fails where there is nothing any more. */
export async function isStillPinned(folder: PinnedFolder): Promise<boolean> {
  const status = await lstat(folder.path, { bigint: true });
  return status.isDirectory() && isSameId(status, folder);
}

/** The folder that everything happens in. A link above it would lead elsewhere, too. */
export interface Boundary extends PinnedFolder {
  readonly realPath: string;
}

export async function isSameBoundary(boundary: Boundary): Promise<boolean> {
  return (await isStillPinned(boundary)) && (await realpath(boundary.path)) === boundary.realPath;
}

/** The root itself isn't inside. */
export function isPathInside(root: string, candidate: string): boolean {
  return resolve(candidate) !== resolve(root) && isPathContainedInRoot(root, candidate);
}

/** Whether a file keeps its number when it gets another name, so that it can be known by it. */
export async function probeFileIdsSurviveMove(stagingPath: string): Promise<boolean> {
  const folder = join(stagingPath, PROBE_DIRECTORY);
  const [before, after] = probeFiles(stagingPath);
  try {
    await mkdir(folder, { mode: 0o700 });
    const file = await open(before, "wx", 0o600);
    await file.write(Uint8Array.of(0)).finally(() => file.close());
    const first = await lstat(before, { bigint: true });
    await whenFree(() => rename(before, after));
    const second = await lstat(after, { bigint: true });
    const id = first.isFile() && second.isFile() ? usableId(first) : null;
    return id !== null && isSameId(id, second);
  } catch (error) {
    reportTrustedExportError("transaction-file-id-probe", error);
    return false;
  } finally {
    for (const path of [after, before]) await unlink(path).catch(() => {});
    await rmdir(folder).catch(() => {});
  }
}

function probeFiles(stagingPath: string): [before: string, after: string] {
  return [join(stagingPath, PROBE_FILE), join(stagingPath, PROBE_DIRECTORY, PROBE_FILE)];
}

// The removals below answer whether nothing is left.

export async function removeProbeLeftovers(stagingPath: string): Promise<boolean> {
  let isGone = true;
  for (const path of probeFiles(stagingPath)) isGone = (await unlinkOwnedStagingPath(stagingPath, path)) && isGone;
  const folder = join(stagingPath, PROBE_DIRECTORY);
  return (await statusAt(folder)) ? (await tryRemoveDirectory(folder)) && isGone : isGone;
}

/** Removes a file, but only within the staging folder. */
export async function unlinkOwnedStagingPath(stagingPath: string, path: string): Promise<boolean> {
  if (!isPathInside(stagingPath, path)) return false;
  const status = await statusAt(path);
  if (!status) return true;
  return !status.isDirectory() && tryUnlink(path);
}

export const tryUnlink = (path: string): Promise<boolean> => tryRemoval(path, unlink, "transaction-unlink");

/** Never with what is in it. */
export const tryRemoveDirectory = (path: string): Promise<boolean> =>
  tryRemoval(path, rmdir, "transaction-directory-cleanup");

async function tryRemoval(path: string, remove: (path: string) => Promise<void>, context: string): Promise<boolean> {
  const failure = await whenFree(() => remove(path)).then(
    () => null,
    (error: Error) => error,
  );
  const isGone = (await statusAt(path)) === null;
  if (failure && !isGone) reportTrustedExportError(context, failure);
  return isGone;
}
