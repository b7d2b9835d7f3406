import {
  type AgentRevertMode,
  type HistoryDirection,
  idTakingBack,
  type OutboxClaim,
  type ProjectState,
  type RebasedWork,
  type RecoveryOutcome,
} from "@corvane/agent";
import {
  discoverTrackInstrumentAssets,
  type EngineProjectSnapshot,
  type HistoryStepBasis,
  type ProjectOperation,
  swapStepSides,
} from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { AgentRevertRejectedError } from "../repository/agent/agentRevertError.ts";
import { revertAgentMutations } from "../repository/agent/agentReverts.ts";
import { findAssetRow } from "../repository/assets/assetRows.ts";
import { applyCoalescedLocalMutation } from "../repository/edits/coalescedMutation.ts";
import { applyLocalMutation } from "../repository/edits/localMutation.ts";
import { applyResolvedCommand } from "../repository/edits/resolvedCommand.ts";
import { hasConflictedOperations } from "../repository/operationLog.ts";
import { seedProjectState } from "../repository/projectSeed.ts";
import { requireProjectState } from "../repository/projectStateRows.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { confirmOperation } from "../repository/sync/confirmation.ts";
import { readConflictContext, setConflictContext } from "../repository/sync/conflictContext.ts";
import { resolveConflict } from "../repository/sync/conflictResolution.ts";
import {
  claimNextOutboxEntry,
  recoverSyncingOutboxToPending,
  releaseSyncingOutboxEntry,
} from "../repository/sync/outboxClaim.ts";
import { markOutboxConflict, scheduleOutboxRetry } from "../repository/sync/outboxReports.ts";
import { listOutboxEntries } from "../repository/sync/outboxRows.ts";
import { applyRemoteCatchUp } from "../repository/sync/remoteCatchUp.ts";
import { ConfirmNotContiguousError } from "../repository/sync/remoteHistory.ts";
import { reseedFromCloud } from "../repository/sync/reseedFromCloud.ts";
import { insertTestAsset } from "./assets.ts";
import { HostedService, type ServiceAnswer, type ServiceEvent } from "./hostedService.ts";

interface KnownStep {
  readonly clientOpId: string;
  readonly basis: HistoryStepBasis;
}

/** One project in a store, with what the studio's page does to keep it in step with the service. */
export class SyncedDevice {
  readonly #name: string;
  readonly #store: LocalProjectStore;
  readonly #service: HostedService;
  readonly #projectId: string;
  /** What was sent, until its answer arrives. */
  #sent: { readonly claim: OutboxClaim; readonly answer: ServiceAnswer } | null = null;
  #requests = 0;
  /** The edits that the store has taken, by their client operation ids. */
  readonly edits: string[] = [];
  /** Those of them that are neither an undo nor taken back. */
  readonly #changes: string[] = [];
  /** What the user can undo and redo here, the latest last. */
  readonly #steps: Record<HistoryDirection, KnownStep[]> = { undo: [], redo: [] };
  /** Those that were given up since, by the user's decision or with word to the user, or that were undone. */
  readonly givenUp: string[] = [];
  /** What the user was told of others' changes. */
  readonly news: RebasedWork[] = [];

  constructor(name: string, store: LocalProjectStore, service: HostedService) {
    this.#name = name;
    this.#store = store;
    this.#service = service;
    this.#projectId = service.snapshot.projectId;
  }

  get state(): ProjectState {
    return requireProjectState(this.#store, this.#projectId);
  }

  get isInConflict(): boolean {
    const context = readConflictContext(this.#store, this.#projectId);
    return context !== null || hasConflictedOperations(this.#store, this.#projectId);
  }

  get isInStep(): boolean {
    const { revision } = this.#service.snapshot;
    return this.#waiting.length === 0 && !this.isInConflict && this.state.confirmedRevision === revision;
  }

  /** What `takeBack` would take. */
  nextStep(direction: HistoryDirection): HistoryStepBasis | undefined {
    return this.#steps[direction].at(-1)?.basis;
  }

  edit(ops: readonly ProjectOperation[], guardPolicy?: "latest", clientOpId: string = this.#newId()): void {
    for (const asset of ops.flatMap(soundsOf)) this.#importSound(asset);
    applyLocalMutation(this.#store, { projectId: this.#projectId, clientOpId, ops, guardPolicy });
    this.edits.push(clientOpId);
    this.#changes.push(clientOpId);
    this.#keepStep(clientOpId);
  }

  /** One of the many small edits of a gesture, as when somebody writes note after note: those of one key become one entry. */
  goOnWith(ops: readonly ProjectOperation[], coalesceKey: string): void {
    const clientOpId = this.#newId();
    const input = { projectId: this.#projectId, clientOpId, coalesceKey, ops, guardPolicy: "latest" } as const;
    const { operation } = applyCoalescedLocalMutation(this.#store, input);
    this.edits.push(operation.clientOpId ?? clientOpId);
    this.#keepStep(clientOpId);
  }

  /** Takes back the latest edit made here, or the latest undo. Answers how much of it was left as it is. */
  takeBack(direction: HistoryDirection): number {
    const step = this.#steps[direction].pop();
    if (!step) return 0;
    const clientOpId = idTakingBack(this.#newId(), [step.clientOpId]);
    const steps = { bases: [step.basis], clientOpIds: [step.clientOpId] };
    const command = { kind: "history.restore", direction, ...steps } as const;
    const request = { projectId: this.#projectId, clientOpId, command };
    const { applied, skipped } = applyResolvedCommand(this.#store, request);
    if (!applied) return skipped;
    const done = this.#store.historySteps.recall(this.#projectId, clientOpId)!;
    const basis = direction === "undo" ? swapStepSides(done) : done;
    this.#steps[direction === "undo" ? "redo" : "undo"].push({ clientOpId, basis });
    this.edits.push(clientOpId);
    return skipped;
  }

  /** Takes one of the edits made here back as if the agent had made it, counted from the last one. Some can't be. */
  revert(which: number, mode: AgentRevertMode): void {
    const edit = this.#changes.at(-1 - which);
    if (!edit) return;
    const clientOpId = idTakingBack(this.#newId(), [edit]);
    const request = { projectId: this.#projectId, clientOpId, canonicalReceiptReferences: [edit], mode };
    try {
      if (revertAgentMutations(this.#store, request).status !== "reverted") return;
    } catch (error) {
      if (error instanceof AgentRevertRejectedError) return;
      throw error;
    }
    this.#changes.splice(this.#changes.indexOf(edit), 1);
    // Others may have taken all of it back already: then there is nothing to send.
    if (!this.#store.historySteps.recall(this.#projectId, clientOpId)) return;
    this.edits.push(clientOpId);
    this.#keepStep(clientOpId);
  }

  changeMeter(timeSignature: string): void {
    const clientOpId = this.#newId();
    const command = { kind: "meter.change", timeSignature } as const;
    const { applied } = applyResolvedCommand(this.#store, { projectId: this.#projectId, clientOpId, command });
    if (!applied) return;
    this.edits.push(clientOpId);
    this.#keepStep(clientOpId);
  }

  send(): void {
    const claim = this.isInConflict ? null : claimNextOutboxEntry(this.#store, this.#projectId);
    if (!claim) return;
    const ops = claim.operation.ops.map(withoutGuard);
    this.#sent = { claim, answer: this.#service.apply(claim.outbox.clientOpId, claim.confirmedRevision, ops) };
  }

  receive(): void {
    if (!this.#sent) return;
    const { claim, answer } = this.#sent;
    const { clientOpId } = claim.outbox;
    this.#sent = null;
    if ("event" in answer) {
      this.#confirm(clientOpId, answer.event);
    } else if ("refusal" in answer) {
      markOutboxConflict(this.#store, clientOpId, answer.refusal);
      const context = { conflictedClientOpIds: [clientOpId], reason: answer.refusal, occurredAt: 1 };
      setConflictContext(this.#store, this.#projectId, context);
    } else {
      this.catchUp();
      releaseSyncingOutboxEntry(this.#store, clientOpId);
    }
  }

  /** Without a connection, it never arrives. */
  sendInVain(): void {
    const claim = claimNextOutboxEntry(this.#store, this.#projectId);
    if (claim) scheduleOutboxRetry(this.#store, claim.outbox.clientOpId, "offline", 0);
  }

  /** Whatever the service made of it, the entry is sent again. */
  loseAnswer(): void {
    if (this.#sent) scheduleOutboxRetry(this.#store, this.#sent.claim.outbox.clientOpId, "timeout", 0);
    this.#sent = null;
  }

  restart(): void {
    this.#sent = null;
    recoverSyncingOutboxToPending(this.#store);
  }

  catchUp(pageSize?: number): void {
    const operations = this.#service.listSince(this.state.confirmedRevision).slice(0, pageSize);
    this.#note(applyRemoteCatchUp(this.#store, { projectId: this.#projectId, operations }));
  }

  /** The service hands out the whole project, ahead of all that this device hasn't taken in yet. */
  takeOver(): void {
    this.#service.renumber();
    const operations = this.#service.events.slice(-1);
    this.#note(applyRemoteCatchUp(this.#store, { projectId: this.#projectId, operations }));
  }

  /** Forced, it goes on without what can't be kept. */
  keepLocal(force = false): RecoveryOutcome {
    this.catchUp();
    const request = { projectId: this.#projectId, requestKey: `${this.#newId()}${force ? ":force" : ""}` };
    return this.#note(resolveConflict(this.#store, { ...request, action: "keep-local" }));
  }

  restoreCloud(): RecoveryOutcome {
    this.givenUp.push(...this.#waiting);
    return resolveConflict(this.#store, { ...this.#cloudCopy(), action: "restore-cloud" });
  }

  reseed(force: boolean): RecoveryOutcome {
    return this.#note(reseedFromCloud(this.#store, { ...this.#cloudCopy(), pending: "reapply", force }));
  }

  /** It is uploaded at once. */
  #importSound({ assetId, contentHash }: ProjectAssetReference): void {
    if (findAssetRow(this.#store, this.#projectId, assetId)) return;
    const file = { project_id: this.#projectId, content_hash: contentHash, remote_state: "available" } as const;
    insertTestAsset(this.#store, assetId, file);
  }

  #keepStep(clientOpId: string): void {
    this.#steps.undo.push({ clientOpId, basis: this.#store.historySteps.recall(this.#projectId, clientOpId)! });
    this.#steps.redo = [];
  }

  #confirm(clientOpId: string, { revision, ops, source }: ServiceEvent): void {
    const input = { projectId: this.#projectId, clientOpId, remoteRevision: revision, ops, source };
    try {
      this.#note(confirmOperation(this.#store, input));
    } catch (error) {
      if (!(error instanceof ConfirmNotContiguousError)) throw error;
      this.catchUp();
      this.#note(confirmOperation(this.#store, input));
    }
  }

  #cloudCopy() {
    return {
      projectId: this.#projectId,
      requestKey: this.#newId(),
      snapshot: this.#service.snapshot,
      committed: this.#service
        .listSince(this.state.confirmedRevision)
        .flatMap(({ clientOpId, revision }) => (clientOpId ? [{ clientOpId, revision }] : [])),
    };
  }

  get #waiting(): string[] {
    return listOutboxEntries(this.#store, this.#projectId).map(({ outbox }) => outbox.clientOpId);
  }

  #newId(): string {
    this.#requests += 1;
    return `${this.#projectId} ${this.#name} ${this.#requests}`;
  }

  #note<Outcome extends object>(outcome: Outcome): Outcome {
    this.news.push(outcome);
    const { droppedOperations = [], undoneClientOpIds = [] }: RebasedWork = outcome;
    this.givenUp.push(...droppedOperations.map(({ clientOpId }) => clientOpId), ...undoneClientOpIds);
    return outcome;
  }
}

function soundsOf(op: ProjectOperation): readonly ProjectAssetReference[] {
  if (op.type === "clip.create") return op.clip.asset ? [op.clip.asset] : [];
  if (op.type !== "track.update") return [];
  return discoverTrackInstrumentAssets(op.trackId, op.updates.instrumentSource).map(({ asset }) => asset);
}

/** The service judges by the revision alone. */
function withoutGuard(op: ProjectOperation): ProjectOperation {
  if (op.type === "clip.update") return { ...op, patch: { ...op.patch, expectedVersion: undefined } };
  if (op.type === "track.update") return { ...op, updates: { ...op.updates, version: undefined } };
  return "expectedVersion" in op ? { ...op, expectedVersion: undefined } : op;
}

/** A device with each of the stores, and the service that has the project. */
export function connectDevices(stores: readonly LocalProjectStore[], project: EngineProjectSnapshot) {
  const service = new HostedService(project);
  const devices = stores.map((store, index) => {
    seedProjectState(store, project);
    return new SyncedDevice(`device ${index}`, store, service);
  });
  return { service, devices };
}

/** Where others' work contradicts what waits here, that is kept. */
export function keepLocal(device: SyncedDevice): void {
  if (device.isInConflict && device.keepLocal().status === "conflict") device.keepLocal(true);
}

interface InStepOptions {
  readonly decide?: (device: SyncedDevice) => void;
  readonly onTurn?: (device: SyncedDevice) => void;
}

/** Lets the devices exchange their work, in turns, until none has anything that the others lack. */
export function bringInStep(
  devices: readonly SyncedDevice[],
  { decide = keepLocal, onTurn }: InStepOptions = {},
): void {
  for (let round = 0; !devices.every(({ isInStep }) => isInStep); round += 1) {
    if (round > 100) throw new Error("The devices never come to rest");
    for (const device of devices) {
      device.receive();
      decide(device);
      device.catchUp();
      device.send();
      onTurn?.(device);
    }
  }
}
