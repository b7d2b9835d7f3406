/*
 * Describes how a change ended, as a union told apart by its status, and works out the step that
 * takes an accepted change back. A direct answer and a replayed record go through the same
 * conversion, so a change recovered after a lost answer gets its step by the same rules.
 */
import type { KeptStep, LocalMutationReplayRecord, MutationStep } from "@corvane/agent";
import type { GuardedProjectInverse, HistoryStepBasis } from "@corvane/project-ops";
import type { AdoptionOutcome } from "../adoption/adoptTransition.ts";
import type { ProjectMutationReceipt } from "../store/mutationReceipt.ts";

export interface AcceptedMutation {
  readonly status: "accepted";
  readonly requestKey: string;
  readonly receipt: ProjectMutationReceipt;
  /** What takes the change back; null when the store can't say any more. */
  readonly step: HistoryStepBasis | KeptStep | null;
  /** The store will always know the step. Otherwise it may forget it. */
  readonly isStepKept?: boolean;
  /**
   * How the page followed the change. It has no bearing on acceptance: a change whose adoption
   * failed is still accepted.
   */
  readonly adoption: AdoptionOutcome;
}

export interface FailedMutation {
  /** "rejected": nothing was written. "unknown": nobody can say whether it was. */
  readonly status: "rejected" | "unknown";
  readonly requestKey: string;
  readonly error: unknown;
}

export type ProjectMutationOutcome = AcceptedMutation | FailedMutation;

/**
 * Throws for "unknown" as well, so a throw here doesn't mean that nothing was written. An Error is
 * thrown as it is, which lets callers still match its class; another value is wrapped together
 * with the request key.
 */
export function requireAcceptedChange(outcome: ProjectMutationOutcome): AcceptedMutation {
  if (outcome.status === "accepted") return outcome;
  const { error, requestKey } = outcome;
  throw error instanceof Error ? error : new ProjectCommandRejectedError(requestKey, error);
}

export function historyStepBasisOf(
  { revert }: { readonly revert: GuardedProjectInverse },
  step: MutationStep | undefined,
): HistoryStepBasis | null {
  if (!step) return null;
  // A step without a receipt is already a full basis. One with a receipt gets its snapshots from
  // the change's own inverse, and gives only the meter itself.
  if (!("receipt" in step)) return step;
  return { before: revert.beforeSnapshots, after: revert.afterSnapshots, meter: step.meter };
}

export const historyStepOfReplay = ({ receiptBasis, step }: LocalMutationReplayRecord): HistoryStepBasis | null =>
  historyStepBasisOf(receiptBasis, step);

export class ProjectSessionChangedError extends Error {
  override readonly name = "ProjectSessionChangedError";

  constructor() {
    super("The project changed before the change landed");
  }
}

/** Nobody can say whether the store has the change. */
export class ProjectCommitUnknownError extends Error {
  override readonly name = "ProjectCommitUnknownError";
  readonly requestKey: string;

  constructor(requestKey: string, cause?: unknown) {
    super(`Could not confirm whether project change ${requestKey} was saved`, { cause });
    this.requestKey = requestKey;
  }
}

export class ProjectCommandRejectedError extends Error {
  override readonly name = "ProjectCommandRejectedError";
  readonly requestKey: string;

  constructor(requestKey: string, cause?: unknown) {
    super(cause instanceof Error ? cause.message : "Project change was rejected", { cause });
    this.requestKey = requestKey;
  }
}
