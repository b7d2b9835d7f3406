/*
 * Reads and writes the project_state row of a project and keeps the store's cache in step with it.
 * A read asks the cache first, and a miss selects the row, parses it and remembers the result. An
 * insert or update puts the snapshots into storable form, runs its statement, counts the write and
 * then remembers the new state. That order matters, because the cache stamps a state with the
 * write count and the columns as they are at that moment.
 */
import type { ProjectState } from "@corvane/agent";
import { type EngineProjectSnapshot, nextWorkingGeneration } from "@corvane/project-ops";
import { type ProjectStateRow, rowToProjectState } from "./records/projectState.ts";
import { snapshotJson } from "./records/snapshotJson.ts";
import { storableSnapshot } from "./records/storedSnapshot.ts";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** As stored. */
export function readProjectState(store: LocalProjectStore, projectId: string): ProjectState | null {
  // The caller gets the very object that the cache holds, so it has to be treated as read-only: a
  // change made to it would show up in later reads without being in the row.
  const remembered = store.projectStates.recall(projectId);
  if (remembered) return remembered;
  const query = statement<ProjectStateRow>(
    store,
    `SELECT project_id, confirmed_revision, CAST(confirmed_snapshot_json AS BLOB) AS confirmed_snapshot_json,
       CAST(working_snapshot_json AS BLOB) AS working_snapshot_json, working_generation, updated_at
     FROM project_state WHERE project_id = ?`,
  );
  const row = query.get(projectId);
  if (!row) return null;
  const state = rowToProjectState(row);
  store.projectStates.remember(state);
  return state;
}

export function requireProjectState(store: LocalProjectStore, projectId: string): ProjectState {
  const state = readProjectState(store, projectId);
  if (!state) throw new Error(`Project state not found for project "${projectId}"`);
  return state;
}

/** Fails when the project has a state. */
export function insertProjectState(store: LocalProjectStore, given: ProjectState): ProjectState {
  // The storable snapshots are spread last and replace the given ones, so what is returned and
  // remembered is what the row holds.
  const state = { ...given, ...storable(given) };
  statement(
    store,
    `INSERT INTO project_state (
       project_id, confirmed_revision, confirmed_snapshot_json, working_snapshot_json, working_generation, updated_at
     ) VALUES (?, ?, CAST(? AS TEXT), CAST(? AS TEXT), ?, ?)`,
  ).run(
    state.projectId,
    state.confirmedRevision,
    snapshotJson(state.confirmedSnapshot),
    snapshotJson(state.workingSnapshot),
    state.workingGeneration,
    state.updatedAt,
  );
  // Counting has to come before remembering. The other way round, the state would be stamped with
  // count 4, say, while the table already says 5 at the next recall, and the row would be parsed
  // again for nothing.
  store.projectStates.countWrite();
  store.projectStates.remember(state);
  return state;
}

/** Also makes the working snapshot follow from the log again. */
export function upsertProjectState(store: LocalProjectStore, state: ProjectState): ProjectState {
  statement(store, "DELETE FROM project_state WHERE project_id = ?").run(state.projectId);
  return insertProjectState(store, state);
}

/** Leaves the replay basis as it is. */
export function writeProjectState(store: LocalProjectStore, { projectId, ...fields }: ProjectState): void {
  updateProjectState(store, projectId, fields);
}

/** Gives the project another working snapshot and counts the change. */
export function writeWorkingSnapshot(
  store: LocalProjectStore,
  state: ProjectState,
  workingSnapshot: EngineProjectSnapshot,
  updatedAt: number,
): ProjectState {
  // The next generation is derived from the state passed in, not from the row, so the caller must
  // hand over the current one.
  const changes = { workingSnapshot, workingGeneration: nextWorkingGeneration(state.workingGeneration), updatedAt };
  updateProjectState(store, state.projectId, changes);
  return { ...state, ...changes };
}

/**
 * The SET clause is put together from these texts alone, and values are bound. The casts keep the
 * snapshot columns text, whatever form the bound JSON has.
 */
const ASSIGNMENTS = {
  confirmedRevision: "confirmed_revision = ?",
  confirmedSnapshot: "confirmed_snapshot_json = CAST(? AS TEXT)",
  workingSnapshot: "working_snapshot_json = CAST(? AS TEXT)",
  workingGeneration: "working_generation = ?",
  updatedAt: "updated_at = ?",
} as const;

type StateFields = Pick<ProjectState, keyof typeof ASSIGNMENTS>;

/** Writes the given fields and leaves the others. Put all that changes into one call: each goes through the whole row. */
export function updateProjectState(store: LocalProjectStore, projectId: string, given: Partial<StateFields>): void {
  // Taken before the UPDATE, since afterwards the row's version no longer matches. If nothing is
  // remembered, nothing is merged below, and the next read fetches the row.
  const before = store.projectStates.recall(projectId);
  const changes = storable(given);
  // Going through ASSIGNMENTS rather than the given object keeps placeholders and values in one
  // order. Given { updatedAt: 5, workingGeneration: 3 }, the clause is "working_generation = ?,
  // updated_at = ?" and the values are 3, 5 and then the project id. At least one field must be
  // given, as an empty SET is a syntax error.
  const fields = (Object.keys(ASSIGNMENTS) as (keyof StateFields)[]).filter((field) => changes[field] !== undefined);
  const values = fields.map((field) => {
    const value = changes[field];
    return typeof value === "object" ? snapshotJson(value) : value;
  });
  const assignments = fields.map((field) => ASSIGNMENTS[field]).join(", ");
  statement(store, `UPDATE project_state SET ${assignments} WHERE project_id = ?`).run(...values, projectId);
  store.projectStates.countWrite();
  if (before) store.projectStates.remember({ ...before, ...changes });
}

/**
 * A snapshot that isn't given adds no key here, so a partial update leaves its column alone.
 */
function storable<Fields extends Partial<StateFields>>(fields: Fields): Fields {
  const { confirmedSnapshot, workingSnapshot } = fields;
  return {
    ...fields,
    ...(confirmedSnapshot && { confirmedSnapshot: storableSnapshot(confirmedSnapshot) }),
    ...(workingSnapshot && { workingSnapshot: storableSnapshot(workingSnapshot) }),
  };
}
