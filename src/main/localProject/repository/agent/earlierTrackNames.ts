import { type Connected, statement } from "../statement.ts";
import { absorbNames } from "./runChangeSummary.ts";

/** How many earlier mutations are looked through, at most, for the names of deleted tracks. */
export const RUN_CHANGE_NAME_LOOKUP_CAP = 500;
export const NAME_LOOKUP_PAGE_SIZE = 32;

interface NamingRun {
  readonly runId: string;
  readonly projectId: string;
}

/** The last names that the tracks had before the run deleted them, each as an operation that gives it. */
export function priorNamingOperations(connected: Connected, run: NamingRun, missingTrackIds: ReadonlySet<string>) {
  const names = new Map<string, string>();
  if (missingTrackIds.size > 0) {
    for (const { naming_json: json } of earlierMutations(connected, run).take(RUN_CHANGE_NAME_LOOKUP_CAP)) {
      applyNamingPage(names, missingTrackIds, JSON.parse(json));
      if (names.size === missingTrackIds.size) break;
    }
  }
  return Array.from(names, ([id, name]) => ({ type: "track.create", track: { id, name } }));
}

/** Within a mutation the last name holds, and of several mutations the newest, which comes first. */
export function applyNamingPage(
  names: Map<string, string>,
  missingTrackIds: ReadonlySet<string>,
  operations: readonly unknown[],
): void {
  const given = new Map<string, string>();
  absorbNames(given, operations);
  for (const [trackId, name] of given) {
    if (missingTrackIds.has(trackId) && !names.has(trackId)) names.set(trackId, name);
  }
}

interface NamingRow {
  /** The mutation's operations that may give names. */
  readonly naming_json: string;
}

interface LogNamingRow extends NamingRow {
  readonly local_sequence: number;
}

interface RunNamingRow extends NamingRow {
  readonly created_at: number;
  readonly operation_id: string;
}

/** The newest first: all that the operation log holds, then what the agent did in other runs and the log has lost. */
function* earlierMutations(connected: Connected, { runId, projectId }: NamingRun): Generator<NamingRow> {
  const logged = statement<LogNamingRow>(
    connected,
    `SELECT local_sequence, ${namingOperationsIn("ops_json")} AS naming_json
     FROM project_operation_log
     WHERE project_id = ? AND status IN ('pending', 'confirmed') AND local_sequence < ?
     ORDER BY local_sequence DESC LIMIT ${NAME_LOOKUP_PAGE_SIZE}`,
  );
  yield* pages((last?: LogNamingRow) => logged.all(projectId, last?.local_sequence ?? Number.MAX_SAFE_INTEGER));

  const recorded = statement<RunNamingRow>(
    connected,
    `SELECT created_at, operation_id, ${namingOperationsIn("own_operations_json")} AS naming_json
     FROM (
       SELECT operation.created_at, operation.operation_id,
         CASE WHEN EXISTS (
           SELECT 1 FROM client_operation_keys AS key JOIN project_operation_log AS log ON log.id = key.operation_id
           WHERE key.project_id = run.project_id AND key.client_op_id = operation.receipt_reference
             AND log.status IN ('pending', 'confirmed')
         ) THEN '[]' ELSE operation.operations_json END AS own_operations_json
       FROM agent_run_operations AS operation JOIN agent_runs AS run ON run.run_id = operation.run_id
       WHERE run.project_id = ? AND run.run_id <> ? AND operation.lifecycle IN ('committed', 'reconciled')
         AND (operation.created_at, operation.operation_id) < (?, ?)
       ORDER BY operation.created_at DESC, operation.operation_id DESC LIMIT ${NAME_LOOKUP_PAGE_SIZE}
     )`,
  );
  yield* pages((last?: RunNamingRow) =>
    recorded.all(projectId, runId, last?.created_at ?? Number.MAX_SAFE_INTEGER, last?.operation_id ?? ""),
  );
}

function* pages<Row>(readPage: (last?: Row) => readonly Row[]): Generator<Row> {
  for (let rows = readPage(); rows.length > 0; rows = readPage(rows.at(-1))) yield* rows;
}

/** Reads a column that holds a list of operations, or a record with one; anything else gives none. */
function namingOperationsIn(column: string): string {
  return `(
    SELECT json_group_array(json(item.value) ORDER BY item.key)
    FROM json_each(
      CASE WHEN json_valid(${column}) THEN ${column} ELSE '[]' END,
      CASE WHEN json_valid(${column}) AND json_type(${column}) = 'object' THEN '$.operations' ELSE '$' END
    ) AS item
    WHERE typeof(item.key) = 'integer'
      AND CASE item.type WHEN 'object' THEN item.value ->> '$.type' END IN ('track.create', 'track.update')
  )`;
}
