import { join } from "node:path";
import { AudioSidecarError, type ListedProjectAsset, type ProjectAsset } from "@corvane/agent";
import { computeContentHash, regularFileIdentity } from "../localProject/assetFiles/assetFileStore.ts";
import {
  inferExtensionFromPath,
  PROJECTS_DIR_NAME,
  resolvePathWithinRoot,
  resolveProjectRoot,
} from "../localProject/assetFiles/assetPaths.ts";
import { LOG_TAG } from "./logTag.ts";
import { resolveSampleAssetAllowedPath } from "./paths/sampleAssetPath.ts";

/** As many files as a very large project has, with room for the next ones. */
const MAX_VERIFIED_FILES = 4096;

export interface AssetCatalog {
  getProjectAsset(projectId: string, assetId: string): Promise<ProjectAsset | null>;
  markProjectAssetInvalid(projectId: string, assetId: string): void;
  markProjectAssetPresent(projectId: string, assetId: string): void;
}

interface VerifiedProjectAssetRequest {
  repo: AssetCatalog;
  userDataPath: string;
  projectId: string;
  assetId: string;
  /** What the caller takes the file for. */
  expectedContentHash?: string;
  expectedByteLength?: number;
  /** Where the sound is missed, if it is. */
  surface?: "playback" | "export";
}

export interface VerifiedProjectAsset {
  absolutePath: string;
  contentHash: string;
  byteLength: number;
  mediaType?: string;
}

interface FileIdentity {
  byteLength: number;
  identity: string;
}

/** Finds the file of a project's sound and proves that it is the one that the project's catalog means. */
export async function resolveVerifiedProjectAsset(request: VerifiedProjectAssetRequest): Promise<VerifiedProjectAsset> {
  const { repo, userDataPath, projectId, assetId, expectedContentHash, expectedByteLength } = request;
  const asset = await repo.getProjectAsset(projectId, assetId);
  const notPresent = (): Error => {
    recordMissingSound(asset, request, "missing");
    return new Error(`Project audio asset is not present in the trusted catalog: ${assetId}`);
  };
  const isInvalid = asset?.localState === "invalid";
  if (!(isInvalid || asset?.localState === "present") || !asset.contentHash || !asset.localRelativePath) {
    throw notPresent();
  }
  const { contentHash, byteLength, mediaType } = asset;
  if (expectedContentHash !== undefined && expectedContentHash !== contentHash) {
    throw new Error(`Project audio asset metadata content hash disagrees with the trusted catalog: ${assetId}`);
  }
  if (expectedByteLength !== undefined && expectedByteLength !== byteLength) {
    throw new Error(`Project audio asset metadata byte length disagrees with the trusted catalog: ${assetId}`);
  }

  const projectRoot = resolveProjectRoot(join(userDataPath, PROJECTS_DIR_NAME), projectId);
  const absolutePath = resolveSampleAssetAllowedPath(
    userDataPath,
    resolvePathWithinRoot(projectRoot, asset.localRelativePath),
  );
  if (isInvalid) {
    // Somebody may have put the right file back, and a project's own recording can't be had again.
    if (!(await isIntact(absolutePath, { contentHash, byteLength }))) throw notPresent();
    repo.markProjectAssetPresent(projectId, assetId);
  }
  const invalidate = (message: string): Error => {
    repo.markProjectAssetInvalid(projectId, assetId);
    recordMissingSound(asset, request, "hash");
    return new Error(message);
  };

  const lengthFailure = `Project audio asset byte length verification failed: ${assetId}`;
  const file = identityOf(absolutePath);
  if (file === "unreadable") throw unreadable(lengthFailure);
  if (file === "missing" && asset.remoteState !== "available") {
    // It may come back: a disk wasn't connected, or the file was set aside as unused just when it was needed again.
    recordMissingSound(asset, request, "missing");
    throw new Error(lengthFailure);
  }
  // One that the hosted service has too is downloaded again once it counts as invalid.
  if (file === "missing" || file?.byteLength !== byteLength) throw invalidate(lengthFailure);

  const hashFailure = `Project audio asset content hash verification failed: ${assetId}`;
  const found = await contentHashOf(absolutePath, file);
  // A file that can't be read just now may be intact, and a project's own recording can't be had again.
  if (found === null) throw unreadable(hashFailure);
  if (found !== contentHash) throw invalidate(hashFailure);
  return { absolutePath, contentHash, byteLength, mediaType };
}

/** By its code, whoever plays the song knows that it can go on without the sound, and look for it again. */
const unreadable = (message: string) => new AudioSidecarError("asset_unreadable", message, { recoverable: true });

export interface ListedAssets {
  listProjectAssets(projectId: string): Promise<ListedProjectAsset[]>;
  markProjectAssetPresent(projectId: string, assetId: string): void;
}

/** The project's sounds. Those that count as damaged are looked at once more: the right file may be back. */
export async function listReviewedAssets(
  repo: ListedAssets,
  projectsFolder: string,
  projectId: string,
): Promise<ListedProjectAsset[]> {
  const reviewed: ListedProjectAsset[] = [];
  for (const asset of await repo.listProjectAssets(projectId)) {
    const { assetId, localState, localRelativePath, contentHash, byteLength } = asset;
    const isBack =
      localState === "invalid" &&
      Boolean(localRelativePath && contentHash) &&
      (await isIntact(resolvePathWithinRoot(resolveProjectRoot(projectsFolder, projectId), localRelativePath!), {
        contentHash: contentHash!,
        byteLength,
      }));
    if (isBack) repo.markProjectAssetPresent(projectId, assetId);
    reviewed.push(isBack ? { ...asset, localState: "present" } : asset);
  }
  return reviewed;
}

const verifiedHashByPath = new Map<string, { identity: string; contentHash: string }>();

/** Null when the file couldn't be read, or was changed meanwhile. Each state of a file is read only once. */
export async function contentHashOf(path: string, { identity }: FileIdentity): Promise<string | null> {
  const verified = verifiedHashByPath.get(path);
  let contentHash = verified?.identity === identity ? verified.contentHash : null;
  if (contentHash === null) {
    try {
      contentHash = await computeContentHash(path);
      if (regularFileIdentity(path).identity !== identity) return null;
    } catch (error) {
      console.warn(LOG_TAG, `"${path}" can't be verified:`, error);
      return null;
    }
  }
  verifiedHashByPath.delete(path);
  verifiedHashByPath.set(path, { identity, contentHash });
  if (verifiedHashByPath.size > MAX_VERIFIED_FILES) {
    verifiedHashByPath.delete(verifiedHashByPath.keys().next().value!);
  }
  return contentHash;
}

async function isIntact(path: string, expected: { contentHash: string; byteLength: number }): Promise<boolean> {
  const file = identityOf(path);
  if (file === null || typeof file === "string" || file.byteLength !== expected.byteLength) return false;
  return (await contentHashOf(path, file)) === expected.contentHash;
}

/** Null for what is no regular file. */
function identityOf(path: string): FileIdentity | null | "missing" | "unreadable" {
  try {
    return regularFileIdentity(path);
  } catch (error) {
    const { code } = ((error as Error).cause ?? {}) as NodeJS.ErrnoException;
    if (code === undefined) return null;
    return code === "ENOENT" ? "missing" : "unreadable";
  }
}

const FORMAT_OF_SUBTYPE: Readonly<Record<string, string>> = { mpeg: "mp3", wave: "wav", "x-wav": "wav" };

/** What the host is to read the file as. Downloaded sounds are all called "bin", so there the media type says it. */
export function inferProjectAssetExtension(path: string, mediaType?: string): string {
  const extension = inferExtensionFromPath(path);
  if (extension !== "bin") return extension;
  const subtype = mediaType?.split("/")[1]?.toLowerCase();
  return subtype ? (FORMAT_OF_SUBTYPE[subtype] ?? subtype) : "bin";
}

function recordMissingSound(
  asset: ProjectAsset | null,
  { surface }: VerifiedProjectAssetRequest,
  errorClass: "missing" | "hash",
): void {
  if (!asset?.generatedProvenance || !surface) return;
  recordSoundAuthoringMetric({ event: "generated_asset_missing_source", surface, errorClass });
}

export function recordSoundAuthoringMetric(metric: object): void {
  console.info("[sound-authoring-metric]", metric);
}
