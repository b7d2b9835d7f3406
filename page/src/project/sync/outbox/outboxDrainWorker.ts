import {
  type ConfirmedRevision,
  type EngineProjectSnapshot,
  type ProjectMetadataRecord,
  type ProjectSyncEvent,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { describeApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";
import {
  buildSyncConflictAttributes,
  emitSyncConflictDiagnostic,
} from "../../core/diagnostics/syncConflictDiagnostic.ts";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { createProjectQueue } from "../../core/projectQueue.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { ACTIVE_OUTBOX_STATES, type OpQueueEntry } from "../../core/store/opQueueEntry.ts";
import type { DesktopOpQueueStore } from "../../core/store/opQueueStore.ts";
import { conflictSnapshotOf } from "../conflictSnapshot.ts";
import { isOffline } from "../network.ts";
import type { ApplyOpsRequest } from "../realtime/realtimeMessages.ts";
import { canSendFor, findWaitingEntry, hasDurableBlock, isCloudDrainEnabled } from "./cloudOutbox.ts";
import { confirmProjectEvent, type EventConfirmation } from "./confirmProjectEvent.ts";
import { areOthersHeld, untilOthersMayChange } from "./othersChanges.ts";
import { LONGEST_RETRY_DELAY_MS, outboxRetryDelayMs } from "./retryDelay.ts";
import { isRefusal, mayHaveBeenAccepted, saysNothingOfEdit, saysStoreIsFull } from "./sendFailure.ts";

export type ProjectSyncState = "synced" | "offline" | "conflict" | "dead" | "syncing";

export interface ProjectSyncStatus {
  readonly projectId: string;
  readonly status: ProjectSyncState;
  /** How many edits are still to reach the hosted service. */
  readonly pendingCount: number;
  /** Why it goes on for so long, where only the user can help. */
  readonly reason?: string;
}

export interface EntryResolution {
  readonly clientOpId: string;
  /** "queued": it goes out again later, or at once on a newer base. */
  readonly result: "synced" | "queued" | "conflict";
  readonly event?: ProjectSyncEvent;
}

/** An edit that can't be sent on, with what the hosted service has, as far as that is known. */
export interface SyncConflict {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly snapshot: EngineProjectSnapshot | null;
  readonly reason: string;
}

export interface RevisionConflict extends SyncConflict {
  readonly snapshot: EngineProjectSnapshot;
  readonly baseRevision: ConfirmedRevision;
}

/**
 * "in_conflict": what others have made doesn't fit another edit that waits, and the user has to decide.
 * "unreachable": the service was gone in the middle of it.
 */
export type RecoveryFromConflict = "resolved" | "unresolved" | "in_conflict" | "unreachable";

interface OutboxDrainPorts {
  readonly store: DesktopOpQueueStore;
  applyHttp(projectId: string, request: ApplyOpsRequest): Promise<ProjectSyncEvent>;
  /** What the hosted service has by now; null when that can't be learned. */
  fetchSnapshot(projectId: string): Promise<EngineProjectSnapshot | null>;
  /** Puts the edit on top of what others have made. */
  recoverRevisionConflict(conflict: RevisionConflict): Promise<RecoveryFromConflict>;
  /** Takes in what the hosted service has. Fails when that can't be asked. */
  catchUp(projectId: string): Promise<unknown>;
  /** The same, but null when the hosted service can't be asked. */
  reconcileByCatchUp(projectId: string): Promise<{ readonly confirmedClientOpIds: readonly string[] } | null>;
  /** Whether the hosted service has the project no more. Then that is noted, and holds up what waits. */
  tellIfGone(projectId: string): Promise<boolean>;
  /** A conflict was found that the store has noted by itself. */
  announceBlock(projectId: string): Promise<void>;
}

const COUNTED_STATES = [...ACTIVE_OUTBOX_STATES, "conflict", "dead"] as const;

/** Whether the next entry can go out after this one. */
type Next = "continue" | "stop";

/** Brings the edits of this device to the hosted service: of each project one at a time, in their order. */
export class OutboxDrainWorker {
  readonly #ports: OutboxDrainPorts;
  readonly #inOrder = createProjectQueue();
  /** Passes that haven't begun: they will see all that is asked for until then. */
  readonly #waitingPasses = new Map<string, Promise<void>>();
  readonly #pausedProjects = new Set<string>();
  readonly #retryWakeTimers = new Map<string, ReturnType<typeof setTimeout>>();
  /** How often in a row the service couldn't be reached for a project, or the store not be told what came of it. */
  readonly #unreachableTries = new Map<string, number>();
  /** How often in a row the live connection, which tells of others' edits, has ended or couldn't be made. */
  readonly #connectionLosses = new Map<string, number>();
  /** Projects for which the service can be reached again, and hasn't said yet how far it is. */
  readonly #openingProjects = new Set<string>();
  /** Projects that lack edits of others which are known to be there. */
  readonly #behindProjects = new Set<string>();
  /** Projects for which such edits wait until a take or an export has ended. */
  readonly #heldProjects = new Set<string>();
  /**
   * Projects that have been compared with the service since it was last out of reach. It may have come back without its
   * latest edits, and others may have gone on from there: an edit on top would hide that.
   */
  readonly #comparedProjects = new Set<string>();
  /** What the store said when it had no room for what is sent or taken in, until it has. */
  readonly #fullDisks = new Map<string, string>();
  /** The entry of each project that has been claimed, until what came of it is stored. */
  readonly #claimedEntries = new Map<string, string>();
  readonly #statuses = createEventChannel<ProjectSyncStatus>("projectSyncStatus");
  readonly #resolutions = createEventChannel<EntryResolution>("outboxEntryResolved");
  readonly #conflictListeners = new Set<(conflict: SyncConflict) => unknown>();

  readonly onStatus = this.#statuses.on;
  readonly onEntryResolved = this.#resolutions.on;

  constructor(ports: OutboxDrainPorts) {
    this.#ports = ports;
  }

  /** The worker goes on once all listeners have ended. */
  onConflict(listener: (conflict: SyncConflict) => unknown): () => void {
    this.#conflictListeners.add(listener);
    return () => this.#conflictListeners.delete(listener);
  }

  /** Ends when all that could be sent has been. With `flush`, a paused project at least reports how it stands. */
  drainProject(projectId: string, { flush = false }: { readonly flush?: boolean } = {}): Promise<void> {
    if (this.isPaused(projectId) && !flush) return Promise.resolve();
    const waiting = this.#waitingPasses.get(projectId);
    if (waiting) return waiting;
    const pass = this.#inOrder(projectId, () => {
      this.#waitingPasses.delete(projectId);
      return this.#drainProjectLoop(projectId);
    });
    this.#waitingPasses.set(projectId, pass);
    return pass;
  }

  /** Passes over projects that are on this device only: what these keep doesn't wait for anything. */
  async flushAll(): Promise<void> {
    const projectIds = new Set(this.#ports.store.listStatuses(ACTIVE_OUTBOX_STATES).map(({ projectId }) => projectId));
    const flush = async (projectId: string) => {
      if (await isCloudDrainEnabled(projectId)) await this.drainProject(projectId, { flush: true });
    };
    await Promise.all([...projectIds].map(flush));
  }

  pauseProject(projectId: string): void {
    this.#pausedProjects.add(projectId);
    this.#cancelRetryWake(projectId);
  }

  resumeProject(projectId: string): void {
    this.#pausedProjects.delete(projectId);
    this.#drainInBackground(projectId);
  }

  isPaused(projectId: string): boolean {
    return this.#pausedProjects.has(projectId);
  }

  /** Before the service is asked for anything: its answer may take long, or never come. */
  tellOfWaitingEdits(projectId: string): void {
    if (this.#countEntries(projectId).pendingCount > 0) this.#emitStatus(projectId);
  }

  /** The service is out of reach, though no edit may be on its way. */
  connectionLost(projectId: string): void {
    this.#comparedProjects.delete(projectId);
    this.#openingProjects.delete(projectId);
    const losses = (this.#connectionLosses.get(projectId) ?? 0) + 1;
    this.#connectionLosses.set(projectId, losses);
    // The first one changes nothing, and of a project that couldn't be asked for yet it isn't known whether it is in step.
    if (losses > 1) this.#emitStatus(projectId);
  }

  connectionOpened(projectId: string): void {
    if (!this.#connectionLosses.has(projectId)) return;
    this.#openingProjects.add(projectId);
    this.#emitStatus(projectId);
  }

  connectionMade(projectId: string): void {
    this.#openingProjects.delete(projectId);
    if (this.#connectionLosses.delete(projectId)) this.#emitStatus(projectId);
    // What waits for the service has no need to wait for its next try.
    if (this.#unreachableTries.has(projectId)) this.#drainInBackground(projectId);
  }

  /** Others' edits couldn't be taken in yet, though the service has told of them. */
  fellBehind(projectId: string, cause: unknown): void {
    this.#behindProjects.add(projectId);
    this.#noteFullDisk(projectId, cause);
    this.#emitStatus(projectId);
  }

  caughtUp(projectId: string): void {
    this.#fullDisks.delete(projectId);
    if (this.#behindProjects.delete(projectId)) this.#emitStatus(projectId);
  }

  /** For who has edits of others to take in. */
  async untilOthersMayChange(projectId: string): Promise<void> {
    if (!areOthersHeld(projectId)) return;
    this.#heldProjects.add(projectId);
    this.#emitStatus(projectId);
    await untilOthersMayChange(projectId);
    this.#heldProjects.delete(projectId);
    this.#emitStatus(projectId);
  }

  scheduleRetryWakeForProject(projectId: string): void {
    const due = this.#ports.store
      .listStatuses(["retrying"])
      .filter((entry) => entry.projectId === projectId)
      .flatMap(({ nextAttemptAt }) => nextAttemptAt ?? []);
    if (due.length > 0) this.#scheduleRetryWake(projectId, Math.min(...due));
  }

  /** The project's record on the hosted service, as far as it can be had. */
  async fetchProjectForConflict(projectId: string): Promise<ProjectMetadataRecord | undefined> {
    try {
      return (await getAgentApiService().getProject(projectId)) as ProjectMetadataRecord;
    } catch {
      return undefined;
    }
  }

  async #drainProjectLoop(projectId: string): Promise<void> {
    try {
      await this.#releaseClaimedEntry(projectId);
      await this.#sendEntries(projectId);
    } catch (error) {
      const isDiskFull = this.#noteFullDisk(projectId, error);
      if (isDiskFull) this.#emitStatus(projectId);
      if (isDiskFull || this.#claimedEntries.has(projectId)) {
        this.#scheduleNextTry(projectId);
        await this.#releaseClaimedEntry(projectId).catch((fault) =>
          pageLogger.warn("[OutboxDrainWorker] An edit is still held as being sent", fault),
        );
      }
      throw error;
    }
    this.#emitStatus(projectId);
  }

  /** An entry whose outcome couldn't be stored would stay claimed, and hold up all that follow it. */
  async #releaseClaimedEntry(projectId: string): Promise<void> {
    const clientOpId = this.#claimedEntries.get(projectId);
    if (clientOpId === undefined) return;
    const { store } = this.#ports;
    if ((await store.getEntry(clientOpId))?.state === "syncing") await store.resetToPending(clientOpId);
    this.#claimedEntries.delete(projectId);
  }

  async #sendEntries(projectId: string): Promise<void> {
    if (isOffline()) this.#comparedProjects.delete(projectId);
    while (!isOffline() && !this.isPaused(projectId) && (await canSendFor(projectId))) {
      if (await hasDurableBlock(projectId)) {
        this.pauseProject(projectId);
        await this.#ports.announceBlock(projectId);
        break;
      }
      const compared = await this.#compareOnce(projectId);
      if (compared === "stop") break;
      if (compared === "continue") continue;
      const entry = await this.#ports.store.claimNext(projectId, Date.now());
      if (!entry) {
        if (this.#countEntries(projectId).pendingCount > 0) await this.#takeNoteOfUnsendable(projectId);
        break;
      }
      this.#claimedEntries.set(projectId, entry.clientOpId);
      this.#fullDisks.delete(projectId);
      this.#emitStatus(projectId);
      const next = await this.#sendEntry(entry);
      this.#claimedEntries.delete(projectId);
      if (next === "stop") break;
    }
  }

  /** Null when nothing was compared. Where the service refuses that, the edit that is sent next says why. */
  async #compareOnce(projectId: string): Promise<Next | null> {
    if (this.#comparedProjects.has(projectId) || this.#countEntries(projectId).pendingCount === 0) return null;
    this.#emitStatus(projectId);
    try {
      await this.#ports.catchUp(projectId);
    } catch (error) {
      if (isRefusal(error)) return null;
      this.#noteFullDisk(projectId, error);
      // An edit that has been refused may wait for a time of its own.
      if (!this.#retryWakeTimers.has(projectId)) this.#scheduleNextTry(projectId);
      return "stop";
    }
    this.#comparedProjects.add(projectId);
    return "continue";
  }

  /** The store gives entries up that could never be sent, as when a sound that they name can't get to the service. */
  async #takeNoteOfUnsendable(projectId: string): Promise<void> {
    const { store } = this.#ports;
    const known = new Set(store.listStatuses(["dead"]).map(({ clientOpId }) => clientOpId));
    await store.refreshDurableEntries(projectId);
    const given = store.listAll(["dead"]).filter((entry) => entry.projectId === projectId);
    const reasons = new Set(
      given.flatMap(({ clientOpId, lastError }) => (known.has(clientOpId) ? [] : (lastError ?? []))),
    );
    for (const reason of reasons) {
      postHistoryNotice({ type: "warn", message: `${reason}. What needs it stays on this device.` });
    }
  }

  async #sendEntry(entry: OpQueueEntry): Promise<Next> {
    const { projectId, clientOpId, confirmedRevisionAtClaim: baseRevision } = entry;
    if (baseRevision === undefined) throw new Error(`Claimed outbox entry ${clientOpId} has no confirmed revision`);
    let event: ProjectSyncEvent;
    try {
      event = await this.#ports.applyHttp(projectId, { clientOpId, baseRevision, ops: opsForSend(entry) });
    } catch (error) {
      const snapshot = conflictSnapshotOf(error);
      if (!snapshot && saysNothingOfEdit(error)) return this.#sendAgainLater(entry);
      this.#unreachableTries.delete(projectId);
      const reason = errorMessageOf(error, "The change could not be sent");
      if (!snapshot) return this.#handleFailedSend(entry, error, reason);
      return this.#handleRevisionConflict(entry, { projectId, clientOpId, snapshot, reason, baseRevision });
    }
    this.#unreachableTries.delete(projectId);
    return this.#settleAnswer(entry, event);
  }

  async #settleAnswer(entry: OpQueueEntry, event: ProjectSyncEvent): Promise<Next> {
    const { projectId, clientOpId } = entry;
    let confirmation: EventConfirmation = await confirmProjectEvent(event);
    if (confirmation.status === "not_contiguous") {
      const caughtUp = await this.#ports.reconcileByCatchUp(projectId);
      // The same edit gets the same answer again, when what is missing can be had.
      if (!caughtUp) return this.#sendAgainLater(entry);
      confirmation = await confirmProjectEvent(event);
    }
    if ("message" in confirmation) {
      // The same edit gets the same answer again.
      if (this.#noteFullDisk(projectId, confirmation)) return this.#sendAgainLater(entry);
      if (await this.#isSettledByCatchUp(entry)) return "continue";
      await this.#blockEntry({ projectId, clientOpId, snapshot: null, reason: confirmation.message });
      return "stop";
    }
    this.#resolutions.emit({ clientOpId, result: "synced", event });
    return "continue";
  }

  async #handleRevisionConflict(entry: OpQueueEntry, conflict: RevisionConflict): Promise<Next> {
    const { projectId, clientOpId, snapshot, reason, baseRevision } = conflict;
    const localState = await requireLocalProjectBridge()
      .getProjectState(projectId)
      .catch(() => null);
    const attributes = { entry, message: reason, baseRevision, serverSnapshot: snapshot, localState };
    emitSyncConflictDiagnostic({ projectId, clientOpId }, buildSyncConflictAttributes(attributes));
    if (await this.#isSettledByCatchUp(entry)) return "continue";
    switch (await this.#ports.recoverRevisionConflict(conflict)) {
      case "resolved":
        this.#resolutions.emit({ clientOpId, result: "queued" });
        return "continue";
      case "unreachable":
        return this.#sendAgainLater(entry);
      case "in_conflict":
        this.#resolutions.emit({ clientOpId, result: "queued" });
        return "stop";
      case "unresolved":
        await this.#blockEntry(conflict);
        return "stop";
    }
  }

  /** The service has refused the edit, or failed over it. */
  async #handleFailedSend(entry: OpQueueEntry, error: unknown, reason: string): Promise<Next> {
    const { projectId, clientOpId } = entry;
    // No try could ever succeed.
    if (describeApiError(error).status === 404 && (await this.#ports.tellIfGone(projectId))) {
      await this.#ports.store.releaseSyncing(clientOpId);
      this.#resolutions.emit({ clientOpId, result: "queued" });
      return "continue";
    }
    const attemptCount = entry.attemptCount + 1;
    const isLastAttempt = attemptCount >= entry.maxAttempts;
    if ((isLastAttempt || mayHaveBeenAccepted(error)) && (await this.#isSettledByCatchUp(entry))) return "continue";
    if (!(await findWaitingEntry(entry))) return "stop";

    const { status: httpStatus = null, name: errorClass = "Error" } = describeApiError(error);
    const failure = { clientOpId, httpStatus, errorClass, opTypes: entry.ops.map(({ type }) => type ?? "unknown") };
    if (isLastAttempt) {
      telemetryTracker.track("sync_dead", projectId, { ...failure, reason });
      await this.#blockEntry({ projectId, clientOpId, snapshot: null, reason });
      return "stop";
    }
    const nextAttemptAt = Date.now() + outboxRetryDelayMs(attemptCount);
    telemetryTracker.track("sync_retry", projectId, { ...failure, attemptCount, nextAttemptAt });
    await this.#ports.store.scheduleRetry(clientOpId, reason, nextAttemptAt);
    this.#scheduleRetryWake(projectId, nextAttemptAt);
    this.#resolutions.emit({ clientOpId, result: "queued" });
    return "stop";
  }

  /** The hosted service has said nothing about the edit, so that uses up none of its tries. */
  async #sendAgainLater({ projectId, clientOpId }: OpQueueEntry): Promise<Next> {
    this.#comparedProjects.delete(projectId);
    await this.#ports.store.releaseSyncing(clientOpId);
    this.#scheduleNextTry(projectId);
    this.#resolutions.emit({ clientOpId, result: "queued" });
    return "stop";
  }

  #scheduleNextTry(projectId: string): void {
    const tries = (this.#unreachableTries.get(projectId) ?? 0) + 1;
    this.#unreachableTries.set(projectId, tries);
    this.#scheduleRetryWake(projectId, Date.now() + outboxRetryDelayMs(tries));
  }

  /**
   * Whether there is nothing left to do about the edit. The service may have taken it although its answer said otherwise, or
   * never came; or what others have made has put an end to its waiting.
   */
  async #isSettledByCatchUp(entry: OpQueueEntry): Promise<boolean> {
    const caughtUp = await this.#ports.reconcileByCatchUp(entry.projectId);
    if (!caughtUp) return false;
    const isConfirmed = caughtUp.confirmedClientOpIds.includes(entry.clientOpId);
    if (isConfirmed) this.#resolutions.emit({ clientOpId: entry.clientOpId, result: "synced" });
    return isConfirmed || (await findWaitingEntry(entry)) === null;
  }

  async #blockEntry(conflict: SyncConflict): Promise<void> {
    const { projectId, clientOpId, reason } = conflict;
    await this.#ports.store.markConflict(clientOpId, reason);
    telemetryTracker.track("sync_conflict", projectId, { clientOpId, reason });
    this.pauseProject(projectId);
    const snapshot = conflict.snapshot ?? (await this.#ports.fetchSnapshot(projectId));
    const told = { projectId, clientOpId, snapshot, reason };
    await Promise.all([...this.#conflictListeners].map((listener) => listener(told)));
    this.#resolutions.emit({ clientOpId, result: "conflict" });
  }

  #noteFullDisk(projectId: string, error: unknown): boolean {
    const message = errorMessageOf(error, "");
    if (!saysStoreIsFull(message)) return false;
    this.#fullDisks.set(projectId, message);
    return true;
  }

  #emitStatus(projectId: string): void {
    const { pendingCount, conflictCount, deadCount } = this.#countEntries(projectId);
    const fullDisk = this.#fullDisks.get(projectId);
    const state = (): ProjectSyncState => {
      if (isOffline()) return "offline";
      if (conflictCount > 0 || this.isPaused(projectId)) return "conflict";
      if (deadCount > 0) return "dead";
      // A network without a way to the service looks like any other. One lost request isn't worth a word.
      const tries = pendingCount === 0 ? this.#connectionLosses : this.#unreachableTries;
      const isOpening = this.#openingProjects.has(projectId);
      if (!fullDisk && !isOpening && (tries.get(projectId) ?? 0) > 1) return "offline";
      const isBehind = this.#behindProjects.has(projectId) || this.#heldProjects.has(projectId);
      const isInStep = pendingCount === 0 && !isOpening && !isBehind;
      return isInStep ? "synced" : "syncing";
    };
    const status = state();
    const reason = status === "syncing" ? fullDisk : undefined;
    this.#statuses.emit({ projectId, status, pendingCount, ...(reason && { reason }) });
  }

  #countEntries(projectId: string) {
    const entries = this.#ports.store.listStatuses(COUNTED_STATES).filter((entry) => entry.projectId === projectId);
    const count = (states: readonly OpQueueEntry["state"][]) =>
      entries.filter(({ state }) => states.includes(state)).length;
    return {
      pendingCount: count(ACTIVE_OUTBOX_STATES),
      conflictCount: count(["conflict"]),
      deadCount: count(["dead"]),
    };
  }

  /** For what nobody waits for. The next pass begins normally after one that failed. */
  #drainInBackground(projectId: string): void {
    this.drainProject(projectId).catch((error) => pageLogger.warn("[OutboxDrainWorker] A pass failed", error));
  }

  #scheduleRetryWake(projectId: string, time: number): void {
    this.#cancelRetryWake(projectId);
    const wake = () => {
      this.#retryWakeTimers.delete(projectId);
      this.#drainInBackground(projectId);
    };
    // The clock may have been set back since.
    const delay = Math.min(Math.max(0, time - Date.now()), LONGEST_RETRY_DELAY_MS);
    this.#retryWakeTimers.set(projectId, setTimeout(wake, delay));
  }

  #cancelRetryWake(projectId: string): void {
    clearTimeout(this.#retryWakeTimers.get(projectId));
    this.#retryWakeTimers.delete(projectId);
  }
}

/** The base revision alone guards an edit at the hosted service. */
export const opsForSend = ({ ops }: Pick<OpQueueEntry, "ops">): OpQueueEntry["ops"] => ops.map(withoutGuardVersion);
