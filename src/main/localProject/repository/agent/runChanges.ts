/*
 * Collects from the store what summarizeRunChanges needs to tell of one run. The run's row leads
 * to its project, its committed steps give operations and references, and the stored project gives
 * what exists now. Names of deleted tracks found in neither are sought in earlier operations.
 * Stored JSON or a snapshot that fails to be read costs a warning and that part, not the whole
 * summary.
 */
import type { RunChangeSummary } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { readProjectState } from "../projectStateRows.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { priorNamingOperations } from "./earlierTrackNames.ts";
import { absorbNames, NO_RUN_CHANGES, type RunChanges, summarizeRunChanges } from "./runChangeSummary.ts";

/** What the agent changed in one run, to be told in a line. */
export function listRunChangeSummary(store: LocalProjectStore, runId: string): RunChangeSummary {
  const run = statement<{ project_id: string }>(store, "SELECT project_id FROM agent_runs WHERE run_id = ?").get(runId);
  if (!run) return NO_RUN_CHANGES;
  const steps = readCommittedSteps(store, runId);
  const operations = steps.flatMap((step) => operationList(step.operations_json));
  const present = snapshotRefs(store, run.project_id);
  const missing = missingDeletedTrackIds(operations, present.tracks);
  return summarizeRunChanges({
    operations,
    priorOperations: priorNamingOperations(store, { runId, projectId: run.project_id }, missing),
    affectedEntityReferences: steps.flatMap((step) => referencesOf(step.affected_entity_references_json)),
    ...present,
  });
}

interface CommittedStepRow {
  readonly affected_entity_references_json: string;
  readonly operations_json: string;
}

/**
 * Run order matters to the names: of two renames of one track, the later has to come last.
 */
function readCommittedSteps(store: LocalProjectStore, runId: string): CommittedStepRow[] {
  const query = statement<CommittedStepRow>(
    store,
    `SELECT step.affected_entity_references_json, operation.operations_json
     FROM agent_run_steps AS step JOIN agent_run_operations AS operation ON operation.operation_id = step.operation_id
     WHERE step.run_id = ? AND operation.lifecycle IN ('committed', 'reconciled')
     ORDER BY step.ordinal, step.attempt`,
  );
  return query.all(runId);
}

/** A stored payload, or the bare list that it may be. */
export function operationList(json: string): unknown[] {
  // Broken JSON becomes undefined and ends as an empty list, as does an operations field that
  // isn't an array. The entries themselves are unchecked and may be null.
  const payload = readOr(undefined, "Failed to read run change operations", () => JSON.parse(json));
  const operations = isRecord(payload) ? payload.operations : payload;
  return Array.isArray(operations) ? operations : [];
}

export function referencesOf(json: string): string[] {
  const references = readOr([], "Failed to read run change references", () => JSON.parse(json));
  // Entries that aren't strings are dropped: ["track:a", 1] gives ["track:a"].
  return Array.isArray(references) ? references.filter((reference) => typeof reference === "string") : [];
}

type SnapshotRefs = Pick<RunChanges, "tracks" | "clips" | "automationLanes">;

/** What there is in the project now, as it is stored. */
export function snapshotRefs(store: LocalProjectStore, projectId: string): SnapshotRefs {
  const read = () => readProjectState(store, projectId)?.workingSnapshot;
  // A failed read and a project without a state both end in three empty lists.
  const snapshot = readOr(undefined, "Failed to read project snapshot for run changes", read);
  return {
    tracks: snapshot?.tracks ?? [],
    clips: snapshot?.clips ?? [],
    automationLanes: snapshot?.automationLanes ?? [],
  };
}

/** The deleted tracks whose names stand neither in the project nor in the run. */
export function missingDeletedTrackIds(
  operations: readonly unknown[],
  tracks: RunChanges["tracks"],
): ReadonlySet<string> {
  const deletions = operations.filter(isRecord).filter(({ type }) => type === "track.delete");
  // Ids are trimmed, and flatMap drops blank ones through the empty array.
  const deleted = deletions.flatMap(({ trackId }) => (typeof trackId === "string" ? trackId.trim() || [] : []));
  const named = new Map<string, string>();
  absorbNames(named, operations);
  // If a run deletes x, y and z, having renamed x, and y is in the project again, only z is left.
  // The Map can be passed as it is, since difference only asks for its keys.
  return new Set(deleted).difference(new Set(tracks.map(({ id }) => id))).difference(named);
}

/** A line that says less is better than none. */
function readOr<Value>(fallback: Value, warning: string, read: () => Value): Value {
  // Catches only what is thrown synchronously, so read must not return a promise.
  try {
    return read();
  } catch (error) {
    console.warn(`${warning}:`, error);
    return fallback;
  }
}
