import { mkdirSync } from "node:fs";
import { extname, isAbsolute, join, posix, resolve } from "node:path";
import { isPathContainedInRoot } from "../../paths/isPathContainedInRoot.ts";

/** The folder of all projects, beside the database; in it each project has a folder named by its id. */
export const PROJECTS_DIR_NAME = "projects";
/** A project's media files: a folder for each asset, and in it a file named by the hash of its bytes. */
export const ASSETS_DIR_NAME = "assets";
/** What is on its way: a folder for each transfer. */
export const TEMP_DIR_NAME = "temp";
export const RENDERS_DIR_NAME = "renders";

export const ASSET_ID_PATTERN = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,127}$/;
const PROJECT_ID_PATTERN = ASSET_ID_PATTERN;
const CONTENT_HASH_PATTERN = /^[0-9a-f]{64}$/;
const TRANSFER_ID_PATTERN = /^[a-zA-Z0-9-]{1,128}$/;
const EXTENSION_PATTERN = /^[a-z0-9]{1,16}$/;

export class AssetPathError extends Error {
  override readonly name = "AssetPathError";
}

export function resolveProjectRoot(projectsBaseDir: string, projectId: string): string {
  assertSafeProjectId(projectId);
  return resolve(projectsBaseDir, projectId);
}

/** Leaves existing folders alone. */
export function ensureProjectSubdirectories(projectRoot: string): void {
  for (const name of [ASSETS_DIR_NAME, TEMP_DIR_NAME, RENDERS_DIR_NAME]) {
    mkdirSync(join(projectRoot, name), { recursive: true });
  }
}

// Relative paths are what the database keeps: with forward slashes on every system.

export function resolveRelativeCollectedAssetPath(assetId: string, contentHash: string, extension: string): string {
  assertSafeAssetId(assetId);
  assertSafeContentHash(contentHash);
  const path = posix.join(ASSETS_DIR_NAME, assetId, `${contentHash}.${normalizeExtension(extension)}`);
  assertSafeRelativePath(path);
  return path;
}

export function resolveCollectedAssetPath(
  projectRoot: string,
  assetId: string,
  contentHash: string,
  extension: string,
): string {
  return resolvePathWithinRoot(projectRoot, resolveRelativeCollectedAssetPath(assetId, contentHash, extension));
}

export function resolveRelativeTempPath(transferId: string, fileName: string): string {
  if (!TRANSFER_ID_PATTERN.test(transferId)) throw new AssetPathError(`Unsafe transfer id "${transferId}"`);
  const name = posix.basename(fileName.replaceAll("\\", "/"));
  if (["", ".", ".."].includes(name)) throw new AssetPathError(`Unsafe temp file name "${fileName}"`);
  return posix.join(TEMP_DIR_NAME, transferId, name);
}

export function resolveTempPath(projectRoot: string, transferId: string, fileName: string): string {
  return resolvePathWithinRoot(projectRoot, resolveRelativeTempPath(transferId, fileName));
}

/** The only way from a relative path to the file. */
export function resolvePathWithinRoot(rootDir: string, relativePath: string): string {
  assertSafeRelativePath(relativePath);
  const root = resolve(rootDir);
  const path = resolve(root, relativePath);
  if (!isPathContainedInRoot(root, path)) throw new AssetPathError(`Path escapes project root: "${relativePath}"`);
  return path;
}

export function assertSafeRelativePath(relativePath: string): void {
  if (relativePath === "" || relativePath.includes("\0")) {
    throw new AssetPathError("Relative path must be non-empty");
  }
  if (isAbsolute(relativePath)) throw new AssetPathError(`Relative path must not be absolute: "${relativePath}"`);
  // The path may come from another system, whose separator is a plain character here.
  const path = posix.normalize(relativePath.replaceAll("\\", "/"));
  if (path === ".." || path.startsWith("../") || path.includes("/../")) {
    throw new AssetPathError(`Relative path escapes project root: "${relativePath}"`);
  }
}

export function assertSafeProjectId(projectId: string): void {
  if (!PROJECT_ID_PATTERN.test(projectId)) throw new AssetPathError(`Unsafe project id "${projectId}"`);
}

export function assertSafeAssetId(assetId: string): void {
  if (!ASSET_ID_PATTERN.test(assetId)) throw new AssetPathError(`Unsafe asset id "${assetId}"`);
}

export function assertSafeContentHash(contentHash: string): void {
  if (!CONTENT_HASH_PATTERN.test(contentHash)) throw new AssetPathError(`Unsafe content hash "${contentHash}"`);
}

/** `normalizeExtension(" .WAV")` is "wav". */
export function normalizeExtension(extension: string): string {
  const normalized = extension.trim().replace(/^\./, "").toLowerCase();
  if (!EXTENSION_PATTERN.test(normalized)) throw new AssetPathError(`Unsafe file extension "${extension}"`);
  return normalized;
}

export function inferExtensionFromPath(filePath: string): string {
  const extension = extname(filePath).slice(1);
  return extension === "" ? "bin" : normalizeExtension(extension);
}
