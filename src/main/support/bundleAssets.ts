import { extname } from "node:path";
import type { ProjectAsset, StoredAssetProvenance } from "@corvane/agent";
import { AUDIO_FILE_EXTENSIONS } from "@corvane/agent-contracts";
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import { redactGeneratedAssetProvenance } from "@corvane/sound-catalog";

/** Also names under which sound comes from elsewhere. */
export const AUDIO_EXTENSIONS = [...AUDIO_FILE_EXTENSIONS, "wave", "oga", "m4a"].map((extension) => `.${extension}`);

/** A file that comes along in a project bundle. */
export interface BundleAsset {
  assetId: string;
  contentHash: string;
  byteLength: number;
  mediaType?: string;
  absolutePath: string;
  provenance?: StoredAssetProvenance;
}

/** The asset's file, once its size and hash have been found to be those that the project expects. */
export type VerifyAsset = (
  projectId: string,
  assetId: string,
  expected: { contentHash: string; byteLength: number },
) => Promise<Pick<BundleAsset, "absolutePath" | "contentHash" | "byteLength">>;

interface BundleAssetSources {
  repository: { listProjectAssets(projectId: string): Promise<readonly ProjectAsset[]> };
  verifyAsset: VerifyAsset;
}

/** What the project plays and this device holds undamaged. */
export async function loadAvailableBundleAssets(
  { repository, verifyAsset }: BundleAssetSources,
  projectId: string,
  snapshot: EngineProjectSnapshot,
): Promise<BundleAsset[]> {
  const rows = new Map((await repository.listProjectAssets(projectId)).map((row) => [row.assetId, row]));
  const assets: BundleAsset[] = [];
  for (const { asset } of discoverProjectAssets(snapshot).sort((a, b) => compareIds(a.asset, b.asset))) {
    const { assetId, contentHash, byteLength } = asset;
    const row = rows.get(assetId);
    const isHere = row?.localState === "present" || row?.localState === "invalid";
    if (!isHere || !row.contentHash || !Number.isSafeInteger(row.byteLength)) continue;
    try {
      const file = await verifyAsset(projectId, assetId, { contentHash, byteLength });
      assets.push({
        assetId,
        contentHash: file.contentHash,
        byteLength: file.byteLength,
        absolutePath: file.absolutePath,
        ...(row.mediaType && { mediaType: row.mediaType }),
        // What a user has asked a sound generator for is nobody else's business.
        ...(row.generatedProvenance && { provenance: redactGeneratedAssetProvenance(row.generatedProvenance) }),
      });
    } catch (error) {
      console.debug(`[support] The asset ${assetId} is left out of the project bundle:`, error);
    }
  }
  return assets;
}

/**
 * As many assets as fit. The small ones come first, and audio last: it is large, and a fault can mostly be found without.
 */
export function selectAssetsWithinBudget(
  assets: readonly BundleAsset[],
  fits: (assets: readonly BundleAsset[]) => boolean,
): { included: BundleAsset[]; omitted: BundleAsset[] } {
  if (!fits([])) return { included: [], omitted: [...assets] };
  const included: BundleAsset[] = [];
  const omitted: BundleAsset[] = [];
  const byWorth = [...assets].sort(
    (a, b) => Number(isAudio(a)) - Number(isAudio(b)) || a.byteLength - b.byteLength || compareIds(a, b),
  );
  for (const asset of byWorth) {
    if (fits([...included, asset])) included.push(asset);
    else omitted.push(asset);
  }
  return { included, omitted };
}

const isAudio = ({ mediaType, absolutePath }: BundleAsset): boolean =>
  mediaType?.toLowerCase().startsWith("audio/") || AUDIO_EXTENSIONS.includes(extname(absolutePath).toLowerCase());

/** By code unit, so that the same project gives the same bundle under any locale. */
const compareIds = (a: { assetId: string }, b: { assetId: string }): number =>
  a.assetId < b.assetId ? -1 : Number(a.assetId > b.assetId);
