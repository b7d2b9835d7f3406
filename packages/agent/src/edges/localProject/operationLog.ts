import type { ConfirmedRevision, ProjectOperation } from "@corvane/project-ops";

export type OperationSource = "local" | "http" | "realtime";
export type OperationStatus = "pending" | "confirmed" | "conflict" | "tombstoned" | "remote";
export type OperationMetadata = Readonly<Record<string, unknown>>;

/** One entry of a project's operation log: a batch that was applied, or is to be, as a whole. */
export interface LocalProjectOperation {
  readonly id: string;
  readonly projectId: string;
  /** The entry's place in the project's log, from 1. */
  readonly localSequence: number;
  readonly clientOpId?: string;
  /** The confirmed revision on which it was made. */
  readonly baseRevision: ConfirmedRevision;
  /** The revision that the hosted service gave it. */
  readonly remoteRevision?: ConfirmedRevision;
  readonly source: OperationSource;
  readonly status: OperationStatus;
  readonly ops: readonly ProjectOperation[];
  readonly metadata?: OperationMetadata;
  readonly createdAt: number;
  /** The clock of every replay, so that each writes the same times as the first application. */
  readonly operationTime: number;
  readonly confirmedAt?: number;
}
