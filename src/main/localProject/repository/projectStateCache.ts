import type { ProjectState } from "@corvane/agent";
import { type Connected, statement } from "./statement.ts";

const REMEMBERED_PROJECTS = 4;

/**
 * The states that were read or written last: getting a large project out of the database takes longer than all else that
 * an edit does. One is answered only while its row is as it was then. Writes are counted in a temporary table, since the
 * count goes back with a transaction that fails, as the row does.
 */
export class ProjectStateCache {
  readonly #connection: Connected;
  /** The one remembered last at the end. */
  readonly #states = new Map<string, { readonly state: ProjectState; readonly version: string }>();
  #writes = 0;

  constructor(connection: Connected) {
    this.#connection = connection;
    connection.db.exec("CREATE TEMP TABLE project_state_writes AS SELECT 0 AS latest");
  }

  recall(projectId: string): ProjectState | undefined {
    const remembered = this.#states.get(projectId);
    return remembered && remembered.version === this.#version(projectId) ? remembered.state : undefined;
  }

  /** To be called with what has just been read or written. */
  remember(state: ProjectState): void {
    this.#states.delete(state.projectId);
    this.#states.set(state.projectId, { state, version: this.#version(state.projectId) });
    if (this.#states.size > REMEMBERED_PROJECTS) this.#states.delete(this.#states.keys().next().value as string);
  }

  countWrite(): void {
    this.#writes += 1;
    statement(this.#connection, "UPDATE project_state_writes SET latest = ?").run(this.#writes);
  }

  /** The columns tell what was written past this cache; a text's length is known without reading the text. */
  #version(projectId: string): string {
    const row = statement<object>(
      this.#connection,
      `SELECT latest, confirmed_revision, working_generation, updated_at,
         octet_length(confirmed_snapshot_json), octet_length(working_snapshot_json)
       FROM project_state, project_state_writes WHERE project_id = ?`,
    ).get(projectId);
    return Object.values(row ?? {}).join(":");
  }
}
