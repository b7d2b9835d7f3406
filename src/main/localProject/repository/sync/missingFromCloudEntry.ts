import { randomUUID } from "node:crypto";
import type { ProjectState } from "@corvane/agent";
import {
  confirmedRevision,
  type EngineProjectSnapshot,
  type MissingFromCloud,
  missingCount,
  missingFromCloud,
  type ProjectOperation,
  recreateMissingOps,
} from "@corvane/project-ops";
import { GUARD_POLICY_METADATA_KEY } from "../edits/guardPolicy.ts";
import { insertPendingEntry } from "../edits/pendingEntry.ts";
import { nextLocalSequence } from "../operationLog.ts";
import { readReplayBasis } from "../replayBasis.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { unsettledOps } from "./unsettledOps.ts";

/** What the project has on this device, whoever made it, and a snapshot of the hosted service lacks. */
export function findMissingFromCloud(
  store: LocalProjectStore,
  state: ProjectState,
  cloud: EngineProjectSnapshot,
): MissingFromCloud {
  return missingFromCloud(localReference(store, state), cloud, unsettledOps(store, state.projectId));
}

/** Queues an entry that makes it again, before all others, which may build on it. Answers how many entities it makes. */
export function recreateMissingFrom(
  store: LocalProjectStore,
  state: ProjectState,
  cloud: EngineProjectSnapshot,
  clientOpId: string,
  now: number,
): number {
  const missing = findMissingFromCloud(store, state, cloud);
  const count = missingCount(missing);
  if (count > 0) {
    const ops = recreateMissingOps(localReference(store, state), missing);
    insertLeadingEntry(store, { projectId: state.projectId, clientOpId, ops, baseRevision: cloud.revision, now });
  }
  return count;
}

function localReference(store: LocalProjectStore, state: ProjectState): EngineProjectSnapshot {
  return readReplayBasis(store, state.projectId) === "stored_snapshot"
    ? state.workingSnapshot
    : state.confirmedSnapshot;
}

interface LeadingEntryInput {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly ops: readonly ProjectOperation[];
  readonly baseRevision: number;
  readonly now: number;
}

/** Adds an entry to the log before all that wait, and queues it. */
export function insertLeadingEntry(store: LocalProjectStore, input: LeadingEntryInput): void {
  const { projectId, clientOpId, ops, baseRevision, now } = input;
  insertPendingEntry(store, {
    id: randomUUID(),
    projectId,
    localSequence: makeLeadingSequence(store, projectId),
    clientOpId,
    baseRevision: confirmedRevision(baseRevision),
    source: "local",
    status: "pending",
    ops,
    metadata: { [GUARD_POLICY_METADATA_KEY]: "latest" },
    createdAt: now,
    operationTime: now,
  });
}

/** Answers the place of the first pending entry, which has moved on by one with all that come after it. */
function makeLeadingSequence(store: LocalProjectStore, projectId: string): number {
  const query = statement<{ first: number | null }>(
    store,
    "SELECT MIN(local_sequence) AS first FROM project_operation_log WHERE project_id = ? AND status = 'pending'",
  );
  const first = query.get(projectId)?.first ?? null;
  if (first === null) return nextLocalSequence(store, projectId);
  // In two steps by way of negative numbers, for the places are unique at every moment.
  statement(
    store,
    "UPDATE project_operation_log SET local_sequence = -local_sequence - 1 WHERE project_id = ? AND local_sequence >= ?",
  ).run(projectId, first);
  statement(
    store,
    "UPDATE project_operation_log SET local_sequence = -local_sequence WHERE project_id = ? AND local_sequence < 0",
  ).run(projectId);
  return first;
}
