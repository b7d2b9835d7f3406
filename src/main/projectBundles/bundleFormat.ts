import type { ProjectBundleAsset } from "../export/index.ts";

// A bundle is a ZIP file with the manifest, the snapshot and the file of each sound that the project plays, in this order.

export const PROJECT_BUNDLE_FORMAT = "ravo.project_bundle";
export const PROJECT_BUNDLE_VERSION = 1;
export const PROJECT_BUNDLE_MANIFEST_PATH = "manifest.json";
export const PROJECT_BUNDLE_SNAPSHOT_PATH = "snapshot.json";
export const PROJECT_BUNDLE_ASSETS_DIR = "assets";
/** Of manifest and snapshot together. */
export const PROJECT_BUNDLE_METADATA_BYTE_LIMIT = 8 * 1024 * 1024;
/** In UTF-16 code units. */
export const MAX_PROJECT_NAME_LENGTH = 512;

/** No chunk is larger, neither of what is written nor of what is read. With smaller ones a large file takes far longer. */
export const PROJECT_BUNDLE_READ_BUFFER_BYTES = 1024 * 1024;

export interface ProjectBundleManifest {
  bundleVersion: typeof PROJECT_BUNDLE_VERSION;
  format: typeof PROJECT_BUNDLE_FORMAT;
  projectId: string;
  projectRevision: number;
  projectName?: string;
  snapshotPath: typeof PROJECT_BUNDLE_SNAPSHOT_PATH;
  assets: ManifestAsset[];
}

interface ManifestAsset extends Omit<ProjectBundleAsset, "absolutePath"> {
  /** The name of its entry. */
  archivePath: string;
}
