/*
 * Turns the sounds that a project snapshot refers to into a list of local files ready for
 * bundling. The store's rows tell whether a sound is there at all, while the snapshot tells which
 * content it must have. Sounds are taken one after another in the order of their ids, and the
 * first that fails ends the whole load with its id in the error. A caller therefore gets the
 * complete list or none.
 */
import type { ListedProjectAsset } from "@corvane/agent";
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import { type RedactedGeneratedAssetProvenance, redactGeneratedAssetProvenance } from "@corvane/sound-catalog";
import { type AssetCatalog, resolveVerifiedProjectAsset } from "../audioSidecar/index.ts";
import { ExportServiceError } from "./exportErrors.ts";
import { lexicalCompare } from "./exportResults.ts";

export interface ProjectBundleAsset {
  assetId: string;
  contentHash: string;
  byteLength: number;
  mediaType?: string;
  absolutePath: string;
  /** Without the prompt, which is the user's own. */
  provenance?: RedactedGeneratedAssetProvenance;
}

export interface BundleAssetSource extends AssetCatalog {
  listProjectAssets(projectId: string): Promise<ListedProjectAsset[]>;
}

/** The files of all sounds that the project uses, each read and found to be the right one. */
export async function loadBundleAssets({
  repo,
  projectId,
  snapshot,
  userDataPath,
}: {
  repo: BundleAssetSource;
  projectId: string;
  snapshot: EngineProjectSnapshot;
  userDataPath: string;
}): Promise<ProjectBundleAsset[]> {
  // Read once before the loop, so all sounds are judged by the same listing.
  const catalog = new Map((await repo.listProjectAssets(projectId)).map((asset) => [asset.assetId, asset]));
  const used = discoverProjectAssets(snapshot).map(({ asset }) => asset);
  const bundled: ProjectBundleAsset[] = [];
  // Sorting changes the array in place, which is fine for the fresh one that map has just made.
  // The order of the clips doesn't affect the result.
  for (const { assetId, contentHash, byteLength } of used.sort((a, b) => lexicalCompare(a.assetId, b.assetId))) {
    const row = catalog.get(assetId);
    const missing = { missingAssetIds: [assetId] };
    // A sound that was missing for a while may be whole again: reading it tells.
    if (row?.localState !== "present" && row?.localState !== "invalid") {
      throw new ExportServiceError("Bundle asset is not present locally", "asset_failed", missing);
    }
    // A length of 0 passes, but an absent length, a fraction or an empty hash doesn't.
    if (!row.contentHash || !Number.isSafeInteger(row.byteLength)) {
      throw new ExportServiceError("Bundle asset metadata is incomplete", "asset_failed", missing);
    }
    // The expected hash and length are the snapshot's, not the row's: a row that has since come to
    // describe other content can't slip into the bundle.
    const file = await resolveVerifiedProjectAsset({
      repo,
      userDataPath,
      projectId,
      assetId,
      expectedContentHash: contentHash,
      expectedByteLength: byteLength,
      surface: "export",
    }).catch((error) => {
      throw new ExportServiceError("Bundle asset is missing or damaged", "asset_failed", missing, error);
    });
    const { mediaType, generatedProvenance } = row;
    // Optional fields are left out instead of being set to undefined, so the key exists just where
    // there is a value.
    bundled.push({
      assetId,
      contentHash: file.contentHash,
      byteLength: file.byteLength,
      ...(mediaType !== undefined && { mediaType }),
      absolutePath: file.absolutePath,
      ...(generatedProvenance && { provenance: redactGeneratedAssetProvenance(generatedProvenance) }),
    });
  }
  return bundled;
}
