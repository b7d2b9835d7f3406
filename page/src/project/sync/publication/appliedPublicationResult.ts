/*
 * Works out how a project looks in the list once a publication step has returned its result. The
 * catalog entry, where there is one, gives a new line. The line's former error and sound issues
 * are taken off, and put back only while the project is blocked and the result brings none of its
 * own.
 */
import type { CatalogEntry } from "@corvane/agent";
import { toProjectListEntry, withCarriedCounts } from "../../core/catalog/projectListEntry.ts";
import { type PublishableProject, publicationBlockedGuidance } from "./publicationGuidance.ts";
import type { PublicationResult } from "./publicationResult.ts";

/** The project's line in the list after a step of its publication. */
export function applyPublicationResultToProject(
  project: PublishableProject,
  result: PublicationResult,
  entry: CatalogEntry | null,
): PublishableProject {
  const [listed] = entry ? withCarriedCounts([toProjectListEntry(entry)], [project]) : [project];
  const { publicationError: _, publicationAssetIssues: __, ...base }: PublishableProject = listed;
  if (base.lifecycle !== "publish_blocked") {
    const error = publicationErrorOfResult(result);
    return error ? { ...base, publicationError: error } : base;
  }
  // A later result needn't name sounds: `server_blocked` has none, so the issues shown before
  // stay.
  const issues = assetIssuesOf(result);
  return {
    ...base,
    publicationError: publicationErrorOfResult(result) ?? project.publicationError,
    publicationAssetIssues: issues.length > 0 ? issues : project.publicationAssetIssues,
  };
}

/** Null when nothing holds the publication up. */
export function publicationErrorOfResult(result: PublicationResult): string | null {
  if (!("blockingError" in result)) return null;
  const { blockingError } = result;
  const assetIssues = assetIssuesOf(result);
  if (assetIssues.length > 0)
    return publicationBlockedGuidance({ publicationError: blockingError, assetIssues }).detail;
  // `||` and not `??`: an empty reason would otherwise be dropped above as no error.
  return blockingError || "Publication blocked";
}

const assetIssuesOf = (result: PublicationResult) => (result.outcome === "blocked" ? result.assetIssues : []);
