/*
 * Writes a bundle as a ZIP archive into a sink: manifest first, then snapshot, then the assets.
 * streamProjectBundle expects content that has been measured and chooses between two ways for the
 * assets, one by one through the sink or into room left for them. buildProjectBundleBytes checks
 * and measures its content itself and then takes the same path with a writer in memory.
 */
import { ExportServiceError } from "../export/index.ts";
import {
  assertEntryCount,
  type BundleContent,
  type BundlePreflight,
  measureProjectBundle,
  validateBundleAssets,
} from "./bundleContent.ts";
import { PROJECT_BUNDLE_MANIFEST_PATH, PROJECT_BUNDLE_SNAPSHOT_PATH } from "./bundleFormat.ts";
import { boundedChunks, defaultOpenAssetStream } from "./chunkSources.ts";
import { copyAssets } from "./copyAssets.ts";
import { MemoryExportWriter } from "./memoryExportWriter.ts";
import { type ByteSink, OrderedStreamingZip } from "./orderedStreamingZip.ts";

/** A few sounds are written before a thread has started. */
const COPY_BESIDE_BYTES = 16 * 1024 * 1024;

export async function streamProjectBundle(
  sink: ByteSink,
  { manifestBytes, snapshotBytes, assets }: BundlePreflight,
  /** Fails when the bundle is no longer wanted. */
  beforeAsset?: () => Promise<void>,
): Promise<void> {
  const zip = new OrderedStreamingZip(sink);
  await zip.addEntry(PROJECT_BUNDLE_MANIFEST_PATH, () => boundedChunks(manifestBytes));
  await zip.addEntry(PROJECT_BUNDLE_SNAPSHOT_PATH, () => boundedChunks(snapshotBytes));
  const assetBytes = assets.reduce((total, { byteLength }) => total + byteLength, 0);
  // Two sounds of 4,000,000 bytes stay below the 16,777,216 and go one by one. So does a larger
  // bundle when leaveRoomFor gives null.
  const room = assetBytes >= COPY_BESIDE_BYTES ? await zip.leaveRoomFor(assets) : null;
  if (room) {
    // Paired by index, so the records have to come in the order of the assets.
    const entries = room.records.map((record, index) => ({ record, asset: assets[index] }));
    await copyAssets(room.archive, entries, beforeAsset);
  } else {
    for (const asset of assets) {
      // Asked before each asset, so that an unwanted bundle stops between two of them.
      await beforeAsset?.();
      await zip.addEntry(asset.archivePath, () => defaultOpenAssetStream(asset), asset);
    }
  }
  // Comes last because a ZIP's directory stands behind its entries.
  await zip.finish();
}

/** For a bundle that is to be sent, not saved. */
export async function buildProjectBundleBytes(...content: BundleContent): Promise<Uint8Array> {
  const [, assets] = content;
  // Too many entries are refused before the assets are validated.
  assertEntryCount(assets);
  const { assetIds, errors } = validateBundleAssets(assets);
  if (errors.length > 0) {
    const message = "Bundle asset integrity validation failed.";
    throw new ExportServiceError(message, "asset_failed", { missingAssetIds: assetIds });
  }
  const writer = new MemoryExportWriter();
  await streamProjectBundle(writer, measureProjectBundle(...content));
  return writer.toUint8Array();
}
