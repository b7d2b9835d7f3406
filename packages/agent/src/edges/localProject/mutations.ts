import type {
  ConfirmedRevision,
  DeepReadonly,
  GuardedProjectInverse,
  HistoryMeter,
  HistoryStepBasis,
  NormalizedChange,
  ProjectOperation,
  SharedSettings,
  WorkingGeneration,
} from "@corvane/project-ops";
import { automationPointSchema, isRecord } from "@corvane/sound-catalog";
import { z } from "zod";
import type { KeptStep } from "../../history/keptStep.ts";
import type { HistoryDefaults } from "../../history/planHistoryRestore.ts";
import { channel, confirmedRevisionSchema, idSchema, workingGenerationSchema } from "../edge.ts";
import { deepCheckOperations, type EdgeInput, metadataSchema, operationsSchema } from "./argumentRules.ts";
import { mutationGivenUp, workingGenerationConflict } from "./failures.ts";
import type { LocalProjectOperation } from "./operationLog.ts";
import type { OutboxEntry } from "./outbox.ts";
import type { ProjectedOutcome, WithoutState } from "./projectState.ts";

const shownContentSchema = z.object({
  /** What others had done by then. */
  revision: confirmedRevisionSchema,
  /** In which the notes are written. */
  meter: z.string(),
  /** By clip. */
  notes: z.record(z.string(), z.string()),
  /** By automation lane. */
  points: z.record(z.string(), z.array(automationPointSchema)),
  /** By track or clip. */
  settings: z.record(z.string(), z.custom<SharedSettings>(isRecord, "expected settings")),
});

/** What the user had before them of the tracks, clips and lanes of which an edit writes something as a whole. */
export type ShownContent = DeepReadonly<z.infer<typeof shownContentSchema>>;

const mutationFields = {
  ops: operationsSchema,
  /** With it, what others have written meanwhile stays. */
  shown: shownContentSchema.optional(),
  /** A repeated request carries the same one and is applied once. */
  clientOpId: idSchema,
  metadata: metadataSchema.optional(),
  requiredAssetIds: z.array(z.string()).optional(),
  expectedWorkingGeneration: workingGenerationSchema.optional(),
  /** Absent: the versions that the operations expect must match. */
  guardPolicy: z.literal("latest").optional(),
};

export const applyLocalMutationInput = z.object({ projectId: idSchema, ...mutationFields });
export const applyCoalescedLocalMutationInput = z.object({
  projectId: idSchema,
  /** Names the gesture's target: the requests of one gesture carry the same one. */
  coalesceKey: idSchema,
  ...mutationFields,
});

const historyStepBasisSchema = z.custom<HistoryStepBasis>(
  (value) => isRecord(value) && isRecord(value.before) && isRecord(value.after) && isRecord(value.meter),
  "expected a history step basis",
);

const keptStepSchema = z.object({ keptFor: idSchema, isTurned: z.boolean() });

/** An edit that is said by what it is to achieve: the store finds the operations, on the project as it is by then. */
export const applyResolvedCommandInput = z.object({
  projectId: idSchema,
  clientOpId: idSchema,
  command: z.discriminatedUnion("kind", [
    z.object({
      kind: z.literal("history.restore"),
      bases: z.array(z.union([keptStepSchema, historyStepBasisSchema], "expected a history step basis")),
      clientOpIds: z.array(idSchema).optional(),
      direction: z.enum(["undo", "redo"]),
      defaults: z.custom<HistoryDefaults>(isRecord, "expected history restore defaults").optional(),
      agentRevert: idSchema.optional(),
    }),
    z.object({
      kind: z.literal("meter.change"),
      timeSignature: z.string().min(1),
      /** To be applied after the change, as part of it. */
      followedBy: operationsSchema.optional(),
    }),
  ]),
});

/** What a mutation touched. */
export interface MutationImpact {
  readonly affectedTrackIds: readonly string[];
  readonly affectedClipIds: readonly string[];
  readonly affectedAutomationLaneIds: readonly string[];
  readonly deletedClipIds: readonly string[];
  readonly deletedTrackIds: readonly string[];
  readonly deletedAutomationLaneIds: readonly string[];
  readonly projectUpdated: boolean;
}

/** What the page gets of a mutation's receipt. */
export interface ReceiptBasis {
  readonly version: 3;
  /** Both are null in a receipt that an older program wrote. */
  readonly baseWorkingGeneration: WorkingGeneration | null;
  readonly resultingWorkingGeneration: WorkingGeneration | null;
  readonly changes: readonly NormalizedChange[];
  readonly revert: GuardedProjectInverse;
}

/** The step itself, or word that it is the receipt's two sides with this meter. */
export type MutationStep = HistoryStepBasis | { readonly receipt: true; readonly meter: HistoryMeter };

export interface LocalMutationResult extends ProjectedOutcome, MutationImpact {
  readonly operation: LocalProjectOperation;
  /** Absent when a repeated mutation's entry has left the outbox. */
  readonly outbox?: OutboxEntry;
  readonly receiptBasis: ReceiptBasis;
  readonly step?: MutationStep | KeptStep;
  /** True when the request had been applied before and nothing was written. */
  readonly idempotent: boolean;
}

/** What became of an earlier mutation, looked up by its client operation id. */
export interface LocalMutationReplayRecord extends MutationImpact {
  readonly projectId: string;
  readonly clientOpId: string;
  /** Another id than the requested one when that mutation was merged into a later entry. */
  readonly canonicalClientOpId: string;
  readonly localOperationId: string;
  readonly outboxOperationId?: string;
  readonly baseConfirmedRevision: ConfirmedRevision;
  readonly ops: readonly ProjectOperation[];
  readonly originatingTool?: string;
  readonly originatingAction?: string;
  readonly receiptBasis: ReceiptBasis;
  readonly step?: MutationStep;
  readonly idempotent: true;
  readonly locallyApplied: true;
}

/** What an undo, a redo or a change of meter came to. */
export interface ResolvedCommandTally {
  readonly restored: number;
  readonly skipped: number;
  readonly meterSkipped: number;
  /** Nobody has changed what was skipped: other clips are in its place, such as those that a faster tempo has laid there. */
  readonly placesTaken?: true;
  /** Clips came back on a new track, because others are in their place. */
  readonly onNewTrack?: true;
  /** Why the whole command was refused. */
  readonly rejected?: string;
  /** It was refused for a step that was only named, and of which the store has no record. */
  readonly isStepGone?: true;
}

export interface ResolvedCommandOutcome extends ResolvedCommandTally {
  /** Null when there was nothing to do, or it was refused. */
  readonly applied: LocalMutationResult | null;
}

/** As the page gets it. */
export interface ResolvedCommandReply extends ResolvedCommandTally {
  readonly applied: WithoutState<LocalMutationResult> | null;
}

export const mutationChannels = {
  applyLocalMutation: channel<[input: EdgeInput<typeof applyLocalMutationInput>], WithoutState<LocalMutationResult>>({
    name: "localproject/apply-local-mutation",
    args: z.tuple([applyLocalMutationInput]),
    failures: [workingGenerationConflict],
    deepCheck: ({ ops }) => deepCheckOperations(ops),
  }),
  applyCoalescedLocalMutation: channel<
    [input: EdgeInput<typeof applyCoalescedLocalMutationInput>],
    WithoutState<LocalMutationResult>
  >({
    name: "localproject/apply-coalesced-local-mutation",
    args: z.tuple([applyCoalescedLocalMutationInput]),
    failures: [workingGenerationConflict],
    deepCheck: ({ ops }) => deepCheckOperations(ops),
  }),
  applyResolvedCommand: channel<[input: EdgeInput<typeof applyResolvedCommandInput>], ResolvedCommandReply>({
    name: "localproject/apply-resolved-command",
    args: z.tuple([applyResolvedCommandInput]),
    deepCheck({ command }) {
      if (command.kind === "meter.change") deepCheckOperations(command.followedBy ?? []);
    },
  }),
  getLocalMutationByClientOpId: channel<[projectId: string, clientOpId: string], LocalMutationReplayRecord | null>({
    name: "localproject/get-local-mutation-by-client-op-id",
    args: z.tuple([idSchema, idSchema]),
    failures: [mutationGivenUp],
  }),
};
