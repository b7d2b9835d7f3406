/*
 * Settles pending entries outside of any edit, one project after another. A query names the
 * projects worth a visit, each is folded in a transaction of its own, and the loop adds up the
 * outcomes for a summary. The list is read once at the start, so the fold checks again whether a
 * project is eligible when its turn comes.
 */
import { errorMessage } from "@corvane/sound-catalog";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState, updateProjectState } from "../projectStateRows.ts";
import { localFirstLifecycleSql } from "../projects/projectLifecycle.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { type FoldResult, foldLocalFirstHistoryTx, withoutConflictSql } from "./historyFold.ts";

/** The projects that have entries to settle, the one opened last first. */
export function listLocalFirstFoldCandidates(store: LocalProjectStore): string[] {
  // Where entries are replayed from the confirmed snapshot the newest one stays, so a single
  // pending entry would leave nothing to settle. A project without an opening time counts as 0,
  // and ties go to the one updated last.
  const query = statement<{ project_id: string }>(
    store,
    `SELECT project_id FROM local_project_catalog AS catalog JOIN project_state USING (project_id)
     WHERE ${localFirstLifecycleSql("catalog.lifecycle")}
       AND (SELECT COUNT(*) FROM project_operation_log AS log
            WHERE log.project_id = catalog.project_id AND log.status = 'pending') > 1
       AND ${withoutConflictSql("catalog.project_id")}
     ORDER BY COALESCE(catalog.opened_at, 0) DESC, catalog.updated_at DESC`,
  );
  return query.all().map((row) => row.project_id);
}

export function foldLocalFirstBacklog(store: LocalProjectStore, projectId: string): FoldResult {
  // The fold changes the log and the outbox itself but only hands back the confirmed snapshot.
  // Stored outside this transaction, a failure in between could leave entries marked as confirmed
  // that the snapshot lacks.
  return inTransaction(store, () => {
    const state = requireProjectState(store, projectId);
    const pending = loadPendingOperationsForFold(store, projectId);
    const result = foldLocalFirstHistoryTx(store, { state, pending, committingNewest: false, now: Date.now() });
    const { confirmedSnapshot } = result;
    if (confirmedSnapshot) updateProjectState(store, projectId, { confirmedSnapshot });
    return result;
  });
}

/** What the pass at start-up came to. */
interface HistoryFoldSummary {
  readonly candidates: number;
  readonly foldedProjects: number;
  readonly foldedOperations: number;
  /**
   * Listed, but nothing was settled, for instance because of a publication's fence or a replay
   * that failed. Settled, skipped and failed projects add up to `candidates`.
   */
  readonly skippedProjects: number;
  readonly failedProjects: number;
  readonly elapsedMs: number;
}

/** What the pass needs of the repository. */
interface HistoryFoldRepository {
  listLocalFirstFoldCandidates(): string[] | Promise<string[]>;
  foldLocalFirstBacklog(projectId: string): FoldResult | Promise<FoldResult>;
}

interface HistoryFoldOptions {
  /** In milliseconds, never going back. */
  readonly now?: () => number;
  readonly yieldToEventLoop?: () => Promise<void>;
  readonly log?: (line: string) => void;
}

/** Settles the backlog of every project, one by one, with the page's requests served in between. */
export async function foldLocalFirstBacklogs(
  repository: HistoryFoldRepository,
  {
    now = () => performance.now(),
    yieldToEventLoop: yieldTurn = yieldToEventLoop,
    log = console.info,
  }: HistoryFoldOptions = {},
): Promise<HistoryFoldSummary> {
  const start = now();
  // Outside the `try`: if the listing fails, the whole pass rejects, whereas a failing project is
  // only counted and logged.
  const candidates = await repository.listLocalFirstFoldCandidates();
  const counts = { foldedProjects: 0, foldedOperations: 0, skippedProjects: 0, failedProjects: 0 };
  for (const projectId of candidates) {
    await yieldTurn();
    try {
      const { folded } = await repository.foldLocalFirstBacklog(projectId);
      counts.foldedOperations += folded;
      counts[folded > 0 ? "foldedProjects" : "skippedProjects"] += 1;
    } catch (error) {
      counts.failedProjects += 1;
      const reason = errorMessage(error);
      log(`[localProject] local history fold failed for ${projectId}: ${reason}`);
    }
  }
  const summary = { candidates: candidates.length, ...counts, elapsedMs: Math.round(now() - start) };
  if (candidates.length > 0) log(`[localProject] ${summarizeHistoryFold(summary)}`);
  return summary;
}

export function summarizeHistoryFold(summary: HistoryFoldSummary): string {
  const { candidates, foldedProjects, foldedOperations, skippedProjects, failedProjects, elapsedMs } = summary;
  return (
    `local history fold: ${foldedOperations} ops settled in ${foldedProjects}/${candidates} projects ` +
    `(${skippedProjects} skipped, ${failedProjects} failed) in ${elapsedMs} ms`
  );
}

/** Until what has come in by then has been served. */
export function yieldToEventLoop(): Promise<void> {
  // A promise that is already resolved would not do, as its continuation runs before waiting I/O
  // gets a turn.
  return new Promise((resolve) => setImmediate(resolve));
}
