import { migrateAudioClipStateV14 } from "../migrations/audioClipState.ts";
import { backfillCatalogFromProjectState } from "../migrations/catalogBackfill.ts";
import { backfillClientOperationKeys } from "../migrations/clientOperationKeys.ts";
import { addLaterColumns, addOperationTimeColumn, addReplayBasisColumn } from "../migrations/laterColumns.ts";
import { summarizeV16MigrationReport, type V16MigrationReport } from "../migrations/v16MigrationReport.ts";
import { migrateWorkingProjectionsV16 } from "../migrations/workingProjections.ts";
import { LOCAL_PROJECT_DB_VERSION, readSchemaMeta } from "../profileGuard.ts";
import { backfillChatActivityV17 } from "./chats/chatActivityBackfill.ts";
import type { LocalProjectStore } from "./store.ts";

/**
 * Brings a database of an older build up to the present schema, at every open, and answers what the rewriting of the
 * working snapshots found, if it ran. The tables exist, but older ones may lack columns. Every step finds out for itself
 * what is left to do, so that a start that was interrupted is made up for by the next.
 */
export function migrateSchema(store: LocalProjectStore): V16MigrationReport | null {
  addLaterColumns(store);
  // Read once: the steps write versions of their own, which must not keep later ones from running.
  const version = Number.parseInt(readSchemaMeta(store.db, "db_version") ?? "0", 10);
  const isBefore = (other: number) => !(version >= other);

  // Whatever reads pending entries needs their time, and the later rewriting needs audio in its present form.
  addOperationTimeColumn(store);
  addReplayBasisColumn(store);
  if (isBefore(14)) migrateAudioClipStateV14(store);
  backfillClientOperationKeys(store, { all: isBefore(LOCAL_PROJECT_DB_VERSION) });
  backfillCatalogFromProjectState(store);
  const report = isBefore(16) ? migrateWorkingProjectionsV16(store) : null;
  if (report && (report.projects.length > 0 || report.upgradedReceipts > 0)) {
    console.info(`[localProject] ${summarizeV16MigrationReport(report)}`);
  }
  if (isBefore(17)) backfillChatActivityV17(store);
  return report;
}
