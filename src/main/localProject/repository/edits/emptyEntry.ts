/*
 * Adds an entry without operations to a project's log, confirmed from the outset, so the project's
 * revision and working generation stay where they were. The entry's metadata carries a history
 * meter and a receipt that lists no changes, and the same receipt goes back to the caller beside
 * the entry.
 */
import { randomUUID } from "node:crypto";
import { historyMeterOf, type LocalProjectOperation, type OperationMetadata, withHistoryMeter } from "@corvane/agent";
import { type LocalMutationReceipt, withLocalMutationReceipt } from "../../mutationReceipt.ts";
import { nextLocalSequence } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { insertSettledEntry } from "../sync/acceptedOperations.ts";
import type { MutationBasis } from "./preparedMutation.ts";

interface EmptyEntry {
  readonly operation: LocalProjectOperation;
  readonly receipt: LocalMutationReceipt;
}

/** Notes something in the operation log that leaves the project as it is. */
export function recordEmptyEntry(
  store: LocalProjectStore,
  { state, snapshot }: MutationBasis,
  metadata: OperationMetadata,
  clientOpId?: string,
): EmptyEntry {
  const { projectId, confirmedRevision, workingGeneration } = state;
  const now = Date.now();
  // Base and result are the same generation: at generation 7 the receipt reads 7 and 7. These two
  // have to follow the spread, whose nulls would otherwise win.
  const receipt = {
    ...EMPTY_RECEIPT,
    baseWorkingGeneration: workingGeneration,
    resultingWorkingGeneration: workingGeneration,
  };
  // It takes the project's next local sequence, so it has its own place in the order of the log.
  const operation: LocalProjectOperation = {
    id: randomUUID(),
    projectId,
    localSequence: nextLocalSequence(store, projectId),
    ...(clientOpId && { clientOpId }),
    baseRevision: confirmedRevision,
    source: "local",
    status: "confirmed",
    ops: [],
    metadata: withLocalMutationReceipt(withHistoryMeter(metadata, historyMeterOf(snapshot, snapshot)), receipt),
    createdAt: now,
    operationTime: now,
  };
  insertSettledEntry(store, operation);
  return { operation, receipt };
}

const NO_ENTITIES = { tracks: {}, clips: {}, automationLanes: {} };

/**
 * Shared by all empty entries: the spread copies only the top level, so its lists and records must
 * not be changed in place.
 */
const EMPTY_RECEIPT: LocalMutationReceipt = {
  version: 3,
  baseWorkingGeneration: null,
  resultingWorkingGeneration: null,
  changes: [],
  revert: { supported: true, inverseOps: [], beforeSnapshots: NO_ENTITIES, afterSnapshots: NO_ENTITIES },
  affectedTrackIds: [],
  affectedClipIds: [],
  affectedAutomationLaneIds: [],
  deletedClipIds: [],
  deletedTrackIds: [],
  deletedAutomationLaneIds: [],
  projectUpdated: false,
};
