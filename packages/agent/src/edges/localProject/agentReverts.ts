import type { ProjectProjectionPatch, WorkingGeneration } from "@corvane/project-ops";
import { z } from "zod";
import { idSchema } from "../edge.ts";
import type { AgentRun } from "./agentRuns.ts";
import type { EdgeInput } from "./argumentRules.ts";
import type { ProjectedOutcome } from "./projectState.ts";

/** Guarded: stops where the user has changed since what the agent did. */
export const revertMode = z.enum(["guarded", "force"]);
export type AgentRevertMode = z.infer<typeof revertMode>;

export const revertInput = z.object({
  projectId: idSchema,
  /** The client operation ids of the mutations to take back, the newest first. */
  canonicalReceiptReferences: z.array(z.string()),
  /** The revert's own. */
  clientOpId: idSchema,
  mode: revertMode,
});
export type AgentRevertRequest = EdgeInput<typeof revertInput>;

export interface RevertedEntity {
  readonly entityType: "track" | "clip" | "automation_lane" | "project";
  readonly entityId: string;
  /** What it was called, when somebody has deleted it since: taking back what was done to it doesn't bring it back. */
  readonly deletedName?: string;
  /** What it was called, when the changes themselves have deleted it: taking them back brings it back. */
  readonly returningName?: string;
  /** Somebody has put it on a track that the changes had made: taking them back deletes it. */
  readonly goesWithTrack?: true;
  /** It holds what the user has sung or played when the agent asked for it: taking the changes back deletes that. */
  readonly isRecorded?: true;
}

export interface AgentRevertCommitted {
  readonly status: "reverted";
  readonly revertedReceiptReferences: readonly string[];
  readonly affectedEntities: readonly RevertedEntity[];
  /** Null when a repeated revert was recorded by an older program. */
  readonly resultingWorkingGeneration: WorkingGeneration | null;
  readonly localOperationId: string;
  readonly forced: boolean;
  /** Notes that the changes had replaced stay away: what stood in their place was changed again since. */
  readonly leavesNotes?: true;
  /** Where clips lie that were copied from the changed ones since, and still play what was taken back. */
  readonly laterCopies?: readonly string[];
  /** The names of clips that came back shorter than they were, since others lie there by now. */
  readonly cutClips?: readonly string[];
  /** True when the request had been carried out before; it then comes without transition and patch. */
  readonly idempotent: boolean;
  readonly transition?: ProjectedOutcome["transition"];
  readonly patch?: ProjectProjectionPatch;
}

/** Nothing was written. */
export interface AgentRevertConflict {
  readonly status: "conflict";
  /** Where the revert stopped. */
  readonly receiptReference: string;
  readonly conflicts: readonly RevertedEntity[];
  /** Of all the requested mutations: whose later edits would be lost, what is gone already, and what comes back. */
  readonly affectedEntities: readonly RevertedEntity[];
}

export type AgentRevertResult =
  | AgentRevertCommitted
  | AgentRevertConflict
  /** An earlier revert with this client operation id was discarded. */
  | { readonly status: "retired"; readonly clientOpId: string };

/** Puts another text in the place of a message that the user sent, and drops what followed it. */
export const historicalEditInput = z.object({
  projectId: idSchema,
  chatId: idSchema,
  targetUserMessageId: idSchema,
  replacementText: z.string(),
  newUserMessageId: idSchema,
  /** Of the run that answers the new text. A repeated request carries the same one. */
  runId: idSchema,
  /** What becomes of the changes that the agent made in the dropped answers. */
  mode: z.enum(["keep", ...revertMode.options]),
  /** The revert's; needed when there is something to take back. */
  clientOpId: idSchema.optional(),
});
export type HistoricalEditRequest = EdgeInput<typeof historicalEditInput>;

export type HistoricalEditResult =
  | {
      readonly status: "prepared";
      /** All that the chat holds now. */
      readonly messages: readonly unknown[];
      readonly run: AgentRun;
      readonly revert?: AgentRevertCommitted;
      /** What a repeated request had been carried out with, where that is another mode than the one asked for. */
      readonly committedMode?: HistoricalEditRequest["mode"];
    }
  | { readonly status: "conflict"; readonly conflict: AgentRevertConflict };
