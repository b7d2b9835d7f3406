/*
 * Reads a bundle file and makes a new project of it through the repository. The directory leads to
 * the manifest, the manifest is needed to parse the snapshot, and both together tell which sounds
 * to unpack. Those go into a staging folder of this import alone, from which the repository gets
 * their paths. Whether it succeeds or fails, the file is closed and the staging folder removed at
 * the end.
 */
import { randomUUID } from "node:crypto";
import { mkdir, open, rm } from "node:fs/promises";
import { join, posix } from "node:path";
import type { CatalogEntry } from "@corvane/agent";
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import { generatedAssetProvenanceSchema, redactedGeneratedAssetProvenanceSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import type { StagedProjectAsset } from "../localProject/repository/projects/importLocalProject.ts";
import { PROJECT_BUNDLE_MANIFEST_PATH, PROJECT_BUNDLE_SNAPSHOT_PATH } from "./bundleFormat.ts";
import { type ImportedAsset, type ImportedManifest, parseProjectBundleManifest } from "./bundleManifest.ts";
import { parseProjectBundleSnapshot } from "./bundleSnapshot.ts";
import { ProjectBundleImportError } from "./importError.ts";
import { readJsonEntry } from "./readEntry.ts";
import { stageAsset } from "./stageAsset.ts";
import { type BundleDirectory, type OpenBundle, readZipDirectory } from "./zipDirectory.ts";
import { ZIP_UINT32_MAX } from "./zipFormat.ts";

const STAGING_DIRECTORY = "project-bundle-imports";

interface ProjectBundleImport {
  filePath: string;
  userDataPath: string;
  repo: Pick<SqliteLocalProjectRepository, "importLocalProject">;
  ownerUserId?: string | null;
}

/** Makes a new project of the bundle. Leaves nothing behind when it can't. */
export async function importProjectBundleFile({
  filePath,
  userDataPath,
  repo,
  ownerUserId = null,
}: ProjectBundleImport): Promise<CatalogEntry> {
  // Has to be over before this import makes its own folder, because it deletes the folder around
  // all of them.
  await removeLeftImports(userDataPath);
  const stagingPath = join(userDataPath, STAGING_DIRECTORY, randomUUID());
  // Stands before the try because a failure here leaves nothing to clean up: the staging folder is
  // made only once the manifest and snapshot have been read.
  const file = await open(filePath, "r");
  try {
    const status = await file.stat();
    if (!status.isFile()) throw new ProjectBundleImportError("Project bundle is not a file.");
    const bundle = { file, byteLength: status.size };
    const directory = asFirstPacked(await readZipDirectory(bundle));
    const manifest = parseProjectBundleManifest(await readJsonEntry(bundle, directory, PROJECT_BUNDLE_MANIFEST_PATH));
    const snapshot = parseProjectBundleSnapshot(
      await readJsonEntry(bundle, directory, PROJECT_BUNDLE_SNAPSHOT_PATH),
      manifest,
    );
    const assets = await stageAssets(bundle, directory, usedAssets(manifest, snapshot), stagingPath);
    const name = manifest.projectName ?? snapshot.project.name;
    // Awaited here, so that the staged files exist until the repository is done with them. The
    // cleanup below deletes them right after.
    const { catalog } = await repo.importLocalProject({ name, snapshot, assets, ownerUserId });
    return catalog;
  } finally {
    // A failed cleanup is ignored, as it would otherwise hide the first error or turn a finished
    // import into a failure.
    await file.close().catch(() => {});
    await rm(stagingPath, { recursive: true, force: true }).catch(() => {});
  }
}

/** Those of a studio that was killed meanwhile: once, as from then on somebody may be importing. */
export function removeLeftImports(userDataPath: string): Promise<void> {
  const left = join(userDataPath, STAGING_DIRECTORY);
  // The promise stays in the map after it has settled. Imports at the same time wait for one
  // removal, and later ones find it done and delete nothing, so the folders of running imports
  // survive. A failed removal isn't tried again either.
  const removal = removals.get(left) ?? rm(left, { recursive: true, force: true }).catch(() => {});
  removals.set(left, removal);
  return removal;
}

/**
 * By path and for the life of the process, so that each data folder has its own first removal.
 */
const removals = new Map<string, Promise<void>>();

/**
 * Who has unpacked a bundle to look inside packs it again as their system does it: some write "\\" in the names, and most
 * put the folder around everything.
 */
function asFirstPacked(entries: BundleDirectory): BundleDirectory {
  const names = new Map([...entries].map(([name, entry]) => [name.replaceAll("\\", "/"), entry]));
  if (names.has(PROJECT_BUNDLE_MANIFEST_PATH)) return names;
  // With "My song/manifest.json" the folder around is "My song", and "My song/assets/a" becomes
  // "assets/a". An entry outside, such as "__MACOSX/b", becomes "../__MACOSX/b". Without a
  // manifest the folder is ".", and it is the reading of the manifest that fails.
  const manifest = [...names.keys()].find((name) => posix.basename(name) === PROJECT_BUNDLE_MANIFEST_PATH) ?? "";
  const around = posix.dirname(manifest);
  return new Map([...names].map(([name, entry]) => [posix.relative(around, name), entry]));
}

interface UsedAsset extends ImportedAsset {
  reference: ReturnType<typeof discoverProjectAssets>[number]["asset"];
}

function usedAssets({ assets }: ImportedManifest, snapshot: EngineProjectSnapshot): UsedAsset[] {
  // Assets that the manifest lists but the snapshot doesn't use drop out here, and are neither
  // unpacked nor counted in the size below.
  const references = new Map(discoverProjectAssets(snapshot).map(({ asset }) => [asset.assetId, asset]));
  const used = assets.flatMap((asset) => {
    const reference = references.get(asset.assetId);
    return reference ? [{ ...asset, reference }] : [];
  });
  // Adds up the declared sizes before anything is unpacked, so that too large a bundle writes
  // nothing to the disk.
  if (used.reduce((total, { byteLength }) => total + byteLength, 0) > ZIP_UINT32_MAX) {
    throw new ProjectBundleImportError("Project bundle assets exceed the supported size limit.");
  }
  return used;
}

async function stageAssets(
  bundle: OpenBundle,
  directory: BundleDirectory,
  assets: readonly UsedAsset[],
  stagingPath: string,
): Promise<StagedProjectAsset[]> {
  await mkdir(stagingPath, { recursive: true });
  const staged: StagedProjectAsset[] = [];
  for (const [index, asset] of assets.entries()) {
    const { assetId, contentHash, byteLength, archivePath, reference } = asset;
    const entry = directory.get(archivePath);
    if (!entry) {
      throw new ProjectBundleImportError(`Bundle asset "${assetId}" is missing from the archive.`, "asset_failed");
    }
    // Named by position, so a path from the archive doesn't decide where the file goes, and no two
    // assets share a name.
    const stagedPath = join(stagingPath, `${index}.asset`);
    await stageAsset(bundle, entry, asset, stagedPath);
    // The media type in the snapshot counts, and that of the manifest only fills in where it is
    // undefined.
    const { mediaType = asset.mediaType, durationSeconds, channels, sampleRate } = reference;
    staged.push({
      assetId,
      contentHash,
      byteLength,
      stagedPath,
      mediaType,
      durationSeconds,
      channels,
      sampleRate,
      extension: extensionOf(archivePath),
      generatedProvenance: provenanceSchema.safeParse(asset.provenance).data,
    });
  }
  return staged;
}

/**
 * Provenance that fits neither schema becomes undefined through safeParse. The sound is then
 * imported without it, and the import goes on.
 */
const provenanceSchema = z.union([generatedAssetProvenanceSchema, redactedGeneratedAssetProvenanceSchema]);

/**
 * "assets/kick.WAV" gives "wav". No extension, more than 16 characters or anything but letters and
 * digits gives "bin".
 */
function extensionOf(archivePath: string): string {
  const extension = posix.extname(archivePath).slice(1).toLowerCase();
  return /^[a-z0-9]{1,16}$/.test(extension) ? extension : "bin";
}
