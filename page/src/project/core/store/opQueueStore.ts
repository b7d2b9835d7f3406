import {
  type ConflictContext,
  type OutboxClaim,
  type OutboxJoinRow,
  type OutboxState,
  type OutboxTombstone,
  storedConflictContextSchema,
} from "@corvane/agent";
import type { ConfirmedRevision } from "@corvane/project-ops";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { getLocalProjectBridge, type LocalProjectBridge } from "./localProjectBridge.ts";
import { ACTIVE_OUTBOX_STATES, claimedEntryOf, type OpQueueEntry, opQueueEntryOf } from "./opQueueEntry.ts";

type States = readonly OutboxState[];

/** How an entry stands, without what it changes. */
type OpQueueEntryStatus = Readonly<Pick<OpQueueEntry, "clientOpId" | "projectId" | "state" | "nextAttemptAt">>;

/** So many may come before the store is asked which of them still wait. Who is offline may have far more that do. */
const ENTRIES_BETWEEN_LOOKS = 200;

/** Live events tell again of what was just sent. Of older ones the project's revision says that they are known. */
export const SYNCED_ENTRIES_KEPT = 100;

/**
 * The page's copy of what waits for the hosted service. The store has the truth: it is changed first, and the copy only
 * once that has succeeded.
 */
export class DesktopOpQueueStore {
  readonly #bridge: LocalProjectBridge;
  /** By client operation id. */
  readonly #entries = new Map<string, OpQueueEntry>();
  #entriesAtNextLook = ENTRIES_BETWEEN_LOOKS;

  constructor(bridge: LocalProjectBridge) {
    this.#bridge = bridge;
  }

  rememberEntry(outbox: OutboxJoinRow["outbox"], operation: OutboxJoinRow["operation"]): OpQueueEntry {
    const entry = this.#remember(opQueueEntryOf({ outbox, operation }));
    if (this.#entries.size >= this.#entriesAtNextLook) void this.#forgetSettledEntries();
    return entry;
  }

  rememberClaim(claim: OutboxClaim): OpQueueEntry {
    return this.#remember(claimedEntryOf(claim));
  }

  warmOutboxFromDurable(projectId: string): Promise<void> {
    return this.refreshDurableEntries(projectId);
  }

  async resyncProject(projectId: string): Promise<void> {
    this.#forget((entry) => entry.projectId === projectId);
    await this.refreshDurableEntries(projectId);
  }

  async refreshDurableEntries(projectId: string, states?: States): Promise<void> {
    const rows = await this.#bridge.listOutboxEntries(projectId);
    const entries = rows.map(opQueueEntryOf);
    for (const entry of entries.filter(isIn(states))) this.#remember(entry);
    this.pruneStaleActiveCacheEntries(projectId, new Set(entries.map(({ clientOpId }) => clientOpId)));
  }

  /** What the store no longer lists has been confirmed or given up; what ended here keeps its last word. */
  pruneStaleActiveCacheEntries(projectId: string, listedClientOpIds: ReadonlySet<string>): void {
    const isActive = isIn(ACTIVE_OUTBOX_STATES);
    this.#forget(
      (entry) => entry.projectId === projectId && isActive(entry) && !listedClientOpIds.has(entry.clientOpId),
    );
  }

  async enqueue(): Promise<never> {
    throw new Error("Desktop outbox enqueue is handled by applyLocalMutation; use durableProjectMutation instead");
  }

  async upsertPendingByCoalesceKey(): Promise<never> {
    throw new Error(
      "Desktop coalesced enqueue is handled by applyCoalescedLocalMutation; use durableProjectMutation instead",
    );
  }

  async claimNext(projectId: string, now?: number): Promise<OpQueueEntry | null> {
    const claim = await this.#bridge.claimNextOutboxEntry(projectId, now);
    return claim && this.rememberClaim(claim);
  }

  /** The store knows already, since it was told by the confirmation. */
  markSynced(clientOpId: string, revision: ConfirmedRevision): void {
    const { remoteRevision } = this.#entries.get(clientOpId) ?? {};
    this.#change(clientOpId, {
      state: "synced",
      remoteRevision: remoteRevision !== undefined && remoteRevision > revision ? remoteRevision : revision,
      lastError: undefined,
      nextAttemptAt: undefined,
    });
    const synced = this.#list(["synced"]);
    for (const older of synced.slice(0, -SYNCED_ENTRIES_KEPT)) this.#entries.delete(older.clientOpId);
  }

  async scheduleRetry(clientOpId: string, error: string, nextAttemptAt: number): Promise<void> {
    await this.#bridge.scheduleOutboxRetry(clientOpId, error, nextAttemptAt);
    const attemptCount = (this.#entries.get(clientOpId)?.attemptCount ?? 0) + 1;
    this.#change(clientOpId, { state: "retrying", lastError: error, nextAttemptAt, attemptCount });
  }

  async markDead(clientOpId: string, error: string): Promise<void> {
    await this.#bridge.markOutboxDead(clientOpId, error);
    this.#change(clientOpId, { state: "dead", lastError: error });
  }

  async markConflict(clientOpId: string, error: string): Promise<void> {
    await this.#bridge.markOutboxConflict(clientOpId, error);
    this.#change(clientOpId, { state: "conflict", lastError: error });
  }

  async markTombstoned(clientOpId: string, tombstone: OutboxTombstone): Promise<void> {
    await this.#bridge.markOutboxTombstoned(clientOpId, tombstone);
    this.#change(clientOpId, { state: "tombstoned", tombstone });
  }

  async releaseSyncing(clientOpId: string): Promise<void> {
    await this.#bridge.releaseSyncingOutboxEntry(clientOpId);
  }

  /** What was given up is taken up again for the whole project: one entry alone couldn't be sent before the others. */
  async resetToPending(clientOpId: string): Promise<void> {
    const entry = await this.getEntry(clientOpId);
    if (!entry) return;
    const wasGivenUp = isIn(["conflict", "dead"]);
    if (!wasGivenUp(entry)) {
      await this.#bridge.releaseSyncingOutboxEntry(clientOpId);
      this.#change(clientOpId, { state: "pending" });
      return;
    }
    const { projectId } = entry;
    await this.#bridge.restoreConflictedOperationsToPending(projectId);
    this.#forget((each) => each.projectId === projectId && wasGivenUp(each));
    await this.refreshDurableEntries(projectId);
  }

  recoverSyncingToPending(): Promise<number> {
    return this.#bridge.recoverSyncingOutboxToPending();
  }

  async listByProject(projectId: string, states?: States): Promise<OpQueueEntry[]> {
    await this.refreshDurableEntries(projectId, states);
    return this.#list(states)
      .filter((entry) => entry.projectId === projectId)
      .map(copyOf);
  }

  listAll(states?: States): OpQueueEntry[] {
    return this.#list(states).map(copyOf);
  }

  /** For who counts entries or looks for their ids: their operations, which nobody else may hold, aren't copied for that. */
  listStatuses(states?: States): readonly OpQueueEntryStatus[] {
    return this.#list(states);
  }

  #list(states: States | undefined): OpQueueEntry[] {
    return [...this.#entries.values()].filter(isIn(states));
  }

  async getEntry(clientOpId: string): Promise<OpQueueEntry | null> {
    const known = this.#entries.get(clientOpId);
    if (known) return copyOf(known);
    const row = await this.#bridge.getOutboxEntry(clientOpId);
    return row && copyOf(this.rememberEntry(row.outbox, row.operation));
  }

  async getConflictContext(projectId: string): Promise<ConflictContext | null> {
    return readConflictContextRecord(await this.#bridge.getConflictContext(projectId));
  }

  setConflictContext(projectId: string, context: ConflictContext): Promise<void> {
    return this.#bridge.setConflictContext(projectId, context);
  }

  clearConflict(projectId: string): Promise<void> {
    return this.#bridge.clearConflict(projectId);
  }

  async abandonConflictedEntries(projectId: string): Promise<void> {
    await this.#bridge.discardConflictedOperations(projectId);
    await this.resyncProject(projectId);
  }

  #remember(entry: OpQueueEntry): OpQueueEntry {
    this.#entries.set(entry.clientOpId, entry);
    return entry;
  }

  /** Every change of state outdates what the entry was last sent on. */
  #change(clientOpId: string, change: Partial<OpQueueEntry>): void {
    const entry = this.#entries.get(clientOpId);
    if (entry) this.#entries.set(clientOpId, { ...entry, ...change, confirmedRevisionAtClaim: undefined });
  }

  /**
   * The store settles by itself what was changed in a project that only this device has. An hour's edits, each with the
   * texts of its clips, would stay here otherwise.
   */
  async #forgetSettledEntries(): Promise<void> {
    this.#entriesAtNextLook = Number.POSITIVE_INFINITY;
    const active = this.#list(ACTIVE_OUTBOX_STATES);
    const projectIds = new Set(active.map(({ projectId }) => projectId));
    try {
      const rows = await Promise.all([...projectIds].map((projectId) => this.#bridge.listOutboxEntries(projectId)));
      const waiting = new Set(rows.flat().map(({ outbox }) => outbox.clientOpId));
      // What has come or changed since the store was asked stays.
      const settled = new Set(active.filter(({ clientOpId }) => !waiting.has(clientOpId)));
      this.#forget((entry) => settled.has(entry));
    } catch (error) {
      pageLogger.warn("[opQueueStore] Settled entries are still held", errorMessageOf(error, "Unknown error"));
    } finally {
      this.#entriesAtNextLook = 2 * this.#entries.size + ENTRIES_BETWEEN_LOOKS;
    }
  }

  #forget(isObsolete: (entry: OpQueueEntry) => boolean): void {
    for (const [clientOpId, entry] of this.#entries) if (isObsolete(entry)) this.#entries.delete(clientOpId);
  }
}

/** The context was stored, maybe by an older program: its reason is worth having without its snapshot too. */
export function readConflictContextRecord(record: unknown): ConflictContext | null {
  return (storedConflictContextSchema.safeParse(record).data as ConflictContext | undefined) ?? null;
}

/** No states mean all. */
function isIn(states: States = []): (entry: OpQueueEntry) => boolean {
  return ({ state }) => states.length === 0 || states.includes(state);
}

const copyOf = (entry: OpQueueEntry): OpQueueEntry => ({ ...entry, ops: structuredClone(entry.ops) });

let opQueueStore: DesktopOpQueueStore | null = null;

export function initOpQueueStore(): DesktopOpQueueStore {
  const bridge = getLocalProjectBridge();
  if (!bridge) throw new Error("Desktop local project repository is not available");
  opQueueStore = new DesktopOpQueueStore(bridge);
  return opQueueStore;
}

export function getOpQueueStore(): DesktopOpQueueStore {
  if (!opQueueStore) throw new Error("Op queue store is not initialized");
  return opQueueStore;
}

/** A change that is stored isn't undone by there being no copy yet. */
export function rememberOutboxEntry({ outbox, operation }: Partial<OutboxJoinRow>): void {
  if (outbox && operation) opQueueStore?.rememberEntry(outbox, operation);
}

export const listOpQueueEntries = (projectId: string, states?: States): Promise<OpQueueEntry[]> =>
  getOpQueueStore().listByProject(projectId, states);

export const readProjectConflictContext = (projectId: string): Promise<ConflictContext | null> =>
  getOpQueueStore().getConflictContext(projectId);

export const writeProjectConflictContext = (projectId: string, context: ConflictContext): Promise<void> =>
  getOpQueueStore().setConflictContext(projectId, context);
