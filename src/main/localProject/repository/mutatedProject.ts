import type { LocalProjectOperation, ProjectState } from "@corvane/agent";
import { extractProjectAssetIdsFromOperations } from "@corvane/project-ops";
import { foldLocalFirstHistoryTx } from "./historyFold.ts";
import { insertOperationAssetDependencies } from "./operationAssetDependencies.ts";
import type { PreparedMutation } from "./preparedMutation.ts";
import { updateProjectState } from "./projectStateRows.ts";
import { recordReferencedAssets } from "./referencedAssetRecords.ts";
import type { LocalProjectStore } from "./store.ts";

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
  { basis, workingSnapshot, workingGeneration, now }: PreparedMutation,
  entry: LocalProjectOperation,
  requiredAssetIds: readonly string[],
): ProjectState {
  const { projectId } = basis.state;
  if (requiredAssetIds.length > 0) {
    recordReferencedAssets(store, basis.snapshot, requiredAssetIds, now);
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
  return { ...basis.state, ...stored };
}
