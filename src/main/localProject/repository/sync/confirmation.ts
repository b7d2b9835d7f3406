/*
 * Settles a sent operation as confirmed in the local log and moves the project on to the revision
 * that the service gave it. The entry is looked up by its client id, and its state decides the
 * path: an early return, a refusal, a late answer that only settles the entry, or a new confirmed
 * snapshot. Log writes come before the advance, which then puts what is still pending on top and
 * writes the project state.
 */
import { randomUUID } from "node:crypto";
import type { ConfirmOperationInput, ConfirmOperationOutcome, OperationStatus } from "@corvane/agent";
import { EMPTY_PROJECT_PROJECTION_CHANGE, requireConfirmedRevision } from "@corvane/project-ops";
import { findOperationByClientOpId, nextLocalSequence } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { carryReplayOver } from "../replay.ts";
import type { LocalProjectStore } from "../store.ts";
import { cameWithSnapshot, insertSettledEntry, markOwnOperationConfirmed } from "./acceptedOperations.ts";
import { advanceConfirmedSnapshot } from "./confirmedAdvance.ts";
import { applyAcceptedOps, assertContiguous, rememberEdit, takeInRemoteHistory } from "./remoteHistory.ts";

/** What was sent can't be confirmed: it has been taken back since, or is another device's. */
export class ConfirmStatusConflictError extends Error {
  override readonly name = "ConfirmStatusConflictError";
  readonly status: OperationStatus;

  constructor(status: OperationStatus) {
    super(`Cannot confirm operation in status "${status}"`);
    this.status = status;
  }
}

/** The hosted service has accepted an operation that this device had sent. */
export function confirmOperation(store: LocalProjectStore, input: ConfirmOperationInput): ConfirmOperationOutcome {
  const remoteRevision = requireConfirmedRevision(input.remoteRevision);
  return takeInRemoteHistory(store, input.projectId, () => confirmOperationTx(store, { ...input, remoteRevision }));
}

/**
 * Expects a revision that `confirmOperation` has checked, and a transaction around it, since log
 * entry and project state are written in separate steps.
 */
export function confirmOperationTx(store: LocalProjectStore, input: ConfirmOperationInput): ConfirmOperationOutcome {
  const { projectId, clientOpId, remoteRevision, ops, source, metadata } = input;
  const before = requireProjectState(store, projectId);
  const entry = findOperationByClientOpId(store, projectId, clientOpId);
  // A repeated confirmation writes nothing: the state goes back with an empty change and an
  // unmoved generation.
  if (entry?.status === "confirmed") {
    const change = EMPTY_PROJECT_PROJECTION_CHANGE;
    return { ...projectedState(before, before.workingGeneration, change), ...change, duplicate: true };
  }
  // The answer may be late: then the entry only has to go from the local work, where it would count a second time.
  const isTakenIn = entry !== null && cameWithSnapshot(store, entry, remoteRevision, before.confirmedRevision);
  // Late answers skip both checks: with revision 12 confirmed, one for 10 would not follow on, yet
  // its entry still has to be settled.
  if (!isTakenIn) {
    if (entry?.status === "remote" || entry?.status === "tombstoned") {
      throw new ConfirmStatusConflictError(entry.status);
    }
    assertContiguous(before.confirmedRevision, remoteRevision);
  }

  const now = Date.now();
  // When taken in, the same snapshot object is kept, so the operations are not applied twice.
  const confirmedSnapshot = isTakenIn
    ? before.confirmedSnapshot
    : applyAcceptedOps(before.confirmedSnapshot, { revision: remoteRevision, ops, occurredAt: now }, entry);
  if (!isTakenIn)
    rememberEdit(store, [before.confirmedSnapshot, confirmedSnapshot], entry?.ops ?? ops, entry, clientOpId);
  if (entry) {
    // Has to precede the advance, which looks for a replay on the new snapshot before it considers
    // a rebase.
    carryReplayOver(before.confirmedSnapshot, confirmedSnapshot, entry);
    markOwnOperationConfirmed(store, entry.id, remoteRevision, source, now);
  } else {
    // No entry is known under this id, so a settled one is added: with 7 confirmed and 8 accepted,
    // it gets base revision 7 and remote revision 8.
    insertSettledEntry(store, {
      id: randomUUID(),
      projectId,
      localSequence: nextLocalSequence(store, projectId),
      clientOpId,
      baseRevision: before.confirmedRevision,
      remoteRevision,
      source,
      status: "confirmed",
      ops,
      metadata,
      createdAt: now,
      operationTime: now,
    });
  }
  const defaultReason = "Replay failed after operation confirmation";
  const { project } = advanceConfirmedSnapshot(store, { before, confirmedSnapshot, confirmsOwn: true, defaultReason });
  return { ...project, duplicate: false };
}
