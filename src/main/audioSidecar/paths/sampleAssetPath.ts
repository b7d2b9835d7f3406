import { posix, resolve } from "node:path";
import { assertSafeRelativePath, PROJECTS_DIR_NAME } from "../../localProject/assetFiles/assetPaths.ts";
import { confinePath, type PathPolicy } from "./confinement.ts";

/** The samples of downloaded instruments, as files for the audio host. */
export const INSTRUMENTS_CACHE_DIR_NAME = "instruments-cache";

export class SampleAssetPathError extends Error {
  override readonly name = "SampleAssetPathError";
}

const POLICY: PathPolicy = { subject: "Sample asset path", PathError: SampleAssetPathError };

export function resolveSampleAssetAllowedRoots(userDataPath: string): string[] {
  return [resolve(userDataPath, PROJECTS_DIR_NAME), resolveInstrumentSampleCacheRoot(userDataPath)];
}

export function resolveSampleAssetAllowedPath(userDataPath: string, path: string): string {
  return assertSampleAssetPathAllowed(path, resolveSampleAssetAllowedRoots(userDataPath));
}

/** The file's real path, which is the one to use. */
export function assertSampleAssetPathAllowed(path: string, roots: readonly string[]): string {
  return confinePath(path, roots, POLICY);
}

export function resolveInstrumentSampleCacheRoot(userDataPath: string): string {
  return resolve(userDataPath, INSTRUMENTS_CACHE_DIR_NAME);
}

/** Still to be checked as the path of a sample: a link may stand on the way. */
export function resolveInstrumentSampleCacheFilePath(userDataPath: string, relativeSamplePath: string): string {
  assertSafeRelativePath(relativeSamplePath);
  return resolve(
    resolveInstrumentSampleCacheRoot(userDataPath),
    posix.normalize(relativeSamplePath.replaceAll("\\", "/")),
  );
}
