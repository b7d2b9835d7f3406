/*
 * Writes one asset of a bundle to a new file and hashes it on the way, so that its content is read
 * only once. The declared size is compared before the file is created, the SHA-256 after it is
 * closed. What is wrong with the bundle is reported as asset_failed, while a failed write keeps
 * its own error. On failure the staged file is left for the caller to deal with.
 */
import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { writeFully } from "../export/exactFile.ts";
import type { ImportedAsset } from "./bundleManifest.ts";
import { ProjectBundleImportError } from "./importError.ts";
import { streamEntry } from "./readEntry.ts";
import type { BundleEntry, OpenBundle } from "./zipDirectory.ts";

/** Copies the asset out of the bundle, and fails when it isn't the one that the manifest promises. */
export async function stageAsset(
  bundle: OpenBundle,
  entry: BundleEntry,
  { assetId, byteLength, contentHash }: ImportedAsset,
  stagedPath: string,
): Promise<void> {
  if (entry.uncompressedSize !== byteLength) {
    throw new ProjectBundleImportError(`Bundle asset "${assetId}" has the wrong size.`, "asset_failed");
  }
  const hash = createHash("sha256");
  // With "wx" this fails when something already stands at the path, so nothing is overwritten.
  const file = await open(stagedPath, "wx", 0o600);
  let writeFailure: unknown;
  try {
    await streamEntry(bundle, entry, byteLength, async (chunk) => {
      // Kept aside because streamEntry wraps what a sink throws in an import error, which would
      // blame the bundle.
      const written = writeFully(file, chunk).catch((error) => {
        writeFailure = error;
        throw error;
      });
      hash.update(chunk);
      await written;
    });
  } catch (error) {
    // A full disk says nothing against the bundle.
    if (writeFailure) throw writeFailure;
    if (!(error instanceof ProjectBundleImportError)) throw error;
    throw new ProjectBundleImportError(error.message, "asset_failed", error.cause);
  } finally {
    await file.close();
  }
  if (hash.digest("hex") !== contentHash) {
    throw new ProjectBundleImportError(`Bundle asset "${assetId}" failed integrity validation.`, "asset_failed");
  }
}
