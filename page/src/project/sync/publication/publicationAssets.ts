import type { ProjectAsset } from "@corvane/agent";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";

/**
 * Why a sound holds a publication up. The first that an issue of a list has speaks for the list. The last four are only
 * read from what was written down.
 */
export const PUBLICATION_ISSUE_CODES = [
  "referenced_only",
  "missing",
  "local_missing",
  "local_invalid",
  "local_deleted",
  "upload_failed",
  "upload_pending",
  "uploading",
  "not_cloud_available",
] as const;
export type PublicationIssueCode = (typeof PUBLICATION_ISSUE_CODES)[number];

export interface PublicationAssetIssue {
  readonly assetId: string;
  readonly code: PublicationIssueCode;
  /** Kept with the attempt: after a restart, the code is recognised by it. */
  readonly message: string;
}

/** What this device can't upload of the given sounds. */
export async function findAssetIssues(
  projectId: string,
  assetIds: readonly string[],
): Promise<readonly PublicationAssetIssue[]> {
  const issues: PublicationAssetIssue[] = [];
  for (const assetId of assetIds) {
    const issue = issueOf(assetId, await requireLocalProjectBridge().getProjectAsset(projectId, assetId));
    if (issue) issues.push(issue);
  }
  return issues;
}

function issueOf(assetId: string, asset: ProjectAsset | null): PublicationAssetIssue | null {
  const issue = (code: PublicationIssueCode, text: string) => ({ assetId, code, message: `Asset ${assetId} ${text}` });
  if (!asset) return issue("missing", "is referenced by the project but has no local catalog record.");
  if (asset.storageMode === "referenced") {
    const advice = "Import or collect it before publishing.";
    return issue("referenced_only", `is referenced but not collected locally. ${advice}`);
  }
  switch (asset.localState) {
    case "missing":
      return issue("local_missing", "is missing from local storage.");
    case "invalid":
      return issue("local_invalid", "failed local validation and must be re-imported.");
    case "deleted":
      return issue("local_deleted", "was deleted locally and must be re-imported.");
    default:
      return null;
  }
}

export function blockedMessage(issues: readonly PublicationAssetIssue[]): string {
  const messages = issues.map(({ message }) => message).join(" ");
  return issues.length === 1 ? messages : `Publication is blocked until ${issues.length} assets are ready. ${messages}`;
}

export async function areAssetsCloudReady(projectId: string, assetIds: readonly string[]): Promise<boolean> {
  for (const assetId of assetIds) {
    const asset = await requireLocalProjectBridge().getProjectAsset(projectId, assetId);
    if (asset?.remoteState !== "available") return false;
  }
  return true;
}
