import type { EngineProjectSnapshot, HistoryStepBasis } from "@corvane/project-ops";
import { mergeHistorySteps } from "./mergeHistorySteps.ts";
import type { HistoryDefaults, HistoryDirection, HistoryRestorePlan } from "./planHistoryRestore.ts";
import { planStepRestore } from "./planStepRestore.ts";

export interface HistoryRestoreRequest {
  /** The steps of one gesture, the oldest first. */
  readonly bases: readonly HistoryStepBasis[];
  /** Of each step, the client operation id of the change that it is: of the undo, if it is to be done again. */
  readonly clientOpIds?: readonly string[];
  readonly direction: HistoryDirection;
  readonly defaults?: HistoryDefaults;
  /** The revert of the agent's work that this undoes, or does again, by its client operation id. */
  readonly agentRevert?: string;
}

const EMPTY_PLAN: HistoryRestorePlan = { ops: [], restored: 0, skipped: 0, meterSkipped: 0, kept: [] };

/** The operations that undo or redo a whole gesture. */
export function planRestoreRequest(
  { bases, direction, defaults }: HistoryRestoreRequest,
  live: EngineProjectSnapshot,
): HistoryRestorePlan {
  if (bases.length === 0) return EMPTY_PLAN;
  return planStepRestore(mergeHistorySteps(bases), direction, live, { defaults, mayAddTracks: true });
}
