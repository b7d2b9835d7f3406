import {
  applyProjectOperations,
  type ConfirmedRevision,
  confirmedRevision,
  type EngineProjectSnapshot,
  entityVersion,
  operationRefusal,
  type ProjectOperation,
  projectOperationSchema,
} from "@corvane/project-ops";

/** One revision of the service's history. */
export interface ServiceEvent {
  readonly revision: ConfirmedRevision;
  readonly clientOpId?: string;
  readonly ops: readonly ProjectOperation[];
  readonly source: "http";
  readonly occurredAt: number;
  readonly entityBootstrapSnapshot?: EngineProjectSnapshot;
}

export type ServiceAnswer =
  | { readonly event: ServiceEvent }
  /** The request was made on an older revision than the service has. */
  | { readonly newer: EngineProjectSnapshot }
  | { readonly refusal: string };

/** The hosted service as the store knows it: it numbers the lists of operations that it accepts, each once. */
export class HostedService {
  snapshot: EngineProjectSnapshot;
  readonly events: ServiceEvent[] = [];

  constructor(snapshot: EngineProjectSnapshot) {
    this.snapshot = snapshot;
  }

  apply(clientOpId: string, baseRevision: number, ops: readonly ProjectOperation[]): ServiceAnswer {
    const accepted = this.events.find((event) => event.clientOpId === clientOpId);
    if (accepted) return { event: accepted };
    if (baseRevision !== this.snapshot.revision) return { newer: this.snapshot };
    // The real one refuses these for good, with all that waits behind them.
    for (const op of ops) projectOperationSchema.parse(op);
    try {
      return { event: this.#record(applyProjectOperations(this.snapshot, ops).snapshot, { clientOpId, ops }) };
    } catch (error) {
      const refusal = operationRefusal(error);
      if (!refusal) throw error;
      return { refusal: refusal.message };
    }
  }

  /** Hands the project out anew as a whole, some revisions later and with other versions. */
  renumber(): void {
    const renumbered = <Entity extends object>(entities: readonly Entity[]) =>
      entities.map((entity) => ({ ...entity, version: entityVersion(40) }));
    const { snapshot } = this;
    const revision = snapshot.revision + 3;
    const entityBootstrapSnapshot = {
      ...snapshot,
      revision,
      project: { ...snapshot.project, revision },
      tracks: renumbered(snapshot.tracks),
      clips: renumbered(snapshot.clips),
    };
    this.#record(entityBootstrapSnapshot, { ops: [], entityBootstrapSnapshot });
  }

  listSince(revision: number): ServiceEvent[] {
    return this.events.filter((event) => event.revision > revision);
  }

  #record(
    snapshot: EngineProjectSnapshot,
    content: Pick<ServiceEvent, "clientOpId" | "ops" | "entityBootstrapSnapshot">,
  ): ServiceEvent {
    const revision = confirmedRevision(snapshot.revision);
    const event = { ...content, revision, source: "http", occurredAt: Date.now() } as const;
    this.snapshot = snapshot;
    this.events.push(event);
    return event;
  }
}
