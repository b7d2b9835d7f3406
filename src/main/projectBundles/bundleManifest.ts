/*
 * Turns an unknown value into a manifest whose fields have been checked. Format and version are
 * looked at first, by hand, so that a foreign file and a bundle of a newer version each get a
 * message of their own; the schema then judges the rest. That no asset is listed twice isn't in
 * the schema and is checked last.
 */
import { isRecord } from "@corvane/sound-catalog";
import { z } from "zod";
import { ASSET_ID_PATTERN } from "../localProject/assetFiles/assetPaths.ts";
import {
  MAX_PROJECT_NAME_LENGTH,
  PROJECT_BUNDLE_FORMAT,
  PROJECT_BUNDLE_SNAPSHOT_PATH,
  PROJECT_BUNDLE_VERSION,
} from "./bundleFormat.ts";
import { ProjectBundleImportError } from "./importError.ts";
import { PROJECT_BUNDLE_ZIP_MAX_ENTRIES, ZIP_UINT16_MAX, ZIP_UINT32_MAX } from "./zipFormat.ts";

/**
 * The hash may have capitals in the manifest but comes out in lower case. Keys that aren't named
 * here are dropped.
 */
const importedAssetSchema = z.object({
  assetId: z.string().regex(ASSET_ID_PATTERN),
  contentHash: z
    .string()
    .regex(/^[0-9a-f]{64}$/i)
    .toLowerCase(),
  byteLength: z.int().min(0).max(ZIP_UINT32_MAX),
  mediaType: z.string().max(255).optional(),
  archivePath: z.string().min(1).max(ZIP_UINT16_MAX),
  provenance: z.unknown().optional(),
});

/** Of which project the bundle was made counts for nothing: it becomes a new one. */
const importedManifestSchema = z.object({
  bundleVersion: z.literal(PROJECT_BUNDLE_VERSION),
  format: z.literal(PROJECT_BUNDLE_FORMAT),
  projectName: z.string().max(MAX_PROJECT_NAME_LENGTH).optional(),
  snapshotPath: z.literal(PROJECT_BUNDLE_SNAPSHOT_PATH),
  assets: z.array(importedAssetSchema).max(PROJECT_BUNDLE_ZIP_MAX_ENTRIES),
});

export type ImportedManifest = z.infer<typeof importedManifestSchema>;
export type ImportedAsset = ImportedManifest["assets"][number];

export function parseProjectBundleManifest(value: unknown): ImportedManifest {
  const { format, bundleVersion } = isRecord(value) ? value : {};
  if (format !== PROJECT_BUNDLE_FORMAT) {
    throw new ProjectBundleImportError("Project bundle manifest has an unknown format.");
  }
  // A lower number, or a text such as "2", passes here and fails at the schema's literal as an
  // invalid bundle.
  if (typeof bundleVersion === "number" && bundleVersion > PROJECT_BUNDLE_VERSION) {
    const message = "Project bundle version is newer than this Studio supports.";
    throw new ProjectBundleImportError(message, "unsupported_version");
  }
  const { data: manifest, error } = importedManifestSchema.safeParse(value);
  if (!manifest) throw new ProjectBundleImportError("Project bundle manifest is invalid.", "invalid_bundle", error);
  const { assets } = manifest;
  // Texts are compared exactly, so paths that differ only in capitals count as two. An empty list
  // passes.
  const isUnique = (["assetId", "archivePath"] as const).every(
    (field) => new Set(assets.map((asset) => asset[field])).size === assets.length,
  );
  if (!isUnique) throw new ProjectBundleImportError("Project bundle manifest lists an asset twice.");
  return manifest;
}
