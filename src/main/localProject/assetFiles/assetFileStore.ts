import { createHash } from "node:crypto";
import { type BigIntStats, constants, createReadStream, lstatSync } from "node:fs";
import { chmod, copyFile, mkdir, open, rename, rm, rmdir } from "node:fs/promises";
import { dirname, join, parse, resolve, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import type { AssetLocalState } from "@corvane/agent";
import { whenFree } from "@corvane/sound-catalog";
import { ASSETS_DIR_NAME, AssetPathError, RENDERS_DIR_NAME, TEMP_DIR_NAME } from "./assetPaths.ts";

export class AssetFileStoreError extends Error {
  override readonly name = "AssetFileStoreError";
}

/** What a file holds, as far as another copy can be told from it. */
export interface FileContent {
  /** SHA-256 in lower-case hexadecimal digits. */
  readonly contentHash: string;
  readonly byteLength: number;
}

export interface CollectedCopyPaths {
  readonly sourcePath: string;
  readonly tempPath: string;
  readonly finalPath: string;
}

/**
 * Copies a file into the project. It arrives whole or not at all: one that changes while it is copied fails. A caller that
 * has looked at the source already says what it found.
 */
export async function copyIntoCollectedAsset(
  { sourcePath, tempPath, finalPath }: CollectedCopyPaths,
  known?: FileContent,
): Promise<FileContent> {
  const content = known ?? (await readFileContent(sourcePath));
  const stagingPath = `${tempPath}.staging-${process.pid}-${Date.now()}`;
  try {
    await makeAssetDirectory(dirname(tempPath));
    await makeAssetDirectory(dirname(finalPath));
    await copyFile(sourcePath, stagingPath, constants.COPYFILE_EXCL);
    // Samples often come write-protected, and Windows replaces no such file later.
    await chmod(stagingPath, 0o600);
    await finalizeTempFile({
      tempPath: stagingPath,
      finalPath,
      expectedHash: content.contentHash,
      expectedByteLength: content.byteLength,
    });
    return content;
  } finally {
    for (const path of [stagingPath, tempPath]) await removeQuietly(path);
    // Only when nothing else is in it.
    await rmdir(dirname(tempPath)).catch(() => {});
  }
}

export interface FinalizedFile {
  readonly tempPath: string;
  readonly finalPath: string;
  readonly expectedHash: string;
  readonly expectedByteLength: number;
}

/** Moves a finished file to its place, once it has proved to be the expected one. */
export async function finalizeTempFile(file: FinalizedFile): Promise<void> {
  const { tempPath, finalPath, expectedHash, expectedByteLength } = file;
  const { contentHash, byteLength } = await readFileContent(tempPath);
  if (contentHash !== expectedHash) {
    throw new AssetFileStoreError(`Hash mismatch for "${tempPath}": expected ${expectedHash}, got ${contentHash}`);
  }
  if (byteLength !== expectedByteLength) {
    throw new AssetFileStoreError(
      `Byte length mismatch for "${tempPath}": expected ${expectedByteLength}, got ${byteLength}`,
    );
  }
  await makeAssetDirectory(dirname(finalPath));
  await flushToDisk(tempPath);
  // In one step, since others may be bringing the same file to the same place.
  await whenFree(() => rename(tempPath, finalPath));
}

/** The database remembers the file for good, and the original may be deleted next. */
async function flushToDisk(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.datasync();
  } finally {
    await file.close();
  }
}

export async function readFileContent(filePath: string): Promise<FileContent> {
  const contentHash = await computeContentHash(filePath);
  return { contentHash, ...statRegularFile(filePath) };
}

export async function computeContentHash(filePath: string): Promise<string> {
  assertRegularFileNotSymlink(filePath);
  const hash = createHash("sha256");
  await pipeline(createReadStream(filePath), hash);
  return hash.digest("hex");
}

export function statRegularFile(filePath: string): { readonly byteLength: number } {
  return { byteLength: Number(regularFileStatus(filePath).size) };
}

/** As long as a path has the same identity, its file hasn't been replaced or changed. */
export function regularFileIdentity(filePath: string): { readonly byteLength: number; readonly identity: string } {
  const { dev, ino, size, mtimeNs, ctimeNs } = regularFileStatus(filePath);
  return { byteLength: Number(size), identity: [dev, ino, size, mtimeNs, ctimeNs].join(":") };
}

export function assertRegularFileNotSymlink(filePath: string): void {
  regularFileStatus(filePath);
}

function regularFileStatus(filePath: string): BigIntStats {
  const status = statusOf(filePath);
  if (status instanceof Error) {
    throw new AssetFileStoreError(`Cannot access file "${filePath}": ${status.message}`, { cause: status });
  }
  if (status.isSymbolicLink()) {
    // As the system calls it when a link isn't to be followed.
    throw Object.assign(new AssetFileStoreError(`Symlinks are not allowed: "${filePath}"`), { code: "ELOOP" });
  }
  if (!status.isFile()) throw new AssetFileStoreError(`Path is not a regular file: "${filePath}"`);
  return status;
}

/** The path's own, not that of what it links to; or why there is none. */
function statusOf(path: string): BigIntStats | Error {
  try {
    return lstatSync(path, { bigint: true });
  } catch (error) {
    return error as Error;
  }
}

/** A folder that a link leads to could lie anywhere, also if it was put there while the folder was being made. */
async function makeAssetDirectory(directory: string): Promise<void> {
  assertNoSymlinkInExistingPath(directory);
  await mkdir(directory, { recursive: true });
  assertNoSymlinkInExistingPath(directory);
}

const PROJECT_FOLDERS: readonly string[] = [ASSETS_DIR_NAME, TEMP_DIR_NAME, RENDERS_DIR_NAME];

/** Looks only within the project: what lies above it, such as the user's own folder, may well be a link. */
export function assertNoSymlinkInExistingPath(targetPath: string): void {
  const path = resolve(targetPath);
  const { root } = parse(path);
  const components = path.slice(root.length).split(sep);
  const first = components.findIndex((name) => PROJECT_FOLDERS.includes(name));
  if (first < 0) return;
  for (let end = first + 1; end <= components.length; end++) {
    const prefix = join(root, ...components.slice(0, end));
    const status = statusOf(prefix);
    if (!(status instanceof Error) && status.isSymbolicLink()) {
      throw new AssetFileStoreError(`Symlinks are not allowed in asset path: "${prefix}"`);
    }
  }
}

/** Fails unless the path is that of a regular file. */
export function resolveExternalSourcePath(sourcePath: string): string {
  const path = resolve(sourcePath);
  if (path.includes("\0")) throw new AssetPathError(`Unsafe external source path "${sourcePath}"`);
  assertRegularFileNotSymlink(path);
  return path;
}

export interface ReferencedFileProbe {
  readonly resolvedPath: string;
  readonly byteLength: number;
  readonly localState: Exclude<AssetLocalState, "deleted">;
}

/** How a file that the project uses in place is doing. */
export function probeReferencedAsset(sourcePath: string): ReferencedFileProbe {
  const resolvedPath = resolve(sourcePath);
  const status = statusOf(resolvedPath);
  if (status instanceof Error) return { resolvedPath, byteLength: 0, localState: "missing" };
  if (!status.isFile()) return { resolvedPath, byteLength: 0, localState: "invalid" };
  return { resolvedPath, byteLength: Number(status.size), localState: "present" };
}

async function removeQuietly(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(() => {});
}
