import type { LocalProjectOperation, ProjectState } from "@corvane/agent";
import { extractProjectAssetIdsFromOperations, usedProjectAssets, valuesEqual } from "@corvane/project-ops";
import { findAssetRow } from "../assets/assetRows.ts";
import { isSameFile } from "../assets/availableAssets.ts";
import { insertOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { completeAssetFacts, recordReferencedAssets } from "../assets/referencedAssetRecords.ts";
import { updateProjectState } from "../projectStateRows.ts";
import { writeEditedNameToCatalog } from "../projects/projectRename.ts";
import type { LocalProjectStore } from "../store.ts";
import { foldLocalFirstHistoryTx } from "./historyFold.ts";
import type { PreparedMutation } from "./preparedMutation.ts";

/** The assets that an entry needs on the hosted service: those that were asked for, then those that it names itself. */
export function requiredAssetIdsOf(
  { appliedOps }: PreparedMutation,
  ...asked: (readonly string[] | undefined)[]
): string[] {
  return [...new Set([...asked.flatMap((ids) => ids ?? []), ...extractProjectAssetIdsFromOperations(appliedOps)])];
}

/**
 * Stores what a mutation made of the project, once its entry, the newest of the log, is written. The project's own row
 * comes last and is written once, with what became of the older entries.
 */
export function storeMutatedProject(
  store: LocalProjectStore,
  { basis, workingSnapshot, touched, workingGeneration, now }: PreparedMutation,
  entry: LocalProjectOperation,
  requiredAssetIds: readonly string[],
): ProjectState {
  const { projectId } = basis.state;
  if (requiredAssetIds.length > 0) {
    recordReferencedAssets(store, basis.snapshot, requiredAssetIds, now);
    completeAssetFacts(store, touched, requiredAssetIds, now);
    insertOperationAssetDependencies(store, entry.id, projectId, requiredAssetIds, now);
  }
  const changes = { workingSnapshot, workingGeneration, updatedAt: now };
  const last = basis.pending.at(-1);
  const { confirmedSnapshot } = foldLocalFirstHistoryTx(store, {
    state: { ...basis.state, ...changes },
    pending: [...basis.pending, entry],
    committingNewest: true,
    ...(last && { known: { throughLocalSequence: last.localSequence, snapshot: basis.snapshot } }),
    now,
  });
  const stored = { ...changes, ...(confirmedSnapshot && { confirmedSnapshot }) };
  updateProjectState(store, projectId, stored);
  const { name } = workingSnapshot.project;
  if (name !== basis.state.workingSnapshot.project.name) writeEditedNameToCatalog(store, projectId, name, now);
  return { ...basis.state, ...stored };
}

/**
 * A file that grew while it was imported is another than the one that was looked at. No confirmation could take in an edit
 * that names it so, and nothing after that would be sent. What the project plays like that already is left alone.
 */
export function assertSameFiles(store: LocalProjectStore, { basis, appliedOps, touched }: PreparedMutation): void {
  const assetIds = new Set(extractProjectAssetIdsFromOperations(appliedOps));
  if (assetIds.size === 0) return;
  for (const { asset } of usedProjectAssets(touched)) {
    if (!assetIds.has(asset.assetId)) continue;
    const known = findAssetRow(store, touched.projectId, asset.assetId);
    if (!known?.content_hash || isSameFile(known, asset)) continue;
    if (usedProjectAssets(basis.snapshot).some((used) => valuesEqual(used.asset, asset))) continue;
    throw new Error(`Asset "${asset.assetId}" is another file in project "${touched.projectId}"`);
  }
}
