/*
 * Joins the sending of this device's edits and the taking in of others' changes behind one object
 * for the page. openProjectSync makes the state that both share, and openCoordinator ties it to
 * the cloud connection, the sound transfers and requests to drain. Live messages pass through
 * follow, which runs them in order for each project and after its boot gate; followOthers also
 * retries in the background when one fails. Repairs and conflict resolutions share a separate
 * queue. createProjectSyncCoordinator has to run before getProjectSyncCoordinator or
 * flushAllProjectSync is called.
 */
import type { CatalogEntry, ReseedFromCloudInput, ResolveConflictInput } from "@corvane/agent";
import type { ProjectSyncEvent } from "@corvane/project-ops";
import { pageLogger } from "../../../log/pageLogger.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import { isCloudOutboxDrainable } from "../../core/catalog/catalogClient.ts";
import { createTerminalSyncDiagnostics } from "../../core/diagnostics/terminalSyncDiagnostics.ts";
import { outboxDrain } from "../../core/mutations/adoptAppliedMutation.ts";
import { createProjectQueue } from "../../core/projectQueue.ts";
import { sessionForProject } from "../../core/projectSession.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { getOpQueueStore } from "../../core/store/opQueueStore.ts";
import { isCloudDrainEnabled } from "../outbox/cloudOutbox.ts";
import { OutboxDrainWorker } from "../outbox/outboxDrainWorker.ts";
import { outboxRetryDelayMs } from "../outbox/retryDelay.ts";
import { isServiceUnreachable } from "../outbox/sendFailure.ts";
import type { RealtimeRejection } from "../realtime/realtimeMessages.ts";
import { type BootOptions, bootProject } from "./bootProject.ts";
import { catchUpFromConfirmed, reconcileByCatchUp } from "./catchUp.ts";
import { announceConflict, recordConflict, tellIfCloudCopyIsGone } from "./conflicts.ts";
import { tryConvergentRecover } from "./convergentRecovery.ts";
import { askForCloudCopy } from "./newerLocalCopy.ts";
import { cloudSnapshotIfReachable, type ProjectSync } from "./projectSync.ts";
import { followCloudRevision, takeRealtimeEvent, takeRealtimeReject } from "./realtimeEvents.ts";
import { previewBlockedRepair, type RepairOptions, repairBlockedProject } from "./repair.ts";
import { resolveConflict } from "./resolveConflict.ts";
import { isProjectSyncBlocked } from "./syncBlock.ts";
import { defaultSyncCloud, type SyncCloud } from "./syncCloud.ts";

export type ProjectSyncCoordinator = ReturnType<typeof openCoordinator>;

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

let coordinator: ProjectSyncCoordinator | null = null;

/** Once, at the page's start, after the op queue store. */
export function createProjectSyncCoordinator(cloud: SyncCloud = defaultSyncCloud): ProjectSyncCoordinator {
  // Another call would open a second worker and subscribe to the bridge and the cloud once more.
  coordinator = openCoordinator(cloud);
  return coordinator;
}

export function getProjectSyncCoordinator(): ProjectSyncCoordinator {
  if (!coordinator) throw new Error("Project sync coordinator is not initialized");
  return coordinator;
}

/** For when the page may be gone soon. */
export const flushAllProjectSync = (): Promise<void> => getProjectSyncCoordinator().flushAll();

function openCoordinator(cloud: SyncCloud) {
  const sync = openProjectSync(cloud);
  const { worker, store } = sync;
  // By project, the boot step that live messages have to wait for. An entry exists only while that
  // step runs.
  const bootGates = new Map<string, Promise<void>>();
  const inOrder = createProjectQueue();
  /** Of two ways out of a conflict, the later one finds what the earlier has made of the project. */
  const oneWayOut = createProjectQueue();

  async function whenBooted(projectId: string): Promise<void> {
    // A failed boot step lets the messages go on. Its error reaches whoever started the boot,
    // through gated.
    await bootGates.get(projectId)?.catch(() => {});
  }

  async function gated(projectId: string, run: () => Promise<void>): Promise<void> {
    // The step is started and its gate stored without an await between them, so no message can
    // slip in before the gate is there.
    const gate = run();
    bootGates.set(projectId, gate);
    try {
      await gate;
    } finally {
      // A second boot may have set its own gate meanwhile, and that one must stay.
      if (bootGates.get(projectId) === gate) bootGates.delete(projectId);
    }
  }

  /** What the live connection tells is taken in as it came, each on what the one before has left. */
  function follow(projectId: string, take: () => Promise<void>): Promise<void> {
    return inOrder(projectId, async () => {
      await whenBooted(projectId);
      await take();
    });
  }

  // Projects with a running retry loop. It keeps a second failure from starting a second loop, and
  // its removal ends the loop.
  const behind = new Set<string>();

  /**
   * What couldn't be taken in, as on a full disk, is asked for again until it is here: the next edit elsewhere may never
   * come, and the project isn't in step until then.
   */
  async function catchUpUntilItWorks(projectId: string, cause: unknown): Promise<void> {
    if (behind.has(projectId)) return;
    behind.add(projectId);
    worker.fellBehind(projectId, cause);
    // Waits before the first try as well, with the attempt number, from 1 upwards, setting the
    // delay.
    for (let attempt = 1; behind.has(projectId); attempt += 1) {
      await pause(outboxRetryDelayMs(attempt));
      // The next opening takes in what was missed.
      if (!sessionForProject(projectId)) break;
      // Queued like a live message, so a retry doesn't run alongside one. Only a throw keeps the
      // loop going: a result such as "blocked" or "replay_conflict" ends it too.
      await follow(projectId, async () => {
        await catchUpFromConfirmed(sync, projectId);
        behind.delete(projectId);
      }).catch((error) => pageLogger.warn("[ProjectSyncCoordinator] Still behind the cloud", error));
    }
    // Needed when the loop was left because the project was closed. If the id stayed, a later
    // failure would return at the top and never be retried.
    behind.delete(projectId);
    worker.caughtUp(projectId);
  }

  async function followOthers(projectId: string, take: () => Promise<void>): Promise<void> {
    try {
      await follow(projectId, take);
    } catch (error) {
      // Not awaited, since the retries may go on for long. The caller still gets the first error,
      // while later ones are only logged.
      void catchUpUntilItWorks(projectId, error);
      throw error;
    }
  }

  // Catches everything, so that kick can start it without anyone waiting for the result.
  async function kickDrain(projectId: string): Promise<void> {
    try {
      if (await isCloudDrainEnabled(projectId)) await worker.drainProject(projectId);
    } catch (error) {
      pageLogger.warn("[ProjectSyncCoordinator] A drain failed", error);
    }
  }

  const kick = (projectId: string) => void kickDrain(projectId);
  outboxDrain.bind(kick);
  const bridge = requireLocalProjectBridge();
  // Edits wait until the service has their sounds, also those of projects that aren't open.
  bridge.onAssetTransferComplete(({ projectId }) => kick(projectId));
  // Without such a sound its edits can't go, but all others can.
  bridge.onAssetTransferProgress(({ projectId, transferState }) => {
    if (transferState === "failed") kick(projectId);
  });
  cloud.onConnectionOpened((projectId) => worker.connectionOpened(projectId));
  cloud.onConnectionLost((projectId) => worker.connectionLost(projectId));
  cloud.onRevision(({ projectId, revision }) => {
    // A message about a revision shows that the connection works, so the worker is told before the
    // catching up, which may fail.
    worker.connectionMade(projectId);
    followOthers(projectId, () => followCloudRevision(sync, projectId, revision)).catch((error) =>
      pageLogger.warn("[ProjectSyncCoordinator] Could not catch up with the cloud", error),
    );
  });

  return {
    worker,
    onConflictContext: sync.conflictContexts.on,
    onConflictResolved: sync.conflictsResolved.on,
    resumeProject: (projectId: string) => worker.resumeProject(projectId),
    flushAll: () => worker.flushAll(),
    whenBooted,
    kickDrain: kick,
    askForCloudCopy,

    async bootProject(projectId: string, options: BootOptions): Promise<void> {
      try {
        // bootProject chooses what runs inside the gate: only the taking in of missed history. Its
        // drain and its connecting come after, when live messages may pass again.
        await bootProject(sync, projectId, options, (run) => gated(projectId, run));
      } catch (error) {
        // There is no live connection yet that could be lost.
        if (isServiceUnreachable(error)) worker.connectionLost(projectId);
        throw error;
      }
      worker.connectionMade(projectId);
    },

    /** The edits of projects that aren't opened are sent too: another device may go on with them. */
    async sendWaitingEdits(projects: readonly CatalogEntry[]): Promise<void> {
      await store.recoverSyncingToPending();
      const bridge = requireLocalProjectBridge();
      for (const project of projects.filter(isCloudOutboxDrainable)) {
        // Projects without waiting work are skipped before their outbox is loaded. For the others
        // the loading has to be done before the kick, and the drains then run without waiting for
        // one another.
        if (!(await bridge.hasPendingLocalWork(project.projectId))) continue;
        await store.warmOutboxFromDurable(project.projectId);
        kick(project.projectId);
      }
    },

    handleRealtimeEvent: (event: ProjectSyncEvent) =>
      followOthers(event.projectId, () => takeRealtimeEvent(sync, event)),
    // Uses follow and not followOthers: a rejection that can't be handled starts no retry loop.
    handleRealtimeReject: (rejection: RealtimeRejection) =>
      follow(rejection.projectId, () => takeRealtimeReject(sync, rejection)),
    catchUpFromConfirmed: (projectId: string) => catchUpFromConfirmed(sync, projectId),
    isProjectSyncBlocked: (projectId: string) => isProjectSyncBlocked(sync, projectId),

    // Shares its queue with resolveConflict, so that the two don't work on the same project at
    // once. The preview below isn't queued.
    repairBlockedProject: (projectId: string, pending: ReseedFromCloudInput["pending"], options: RepairOptions) =>
      oneWayOut(projectId, () => repairBlockedProject(sync, projectId, pending, options)),
    previewBlockedRepair: (projectId: string) => previewBlockedRepair(sync, projectId),
    resolveConflict: (
      projectId: string,
      action: ResolveConflictInput["action"],
      options: Pick<ResolveConflictInput, "requestKey">,
    ) => oneWayOut(projectId, () => resolveConflict(sync, projectId, action, options)),
  };
}

function openProjectSync(cloud: SyncCloud): ProjectSync {
  const store = getOpQueueStore();
  const emitTerminal = createTerminalSyncDiagnostics();
  // The worker and sync need each other. The callbacks read sync only when they are called, so the
  // worker must not call them while it is being constructed.
  const worker = new OutboxDrainWorker({
    store,
    applyHttp: cloud.applyOps,
    fetchSnapshot: (projectId) => cloudSnapshotIfReachable(cloud, projectId),
    recoverRevisionConflict: (conflict) => tryConvergentRecover(sync, conflict),
    // Throws when the service can't be asked, whereas reconcileByCatchUp below gives null then.
    catchUp: (projectId) => catchUpFromConfirmed(sync, projectId),
    reconcileByCatchUp: (projectId) => reconcileByCatchUp(sync, projectId),
    tellIfGone: (projectId) => tellIfCloudCopyIsGone(sync, projectId),
    announceBlock: (projectId) => announceConflict(sync, projectId),
  });
  const sync: ProjectSync = {
    cloud,
    store,
    worker,
    conflictContexts: createEventChannel("projectConflictContext"),
    conflictsResolved: createEventChannel("projectConflictResolved"),
    autoRecoveredRevisions: new Map(),
    autoRepairing: new Set(),
    autoRepairedRevisions: new Map(),
    loggedSyncBlocks: new Set(),
    resolveEntry(clientOpId, result, syncEvent) {
      // A queued edit hasn't reached its end yet, so nothing is reported.
      if (result === "queued") return;
      // Both "conflict" and "dead" are reported as rejected, with the result as the outcome. The
      // recovered revision stays: an edit recovered on 12 and refused on 12 again isn't retried,
      // but on 13 it is.
      if (result !== "synced") return emitTerminal({ clientOpId, event: "project.sync.rejected", outcome: result });
      // The service has the edit, so no later refusal needs comparing with this revision.
      sync.autoRecoveredRevisions.delete(clientOpId);
      emitTerminal({ clientOpId, event: "project.sync.acknowledged", syncEvent });
    },
  };
  // The worker's results take the same way as those found by catching up, so both end in the same
  // diagnostics.
  worker.onEntryResolved(({ clientOpId, result, event }) => sync.resolveEntry(clientOpId, result, event));
  worker.onConflict((conflict) => recordConflict(sync, conflict));
  return sync;
}
