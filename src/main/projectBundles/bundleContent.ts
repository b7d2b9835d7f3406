/*
 * Works out a bundle before any of its sounds is read: the order of the assets, their names in the
 * archive, the text of manifest and snapshot, and the size of the whole. Manifest and snapshot
 * become bytes, whose lengths go with the assets' stated lengths into the archive's size. Both
 * ways of asking for that size end in archiveByteLength, so the same limits hold for both.
 * validateBundleAssets stands apart: it collects faults as texts, where the other checks throw at
 * the first.
 */
import { extname, isAbsolute } from "node:path";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { ExportServiceError, lexicalCompare, type ProjectBundleAsset } from "../export/index.ts";
import { ASSET_ID_PATTERN } from "../localProject/assetFiles/assetPaths.ts";
import {
  MAX_PROJECT_NAME_LENGTH,
  PROJECT_BUNDLE_ASSETS_DIR,
  PROJECT_BUNDLE_FORMAT,
  PROJECT_BUNDLE_MANIFEST_PATH,
  PROJECT_BUNDLE_METADATA_BYTE_LIMIT,
  PROJECT_BUNDLE_SNAPSHOT_PATH,
  PROJECT_BUNDLE_VERSION,
  type ProjectBundleManifest,
} from "./bundleFormat.ts";
import { archiveTooLarge, entryName, lowerHash, metadataTooLarge, tooManyEntries } from "./orderedStreamingZip.ts";
import { assertWritable, stringifyStable } from "./stableJson.ts";
import { PROJECT_BUNDLE_ZIP_MAX_ENTRIES, ZIP_UINT32_MAX, zipByteLength } from "./zipFormat.ts";

const UNSAFE_ASSET_ID = "Bundle asset has an invalid or unsafe assetId";

const EXTENSIONS_BY_SUBTYPE = new Map([
  ["mpeg", "mp3"],
  ["wave", "wav"],
  ["x-wav", "wav"],
  ["x-aiff", "aiff"],
]);

/**
 * Serves as the parameter list of the functions below that take a whole bundle. Without the last
 * element the manifest uses the name in the snapshot's project.
 */
export type BundleContent = [
  snapshot: EngineProjectSnapshot,
  assets: readonly ProjectBundleAsset[],
  projectName?: string,
];

/** All that is to be written, but for the assets' own bytes. */
export interface BundlePreflight {
  assets: readonly (ProjectBundleAsset & { archivePath: string })[];
  manifestBytes: Uint8Array;
  snapshotBytes: Uint8Array;
  byteLength: number;
}

/**
 * Finds out whether the bundle can be written, and how large it gets. Reads no file. The text is written and counted: an
 * estimate would take each letter for an escape, and refuse a song of a hundred tracks at a quarter of the limit.
 */
export function measureProjectBundle(...[snapshot, assets, projectName]: BundleContent): BundlePreflight {
  assertEntryCount(assets);
  const sorted = sortAssets(assets);
  const manifest = buildProjectBundleManifest(snapshot, sorted, projectName);
  for (const part of [manifest, snapshot]) assertWritable(part);
  const [manifestBytes, snapshotBytes] = [textBytes(manifest), textBytes(snapshot)];
  const byteLength = archiveByteLength(manifest, manifestBytes.length, snapshotBytes.length);
  // Pairs by index, which holds because the manifest sorts the same list in the same way, and
  // sorting a sorted list changes nothing, even among equal ids.
  const placed = sorted.map((asset, index) => ({ ...asset, archivePath: manifest.assets[index].archivePath }));
  return { assets: placed, manifestBytes, snapshotBytes, byteLength };
}

/**
 * The same size, without the preflight. Whoever chooses among a hundred sounds asks for each of them: the song's own text
 * is written once.
 */
export function projectBundleProjectedByteLength(...[snapshot, assets, projectName]: BundleContent): number {
  assertEntryCount(assets);
  // The length is remembered for the object, not for its content: a snapshot that is changed in
  // place after the first call would keep its old length. If measuring throws, nothing is
  // remembered.
  const snapshotLength = snapshotLengths.get(snapshot) ?? measureProjectBundle(snapshot, []).snapshotBytes.length;
  snapshotLengths.set(snapshot, snapshotLength);
  const manifest = buildProjectBundleManifest(snapshot, assets, projectName);
  return archiveByteLength(manifest, textBytes(manifest).length, snapshotLength);
}

const snapshotLengths = new WeakMap<EngineProjectSnapshot, number>();

/** Fails for what doesn't fit into a bundle. */
function archiveByteLength({ assets }: ProjectBundleManifest, manifestLength: number, snapshotLength: number): number {
  // The two share one limit of 8,388,608 bytes: a manifest of 400 and a snapshot of 8,388,300
  // would each fit, but make 8,388,700 together and are refused.
  if (manifestLength + snapshotLength > PROJECT_BUNDLE_METADATA_BYTE_LIMIT) throw metadataTooLarge();
  const entries = [
    { archivePath: PROJECT_BUNDLE_MANIFEST_PATH, byteLength: manifestLength },
    { archivePath: PROJECT_BUNDLE_SNAPSHOT_PATH, byteLength: snapshotLength },
    ...assets,
  ];
  const byteLength = zipByteLength(
    entries.map((entry) => ({ name: entryName(entry.archivePath), byteLength: entry.byteLength })),
  );
  if (byteLength > ZIP_UINT32_MAX) throw archiveTooLarge();
  return byteLength;
}

/**
 * The line break at the end counts as a byte too. Lengths have to be taken from these bytes and
 * not from the text, since a letter such as "é" takes two of them.
 */
const textBytes = (part: object): Uint8Array => Buffer.from(`${stringifyStable(part)}\n`);

export function assertEntryCount(assets: readonly ProjectBundleAsset[]): void {
  // Two more for the manifest and the snapshot, which are entries like the assets.
  if (assets.length + 2 > PROJECT_BUNDLE_ZIP_MAX_ENTRIES) throw tooManyEntries();
}

export function buildProjectBundleManifest(
  ...[snapshot, assets, projectName = snapshot.project.name]: BundleContent
): ProjectBundleManifest {
  return {
    bundleVersion: PROJECT_BUNDLE_VERSION,
    format: PROJECT_BUNDLE_FORMAT,
    projectId: snapshot.projectId,
    projectRevision: snapshot.revision,
    // No import takes a longer one; without any it uses the snapshot's.
    projectName: projectName?.length <= MAX_PROJECT_NAME_LENGTH ? projectName : undefined,
    snapshotPath: PROJECT_BUNDLE_SNAPSHOT_PATH,
    assets: sortAssets(assets).map((asset) => {
      const { assetId, byteLength, mediaType, provenance } = asset;
      const contentHash = lowerHash(asset);
      return { assetId, contentHash, byteLength, mediaType, archivePath: archivePathOf(asset), provenance };
    }),
  };
}

/**
 * Gives a new list and leaves the caller's as it is. The order in the archive hangs on this alone,
 * so the same sounds make the same bundle however they were handed over.
 */
const sortAssets = (assets: readonly ProjectBundleAsset[]): ProjectBundleAsset[] =>
  assets.toSorted((one, other) => lexicalCompare(one.assetId, other.assetId));

/**
 * An asset "a" of type audio/mpeg is placed at assets/a/, followed by its hash in lower case and
 * ".mp3". The id is tested first because it becomes a folder's name.
 */
function archivePathOf(asset: ProjectBundleAsset): string {
  const { assetId, mediaType, absolutePath } = asset;
  if (!ASSET_ID_PATTERN.test(assetId)) throw new ExportServiceError(UNSAFE_ASSET_ID, "asset_failed");
  const extension = extensionForMediaType(mediaType, absolutePath);
  return `${PROJECT_BUNDLE_ASSETS_DIR}/${assetId}/${lowerHash(asset)}.${extension}`;
}

/**
 * The media type goes before the path. "audio/x-wav" is found in the table and gives "wav"; an
 * unknown subtype only loses what isn't a letter or digit. Without a subtype, as in "audio" or
 * "audio/", the path's own extension counts.
 */
export function extensionForMediaType(mediaType: string | undefined, fallbackPath: string): string {
  const subtype = mediaType?.split("/").slice(1).join("/").toLowerCase();
  if (subtype) return EXTENSIONS_BY_SUBTYPE.get(subtype) ?? (subtype.replace(/[^a-z0-9]/g, "") || "bin");
  const extension = extname(fallbackPath).slice(1).toLowerCase();
  return /^[a-z0-9]+$/.test(extension) ? extension : "bin";
}

/** What is wrong with the assets, and with which. The texts are for the log. */
export function validateBundleAssets(assets: readonly ProjectBundleAsset[]): { assetIds: string[]; errors: string[] } {
  const seen = new Set<string>();
  const assetIds = new Set<string>();
  const errors: string[] = [];
  for (const asset of sortAssets(assets)) {
    const { assetId } = asset;
    // Only the second and later assets of an id are reported as duplicates; the first is still
    // examined for faults of its own.
    const error = seen.has(assetId) ? "Project bundle contains a duplicate asset id" : assetFault(asset);
    seen.add(assetId);
    if (!error) continue;
    errors.push(error);
    if (error !== UNSAFE_ASSET_ID) assetIds.add(assetId);
  }
  return { assetIds: [...assetIds], errors };
}

/**
 * Names the first fault only. The stated length is judged as a number here, and nothing looks at
 * the file itself.
 */
function assetFault({ assetId, contentHash, absolutePath, byteLength }: ProjectBundleAsset): string | undefined {
  if (!ASSET_ID_PATTERN.test(assetId)) return UNSAFE_ASSET_ID;
  if (!/^[0-9a-f]{64}$/i.test(contentHash)) return "Bundle asset has an invalid content hash";
  if (absolutePath.includes("\0") || !isAbsolute(absolutePath)) return "Bundle asset is missing a trusted source";
  const hasLength = Number.isInteger(byteLength) && byteLength >= 0 && byteLength <= ZIP_UINT32_MAX;
  return hasLength ? undefined : "Bundle asset has an unsupported byte length";
}
