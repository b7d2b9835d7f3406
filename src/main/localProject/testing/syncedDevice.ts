import type { OutboxClaim, RecoveryOutcome, ResolveConflictInput } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { ConfirmStatusConflictError, confirmOperation } from "../repository/confirmation.ts";
import { readConflictContext, setConflictContext } from "../repository/conflictContext.ts";
import { resolveConflict } from "../repository/conflictResolution.ts";
import { applyLocalMutation } from "../repository/localMutation.ts";
import { hasConflictedOperations } from "../repository/operationLog.ts";
import {
  claimNextOutboxEntry,
  recoverSyncingOutboxToPending,
  releaseSyncingOutboxEntry,
} from "../repository/outboxClaim.ts";
import { markOutboxConflict, scheduleOutboxRetry } from "../repository/outboxReports.ts";
import { listOutboxEntries } from "../repository/outboxRows.ts";
import { requireProjectState } from "../repository/projectStateRows.ts";
import type { ProjectState } from "../repository/records/projectState.ts";
import { applyRemoteCatchUp } from "../repository/remoteCatchUp.ts";
import { ConfirmNotContiguousError } from "../repository/remoteHistory.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import type { HostedService, ServiceAnswer, ServiceEvent } from "./hostedService.ts";
import { PROJECT_ID } from "./projects.ts";

/** A store, and beside it what the studio's page does to keep the project in step with the service. */
export class SyncedDevice {
  readonly name: string;
  readonly store: LocalProjectStore;
  readonly #service: HostedService;
  /** What was sent last, with an answer that hasn't arrived. */
  #sent: { readonly claim: OutboxClaim; readonly answer: ServiceAnswer } | null = null;
  #requests = 0;
  /** The edits that the store has taken, by their client operation ids. */
  readonly edits: string[] = [];
  /** Those that were given up, as the user has decided or was told. */
  readonly givenUp: string[] = [];

  constructor(name: string, store: LocalProjectStore, service: HostedService) {
    this.name = name;
    this.store = store;
    this.#service = service;
  }

  get state(): ProjectState {
    return requireProjectState(this.store, PROJECT_ID);
  }

  get isInConflict(): boolean {
    return hasConflictedOperations(this.store, PROJECT_ID) || readConflictContext(this.store, PROJECT_ID) !== null;
  }

  get isInStep(): boolean {
    const isIdle = listOutboxEntries(this.store, PROJECT_ID).length === 0 && !this.isInConflict;
    return isIdle && this.state.confirmedRevision === this.#service.snapshot.revision;
  }

  edit(ops: readonly ProjectOperation[], guardPolicy?: "latest"): void {
    const clientOpId = `${this.name} ${++this.#requests}`;
    applyLocalMutation(this.store, { projectId: PROJECT_ID, clientOpId, ops, guardPolicy });
    this.edits.push(clientOpId);
  }

  /** The service gets the next entry, and this device waits for its answer. */
  send(): void {
    if (this.isInConflict) return;
    const claim = claimNextOutboxEntry(this.store, PROJECT_ID);
    if (!claim) return;
    const { operation, outbox, confirmedRevision } = claim;
    const answer = this.#service.apply(outbox.clientOpId, confirmedRevision, operation.ops.map(withoutGuard));
    this.#sent = { claim, answer };
  }

  receive(): void {
    if (!this.#sent) return;
    const { claim, answer } = this.#sent;
    const { clientOpId } = claim.outbox;
    this.#sent = null;
    if ("event" in answer) {
      this.#confirm(answer.event);
    } else if ("refusal" in answer) {
      this.#block(clientOpId, answer.refusal);
    } else {
      this.catchUp();
      releaseSyncingOutboxEntry(this.store, clientOpId);
    }
  }

  /** The answer is lost, and the entry is sent again later. */
  loseAnswer(): void {
    if (this.#sent) scheduleOutboxRetry(this.store, this.#sent.claim.outbox.clientOpId, "timeout", 0);
    this.#sent = null;
  }

  restart(): void {
    this.#sent = null;
    recoverSyncingOutboxToPending(this.store);
  }

  catchUp(limit = 1000): void {
    const operations = this.#service
      .listSince(this.state.confirmedRevision, limit)
      .map((event) => ({ ...event, source: "http" as const }));
    const { droppedOperations = [] } = applyRemoteCatchUp(this.store, { projectId: PROJECT_ID, operations });
    this.givenUp.push(...droppedOperations.map((dropped) => dropped.clientOpId));
  }

  resolve(action: ResolveConflictInput["action"]): RecoveryOutcome {
    const requestKey = `${this.name} ${++this.#requests}`;
    const request = { projectId: PROJECT_ID, action, requestKey };
    if (action === "keep-local") {
      this.catchUp();
      const outcome = resolveConflict(this.store, request);
      if (outcome.status === "resolved") {
        this.givenUp.push(...(outcome.droppedOperations ?? []).map((dropped) => dropped.clientOpId));
      }
      return outcome;
    }
    this.givenUp.push(...listOutboxEntries(this.store, PROJECT_ID).map(({ outbox }) => outbox.clientOpId));
    const committed = this.#service.listSince(this.state.confirmedRevision, 1000);
    return resolveConflict(this.store, { ...request, snapshot: this.#service.snapshot, committed });
  }

  #confirm({ revision, ...event }: ServiceEvent): void {
    const confirm = () =>
      confirmOperation(this.store, { ...event, projectId: PROJECT_ID, remoteRevision: revision, source: "http" });
    try {
      const { droppedOperations = [] } = confirm();
      this.givenUp.push(...droppedOperations.map((dropped) => dropped.clientOpId));
    } catch (error) {
      if (error instanceof ConfirmNotContiguousError) {
        this.catchUp();
        confirm();
      } else if (error instanceof ConfirmStatusConflictError) {
        this.#block(event.clientOpId, error.message);
      } else {
        throw error;
      }
    }
  }

  #block(clientOpId: string, reason: string): void {
    markOutboxConflict(this.store, clientOpId, reason);
    const context = { snapshot: this.#service.snapshot, conflictedClientOpIds: [clientOpId], reason, occurredAt: 1 };
    setConflictContext(this.store, PROJECT_ID, context);
  }
}

/** The service judges by the revision alone. */
function withoutGuard(op: ProjectOperation): ProjectOperation {
  if (op.type === "clip.update") return { ...op, patch: { ...op.patch, expectedVersion: undefined } };
  if (op.type === "track.update") return { ...op, updates: { ...op.updates, version: undefined } };
  return "expectedVersion" in op ? { ...op, expectedVersion: undefined } : op;
}
