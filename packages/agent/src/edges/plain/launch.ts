/*
 * Declares how a project file becomes a project, whether the user picks it or the studio was
 * opened with it. Both imports share one outcome and add a status for when there was nothing to
 * import: "cancelled" from the chooser, "none" at launch.
 */
import type { CatalogEntry } from "../localProject/catalog.ts";
import { plainChannel, plainEvent } from "./plainEdge.ts";

export interface ProjectFileImportFailure {
  status: "failure";
  code: "invalid_bundle" | "unsupported_version" | "asset_failed" | "import_failed";
  message: string;
}

export type ProjectFileImportOutcome = { status: "success"; catalog: CatalogEntry } | ProjectFileImportFailure;

/** Who the new project belongs to. */
export interface ProjectFileOwner {
  /**
   * Can be missing, but the record around it can't: both imports require their one argument.
   */
  ownerUserId?: string;
}

export const projectBundleEdge = {
  importWithChooser: plainChannel<(owner: ProjectFileOwner) => { status: "cancelled" } | ProjectFileImportOutcome>(
    "project-bundle/import-with-chooser",
    1,
  ),
};

/** What the studio was opened with. */
export const launchEdge = {
  getRequest: plainChannel<() => { projectUrls: string[] }>("launch/get-request"),
  hasProjectFile: plainChannel<() => boolean>("launch/has-project-file"),
  takeProjectFile: plainChannel<(owner: ProjectFileOwner) => { status: "none" } | ProjectFileImportOutcome>(
    "launch/take-project-file",
    1,
  ),
};

/**
 * `projectFile` carries nothing, so the page has to ask for the file with `takeProjectFile`.
 * `deepLink` brings its text along.
 */
export const launchEvents = {
  projectFile: plainEvent("launch/project-file"),
  deepLink: plainEvent<string>("deep-link"),
};
