/*
 * Keeps operations on hold until someone decides on them, and lets a view follow what is on hold.
 * A caller asks through request and awaits the promise; approve, reject or one of the cancel
 * methods later settles it. All of these end in #resolve, which takes the entry out of the map,
 * publishes a new list and only then hands over the decision. Listeners get no payload with the
 * event and read getSnapshot instead.
 */
import { createEventChannel } from "@corvane/page/store";
import type { DestructiveOperationClassification } from "./destructiveOperations.ts";

export type OperationDecision = "approved" | "rejected" | "canceled";

/** A change that waits for the user's word. */
export interface OperationConfirmationRequest {
  /** Absent when the run was begun by an earlier page. */
  readonly projectId?: string;
  readonly operationId: string;
  readonly runId: string;
  readonly stepId: string;
  /** Ties the answer to exactly these operations. */
  readonly payloadFingerprint: string;
  readonly classification: DestructiveOperationClassification;
}

interface Pending {
  readonly request: OperationConfirmationRequest;
  readonly decision: Promise<OperationDecision>;
  readonly decide: (decision: OperationDecision) => void;
}

/** Holds the changes that wait, one a step. */
export class OperationConfirmationRegistry {
  /** By step id. */
  readonly #pending = new Map<string, Pending>();
  readonly #changed = createEventChannel("operationConfirmations");
  #snapshot: readonly OperationConfirmationRequest[] = [];

  request(request: OperationConfirmationRequest): Promise<OperationDecision> {
    const { stepId, operationId, payloadFingerprint } = request;
    const earlier = this.#pending.get(stepId);
    // Asking again for the same operation with the same fingerprint joins the promise that already
    // waits, so one answer serves both callers and nothing is published.
    if (earlier?.request.operationId === operationId && earlier.request.payloadFingerprint === payloadFingerprint) {
      return earlier.decision;
    }
    // Another operation or fingerprint under the same step displaces the earlier request, whose
    // caller gets "canceled". The entry is deleted first, so the new one goes to the end of the
    // list.
    if (earlier) this.#resolve(earlier, "canceled");
    const { promise: decision, resolve: decide } = Promise.withResolvers<OperationDecision>();
    this.#pending.set(stepId, { request, decision, decide });
    this.#publish();
    return decision;
  }

  approve = (stepId: string, payloadFingerprint: string) => this.#answer(stepId, payloadFingerprint, "approved");
  reject = (stepId: string, payloadFingerprint: string) => this.#answer(stepId, payloadFingerprint, "rejected");

  cancelRun(runId: string): void {
    this.#cancel((request) => request.runId === runId);
  }
  cancelOperation(operationId: string): void {
    this.#cancel((request) => request.operationId === operationId);
  }
  cancelAll(): void {
    this.#cancel(() => true);
  }

  /** The same list until something changes. */
  getSnapshot = (): readonly OperationConfirmationRequest[] => this.#snapshot;

  subscribe = this.#changed.on;

  /** What was answered may no longer be what is asked. */
  #answer(stepId: string, payloadFingerprint: string, decision: OperationDecision): boolean {
    const pending = this.#pending.get(stepId);
    return pending?.request.payloadFingerprint === payloadFingerprint && this.#resolve(pending, decision);
  }

  #cancel(matches: (request: OperationConfirmationRequest) => boolean): void {
    // Walks over a copy, since #resolve changes the map and its listeners may add requests in the
    // meantime.
    for (const pending of [...this.#pending.values()]) if (matches(pending.request)) this.#resolve(pending, "canceled");
  }

  #resolve(pending: Pending, decision: OperationDecision): boolean {
    const { stepId } = pending.request;
    // Compares the entry itself, not just the step id, so an old entry can't remove or settle a
    // newer one. False tells the caller that this call decided nothing.
    if (this.#pending.get(stepId) !== pending) return false;
    this.#pending.delete(stepId);
    this.#publish();
    pending.decide(decision);
    return true;
  }

  #publish(): void {
    // The new array must be in place before the event, because listeners read it from there.
    this.#snapshot = Array.from(this.#pending.values(), ({ request }) => request);
    this.#changed.emit();
  }
}

const shared = new OperationConfirmationRegistry();

/** The page's one. */
export const getOperationConfirmationRegistry = (): OperationConfirmationRegistry => shared;
