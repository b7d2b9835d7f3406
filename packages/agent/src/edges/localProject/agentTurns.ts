import type { NormalizedChange, WorkingGeneration } from "@corvane/project-ops";
import type { RevertedEntity } from "./agentReverts.ts";

/** What the agent changed in the project while it wrote one message. */
export interface AgentMutationTurn {
  readonly assistantMessageId: string;
  /** When the newest run that answered through the message ended. */
  readonly terminalAt: number;
  readonly runId: string;
  readonly mutations: readonly AgentTurnMutation[];
  /** What the turn had changed, and somebody has deleted since. */
  readonly deletedSince?: readonly RevertedEntity[];
}

export interface AgentTurnMutation {
  readonly receiptReference: string;
  readonly ordinal: number;
  readonly toolName: string;
  readonly action?: string;
  /** Both are null in a receipt that an older program wrote. */
  readonly baseWorkingGeneration: WorkingGeneration | null;
  readonly resultingWorkingGeneration: WorkingGeneration | null;
  readonly affectedEntityReferences: readonly string[];
  readonly changes: readonly NormalizedChange[];
  readonly clipPreviews: readonly AgentClipPreview[];
  readonly revertStatus: MutationRevertStatus;
  /** Receipt references of the turn's other changes that have to be taken back along with this one. */
  readonly revertsOnlyWith?: readonly string[];
}

/** "conflict": later changes stand in the way. */
export type MutationRevertStatus = "available" | "unsupported" | "reverted" | "conflict";

/** A clip on either side of a change; null where there was none. */
export interface AgentClipPreview {
  readonly clipId: string;
  readonly trackId: string;
  readonly name: string;
  readonly beforeRavoscript: string | null;
  readonly afterRavoscript: string | null;
  readonly beforeLengthBeats: number | null;
  readonly afterLengthBeats: number | null;
  readonly beforeStartBeat: number | null;
  readonly afterStartBeat: number | null;
  readonly beforeContentOffsetBeats: number | null;
  readonly afterContentOffsetBeats: number | null;
  readonly beforeTimeSignature: string;
  readonly afterTimeSignature: string;
}
