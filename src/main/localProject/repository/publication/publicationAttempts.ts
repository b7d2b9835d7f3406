/*
 * Reads stored publication attempts, by id or by whether they are still active. The lookups share
 * one SELECT that puts the attempt that changed last first, so those that want a single attempt
 * take the first row. They let the error of an unreadable row through, while the list leaves such
 * rows out and warns once about them together.
 */
import type { PublicationAttempt } from "@corvane/agent";
import { errorMessage } from "@corvane/sound-catalog";
import { type PublicationAttemptRow, rowToPublicationAttempt } from "../records/publicationAttempt.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * Both ids have to match: the id of another project's attempt finds nothing.
 */
export interface PublicationAttemptKey {
  readonly projectId: string;
  readonly attemptId: string;
}

export function getPublicationAttempt(
  store: LocalProjectStore,
  projectId: string,
  attemptId: string,
): PublicationAttempt | null {
  const [row] = readAttempts(store, "project_id = ? AND attempt_id = ?", projectId, attemptId);
  return row ? rowToPublicationAttempt(row) : null;
}

export function requirePublicationAttempt(
  store: LocalProjectStore,
  { projectId, attemptId }: PublicationAttemptKey,
): PublicationAttempt {
  const attempt = getPublicationAttempt(store, projectId, attemptId);
  if (!attempt) throw new Error(`Publication attempt "${attemptId}" not found for project "${projectId}"`);
  return attempt;
}

/** The one that is neither finalized nor cancelled. */
export function getCurrentPublicationAttempt(store: LocalProjectStore, projectId: string): PublicationAttempt | null {
  // Should several be active, the order of the query makes this the one that changed last.
  const [row] = readAttempts(store, `project_id = ? AND ${IS_ACTIVE}`, projectId);
  return row ? rowToPublicationAttempt(row) : null;
}

/** The active attempts of one project or of all, the one that changed last first. */
export function listPendingPublicationAttempts(
  store: LocalProjectStore,
  { projectId }: { readonly projectId?: string } = {},
): PublicationAttempt[] {
  // Only undefined means all projects; an empty string is looked up as an id.
  const rows =
    projectId === undefined
      ? readAttempts(store, IS_ACTIVE)
      : readAttempts(store, `project_id = ? AND ${IS_ACTIVE}`, projectId);
  const skipped: string[] = [];
  // A readable row gives a list of one and an unreadable one an empty list, so flatMap drops it
  // and keeps the order of the rest.
  const attempts = rows.flatMap((row) => {
    try {
      return [rowToPublicationAttempt(row)];
    } catch (error) {
      skipped.push(`${row.project_id}/${row.attempt_id}: ${errorMessage(error)}`);
      return [];
    }
  });
  if (skipped.length > 0) {
    console.warn(`[local-project] skipped ${skipped.length} unreadable publication attempt(s): ${skipped.join("; ")}`);
  }
  return attempts;
}

/**
 * Names the states that are over, so any other state counts as active, also one that is added
 * later.
 */
const IS_ACTIVE = "state NOT IN ('finalized', 'cancelled')";

/**
 * The condition becomes part of the SQL text, so it must be fixed text of this module. Ids go in
 * as values, one for each question mark and in the same order.
 */
function readAttempts(store: LocalProjectStore, condition: string, ...values: string[]): PublicationAttemptRow[] {
  // Of attempts with the same updated_at, the higher rowid comes first, which keeps the order
  // definite.
  const query = statement<PublicationAttemptRow>(
    store,
    `SELECT *, CAST(fenced_snapshot_json AS BLOB) AS fenced_snapshot_json FROM publication_attempts
     WHERE ${condition} ORDER BY updated_at DESC, rowid DESC`,
  );
  return query.all(...values);
}

/**
 * Gives "a1" for " a1 " and throws for a blank id. The lookups above compare ids as they get them,
 * so an id has to be trimmed before it is used there.
 */
export function trimmedAttemptId(attemptId: string): string {
  const trimmed = attemptId.trim();
  if (trimmed === "") throw new Error("Publication attempt ID cannot be empty");
  return trimmed;
}
