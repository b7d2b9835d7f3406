import {
  applyProjectOperations,
  type ConfirmedRevision,
  confirmedRevision,
  type EngineProjectSnapshot,
  operationRefusal,
  type ProjectOperation,
} from "@corvane/project-ops";

/** An accepted list of operations, which made the revision. */
export interface ServiceEvent {
  readonly revision: ConfirmedRevision;
  readonly clientOpId: string;
  readonly ops: readonly ProjectOperation[];
  readonly occurredAt: number;
}

export type ServiceAnswer =
  | { readonly event: ServiceEvent }
  /** The request was made on an older revision than this one. */
  | { readonly newer: EngineProjectSnapshot }
  | { readonly refusal: string };

/** The hosted service as the store knows it: it numbers the lists of operations that it accepts. */
export class HostedService {
  snapshot: EngineProjectSnapshot;
  readonly events: ServiceEvent[] = [];

  constructor(snapshot: EngineProjectSnapshot) {
    this.snapshot = snapshot;
  }

  apply(clientOpId: string, baseRevision: number, ops: readonly ProjectOperation[]): ServiceAnswer {
    const repeated = this.events.find((event) => event.clientOpId === clientOpId);
    if (repeated) return { event: repeated };
    if (baseRevision !== this.snapshot.revision) return { newer: this.snapshot };
    const occurredAt = 1_000_000 + this.snapshot.revision;
    try {
      this.snapshot = applyProjectOperations(this.snapshot, ops, {
        now: () => new Date(occurredAt).toISOString(),
      }).snapshot;
    } catch (error) {
      const refusal = operationRefusal(error);
      if (!refusal) throw error;
      return { refusal: refusal.message };
    }
    const event = { revision: confirmedRevision(this.snapshot.revision), clientOpId, ops, occurredAt };
    this.events.push(event);
    return { event };
  }

  listSince(revision: number, limit: number): ServiceEvent[] {
    return this.events.filter((event) => event.revision > revision).slice(0, limit);
  }
}
