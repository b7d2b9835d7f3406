import type { RecoveryCounts, ResolvedCommandTally } from "@corvane/agent";
import type Database from "better-sqlite3";
import type { V16MigrationReport } from "../migrations/v16MigrationReport.ts";
import { AgentRevertRepository } from "./agent/agentRevertRepository.ts";
import { AgentRunRepository } from "./agent/agentRunRepository.ts";
import { HistoryStepCache } from "./edits/historyStepCache.ts";
import { PendingOperationCache } from "./pendingOperationCache.ts";
import { ProjectStateCache } from "./projectStateCache.ts";
import { CarriedSteps } from "./sync/carriedSteps.ts";
import type { ClipHistory } from "./sync/clipHistory.ts";
import type { ConfirmedNotes } from "./sync/notesHistory.ts";
import type { ReplacedInstrument } from "./sync/replacedInstruments.ts";

/**
 * Fetches an asset's file now, whatever waits besides. "gone" says that the hosted service doesn't have it any more,
 * "unreachable" that it may come later.
 */
export type FetchAsset = (projectId: string, assetId: string) => Promise<"present" | "gone" | "unreachable">;

/**
 * The open database with what is remembered only as long as it is open. What can be done with it are functions that take it
 * first; `openStore` makes it.
 */
export class LocalProjectStore {
  readonly db: Database.Database;
  readonly projectsBaseDir: string;
  readonly agentRuns: AgentRunRepository;
  readonly agentReverts: AgentRevertRepository;
  readonly projectStates: ProjectStateCache;
  readonly pendingOperations: PendingOperationCache;
  readonly historySteps = new HistoryStepCache();
  readonly carriedSteps = new CarriedSteps();
  /**
   * Of each project the latest entry that a gesture may go on in. One from an earlier start takes in nothing more: another
   * copy of this data may have sent it since, and what came in later would count as sent, too.
   */
  readonly growingEntries = new Map<string, string>();
  readonly resolvedCommandOutcomes = new Map<string, ResolvedCommandTally>();
  readonly recoveryOutcomes = new Map<string, RecoveryCounts>();
  /**
   * Others' pieces by the ids of those that were made here by the same cuts, and clips by the ids of pieces whose cut others
   * have undone: what is to be undone may still name these.
   */
  readonly samePieces = new Map<string, string>();
  readonly replacedInstruments = new Map<string, ReplacedInstrument>();
  /** Of each project the edits of notes that the service has, the earlier first. */
  readonly confirmedNotes = new Map<string, readonly ConfirmedNotes[]>();
  /** Of each project what was done to its clips, as far as the service has it. */
  readonly clipHistories = new Map<string, ClipHistory>();
  /** Of each project the latest waiting undo after which it was looked for what needn't be sent. */
  readonly weighedUndos = new Map<string, string>();
  /** Set by whoever transfers files; until then none can be fetched. */
  fetchAsset: FetchAsset | null = null;
  v16MigrationReport: V16MigrationReport | null = null;

  constructor(db: Database.Database, projectsBaseDir: string) {
    this.db = db;
    this.projectsBaseDir = projectsBaseDir;
    this.projectStates = new ProjectStateCache(this);
    this.pendingOperations = new PendingOperationCache(this);
    this.agentRuns = new AgentRunRepository(db, this.historySteps);
    this.agentReverts = new AgentRevertRepository(db, this.historySteps);
  }
}

export function getProjectsBaseDir(store: LocalProjectStore): string {
  return store.projectsBaseDir;
}
