import type { OperationTargetKind, ProjectProjectionChange } from "@corvane/project-ops";
import { z } from "zod";
import { channel, confirmedRevisionSchema, idSchema } from "../edge.ts";
import {
  deepCheckOperations,
  type EdgeInput,
  metadataSchema,
  operationsSchema,
  snapshotSchema,
} from "./argumentRules.ts";
import type { ConflictContext } from "./conflicts.ts";
import { confirmNotContiguous, confirmStatusConflict, replayGeneratedIds } from "./failures.ts";
import {
  type OutboxClaim,
  type OutboxJoinRow,
  type OutboxState,
  type OutboxTombstone,
  outboxStateSchema,
  tombstoneSchema,
} from "./outbox.ts";
import type { ProjectedOutcome, WithoutState } from "./projectState.ts";

/** How the hosted service's word came. */
export const remoteSourceSchema = z.enum(["http", "realtime"]);

/** One revision of the hosted service. Without operations but with a snapshot it is the service's whole project. */
export const remoteCatchUpOperation = z.object({
  revision: confirmedRevisionSchema,
  clientOpId: z.string().optional(),
  ops: operationsSchema,
  source: remoteSourceSchema,
  metadata: metadataSchema.optional(),
  occurredAt: z.number().optional(),
  entityBootstrapSnapshot: snapshotSchema.optional(),
});
export type RemoteCatchUpOperation = EdgeInput<typeof remoteCatchUpOperation>;

export const applyRemoteCatchUpInput = z.object({
  projectId: idSchema,
  operations: z.array(remoteCatchUpOperation),
  /** The edit that the service has where this device's history ends, which tells whether it is still the same history. */
  known: remoteCatchUpOperation.pick({ revision: true, clientOpId: true }).optional(),
});
export type ApplyRemoteCatchUpInput = EdgeInput<typeof applyRemoteCatchUpInput>;

/** The hosted service has accepted an operation of this device. */
export const confirmOperationInput = z.object({
  projectId: idSchema,
  clientOpId: idSchema,
  remoteRevision: confirmedRevisionSchema,
  ops: operationsSchema,
  source: remoteSourceSchema,
  metadata: metadataSchema.optional(),
});
export type ConfirmOperationInput = EdgeInput<typeof confirmOperationInput>;

/** Local work that had nothing left to apply to, since others deleted what it changed. */
export interface DroppedOperation {
  /** Of an entry without one, the entry's own id. */
  readonly clientOpId: string;
  readonly entityKinds: readonly OperationTargetKind[];
  /** The clips and tracks that it has lost, as far as they are known. */
  readonly parts: readonly { readonly name: string; readonly trackName?: string | undefined }[];
}

/** A track, a clip or automation that one device has deleted, and that is there because another one has worked in it. */
export interface SavedEntity {
  readonly id: string;
  readonly name: string;
}

/** Two devices have chosen an instrument for the same track, which has the name. */
export interface InstrumentReplacement extends SavedEntity {
  /** The preset, or the name of the sample. */
  readonly former: string;
  readonly present: string;
  /** Whether its sound was changed here: choosing it again doesn't bring that back. */
  readonly isSetUp?: boolean;
}

/** What was done here, and went with what another device has done to the same without knowing it. */
export interface LostWork extends SavedEntity {
  readonly kind: "notes" | "effect" | "automation" | "tempo" | "timeSignature";
}

/** What became of waiting edits when others' changes came in between. What there is none of is absent. */
export interface RebasedWork {
  readonly droppedOperations?: readonly DroppedOperation[];
  /**
   * Edits that were undone again before the hosted service got them, and whose place others have taken; and those of a
   * returned track, which has them already.
   */
  readonly undoneClientOpIds?: readonly string[];
  /** Deleted on another device, and back because of work in them here. */
  readonly returnedTracks?: readonly SavedEntity[];
  readonly returnedClips?: readonly SavedEntity[];
  /** Of automation, the name is its track's. */
  readonly returnedLanes?: readonly SavedEntity[];
  /** Deleted here, and kept for work of others that this device hadn't seen. */
  readonly keptTracks?: readonly SavedEntity[];
  readonly keptClips?: readonly SavedEntity[];
  readonly keptLanes?: readonly SavedEntity[];
  readonly keptEffects?: readonly SavedEntity[];
  /** Of others, and deleted since the instrument was changed here that it moved. The name is its track's. */
  readonly goneLanes?: readonly SavedEntity[];
  /** Deleted here as a whole, while others were cutting them. */
  readonly goneClips?: readonly SavedEntity[];
  /** Of others, and lost to one that was chosen here meanwhile. */
  readonly replacedInstruments?: readonly InstrumentReplacement[];
  /** The same the other way round: chosen here not long ago, and lost to one that was chosen on another device. */
  readonly lostInstruments?: readonly InstrumentReplacement[];
  /** Clips with notes that were written here in a part which others have cut off since: no clip shows them. */
  readonly hiddenNotes?: readonly SavedEntity[];
  /** The same the other way round: others have written in a part that was cut off here. */
  readonly hiddenNotesOfOthers?: readonly SavedEntity[];
  /** Trimmed here past a place where others have cut them since: what was to go is still there. */
  readonly lostTrims?: readonly SavedEntity[];
  /** Moved here, while others have put something over a part of them in the former place: that part is cut off. */
  readonly coveredMoves?: readonly SavedEntity[];
  /** Moved here from under something else, which covers more or less of them where others had moved them, too. */
  readonly shiftedMoves?: readonly SavedEntity[];
  /** Trimmed here at an end that another device has trimmed, too, without knowing it: theirs counts. */
  readonly lostEnds?: readonly SavedEntity[];
  /** Cut here in a part that others have trimmed off since: they aren't cut there. */
  readonly lostCuts?: readonly SavedEntity[];
  /** Undone here, or done again, while others have gone on with the same: it stays as they have it. */
  readonly lostUndos?: readonly SavedEntity[];
  /** The name is the clip's or the track's; of the tempo and the time signature, it is what was set here. */
  readonly lostWork?: readonly LostWork[];
  /** New, with clips that were made here where others have put theirs. */
  readonly ownTracks?: readonly SavedEntity[];
}

export interface ConfirmOperationOutcome extends ProjectedOutcome, ProjectProjectionChange, RebasedWork {
  /** True when the operation had been confirmed before and nothing was written. */
  readonly duplicate: boolean;
}

export interface RemoteCatchUpOutcome extends ProjectedOutcome, ProjectProjectionChange, RebasedWork {
  readonly appliedCount: number;
  /** The `known` edit is another one than this device has there. Then nothing is taken in. */
  readonly isOtherHistory?: boolean;
  /** Operations of this device that were among the service's. */
  readonly confirmedClientOpIds?: readonly string[];
  /** Why local work couldn't be carried over. */
  readonly replayConflict?: ConflictContext;
}

export const syncChannels = {
  applyRemoteCatchUp: channel<[input: ApplyRemoteCatchUpInput], WithoutState<RemoteCatchUpOutcome>>({
    name: "localproject/apply-remote-catch-up",
    args: z.tuple([applyRemoteCatchUpInput]),
    failures: [replayGeneratedIds, confirmNotContiguous],
    deepCheck({ operations }) {
      for (const { ops } of operations) deepCheckOperations(ops);
    },
  }),
  confirmOperation: channel<[input: ConfirmOperationInput], WithoutState<ConfirmOperationOutcome>>({
    name: "localproject/confirm-operation",
    args: z.tuple([confirmOperationInput]),
    failures: [replayGeneratedIds, confirmStatusConflict, confirmNotContiguous],
    deepCheck: ({ ops }) => deepCheckOperations(ops),
  }),
  claimNextOutboxEntry: channel<[projectId: string, now?: number], OutboxClaim | null>({
    name: "localproject/claim-next-outbox-entry",
    args: z.tuple([idSchema, z.number().optional()]),
  }),
  listOutboxEntries: channel<[projectId: string, states?: readonly OutboxState[]], OutboxJoinRow[]>({
    name: "localproject/list-outbox-entries",
    args: z.tuple([idSchema, z.array(outboxStateSchema).optional()]),
  }),
  getOutboxEntry: channel<[clientOpId: string], OutboxJoinRow | null>({
    name: "localproject/get-outbox-entry",
    args: z.tuple([idSchema]),
  }),
  scheduleOutboxRetry: channel<[clientOpId: string, error: string, nextAttemptAt: number], void>({
    name: "localproject/schedule-outbox-retry",
    args: z.tuple([idSchema, z.string(), z.number()]),
  }),
  markOutboxDead: channel<[clientOpId: string, error: string], void>({
    name: "localproject/mark-outbox-dead",
    args: z.tuple([idSchema, z.string()]),
  }),
  markOutboxConflict: channel<[clientOpId: string, error: string], void>({
    name: "localproject/mark-outbox-conflict",
    args: z.tuple([idSchema, z.string()]),
  }),
  markOutboxTombstoned: channel<[clientOpId: string, tombstone: OutboxTombstone], void>({
    name: "localproject/mark-outbox-tombstoned",
    args: z.tuple([idSchema, tombstoneSchema]),
  }),
  releaseSyncingOutboxEntry: channel<[clientOpId: string], void>({
    name: "localproject/release-syncing-outbox-entry",
    args: z.tuple([idSchema]),
  }),
  /** For when nothing is being sent yet. Answers how many entries had been left in between. */
  recoverSyncingOutboxToPending: channel<[], number>({
    name: "localproject/recover-syncing-outbox-to-pending",
    args: z.tuple([]),
  }),
};
