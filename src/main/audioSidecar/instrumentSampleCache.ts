import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";
import { canonicalizeAllowedRoot } from "./paths/confinement.ts";
import {
  resolveInstrumentSampleCacheFilePath,
  resolveInstrumentSampleCacheRoot,
  resolveSampleAssetAllowedPath,
  SampleAssetPathError,
} from "./paths/sampleAssetPath.ts";
import { removeQuietly } from "./requestFiles.ts";

export class InstrumentSampleCacheError extends Error {
  override readonly name = "InstrumentSampleCacheError";
}

/** Null when the sample isn't on disk yet. */
export function resolveMaterializedInstrumentSamplePath(
  userDataPath: string,
  relativeSamplePath: string,
): string | null {
  const path = resolveInstrumentSampleCacheFilePath(userDataPath, relativeSamplePath);
  if (!existsSync(path)) return null;
  try {
    return resolveSampleAssetAllowedPath(userDataPath, path);
  } catch (cause) {
    if (cause instanceof SampleAssetPathError) throw new InstrumentSampleCacheError(cause.message, { cause });
    throw cause;
  }
}

/** Writes a downloaded sample where the audio host can read it, in one step: nobody sees half a file. */
export async function materializeInstrumentSampleCacheFile(
  userDataPath: string,
  relativeSamplePath: string,
  bytes: Uint8Array,
): Promise<string> {
  if (bytes.byteLength === 0) throw new InstrumentSampleCacheError("Instrument sample bytes must be non-empty");
  const path = resolveSampleAssetAllowedPath(
    userDataPath,
    resolveInstrumentSampleCacheFilePath(userDataPath, relativeSamplePath),
  );
  const fresh = join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`);
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(fresh, bytes, { flag: "wx", flush: true });
    await whenFree(() => rename(fresh, path));
  } catch (cause) {
    await removeQuietly(fresh);
    throw new InstrumentSampleCacheError(
      `Failed to materialize instrument sample "${relativeSamplePath}": ${(cause as Error).message}`,
      { cause },
    );
  }
  return resolveSampleAssetAllowedPath(userDataPath, path);
}

/**
 * A damaged copy would silence its instrument for good. Once it is gone, the page writes it anew for the next try. Other
 * files stay: what can't be read of a recording may be all that there is of it.
 */
export async function dropDamagedInstrumentSample(userDataPath: string, path: string): Promise<void> {
  const root = canonicalizeAllowedRoot(resolveInstrumentSampleCacheRoot(userDataPath));
  if (isPathContainedInRoot(root, path)) await removeQuietly(path);
}

/** Frees the disk of samples that nobody wants any more. Answers how many there were. */
export async function forgetInstrumentSampleCacheFiles(
  userDataPath: string,
  relativeSamplePaths: readonly string[],
): Promise<number> {
  let forgotten = 0;
  for (const relativeSamplePath of relativeSamplePaths) {
    const path = resolveMaterializedInstrumentSamplePath(userDataPath, relativeSamplePath);
    if (path === null) continue;
    await rm(path);
    forgotten += 1;
  }
  return forgotten;
}
