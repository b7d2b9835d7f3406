import { hasConflictedOperations, hasUnsettledOperations } from "./operationLog.ts";
import type { ReplayBasis } from "./records/projectState.ts";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

export function readReplayBasis(store: LocalProjectStore, projectId: string): ReplayBasis {
  const query = statement<{ replay_basis: string }>(
    store,
    "SELECT replay_basis FROM project_state WHERE project_id = ?",
  );
  return query.get(projectId)?.replay_basis === "stored_snapshot" ? "stored_snapshot" : "confirmed";
}

export function setReplayBasis(store: LocalProjectStore, projectId: string, basis: ReplayBasis): void {
  statement(store, "UPDATE project_state SET replay_basis = ? WHERE project_id = ?").run(basis, projectId);
}

/**
 * Whether the working snapshot is more than a replay gives. That has nothing of an entry in conflict: the user goes on seeing
 * and editing it until they have decided what is to become of it.
 */
export function standsForItself(store: LocalProjectStore, projectId: string): boolean {
  return hasConflictedOperations(store, projectId) || readReplayBasis(store, projectId) === "stored_snapshot";
}

/** Whether a confirmation has to leave the working snapshot as it is. */
export function retainsStoredWorkingSnapshot(store: LocalProjectStore, projectId: string): boolean {
  return standsForItself(store, projectId) && hasUnsettledOperations(store, projectId);
}

/** The stored snapshot need not stand for itself once nothing is left that might not replay. */
export function clearReplayBasisWhenSettled(store: LocalProjectStore, projectId: string): void {
  if (!hasUnsettledOperations(store, projectId)) setReplayBasis(store, projectId, "confirmed");
}
