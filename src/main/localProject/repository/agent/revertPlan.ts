import { type AgentRevertConflict, type AgentRevertRequest, isRevertible, planInverseOn } from "@corvane/agent";
import {
  buildGuardedProjectInverse,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  operationRefusal,
  type ProjectOperation,
} from "@corvane/project-ops";
import type { LocalMutationReceipt } from "../../mutationReceipt.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { findEntitiesGoingWithTracks, findGoneEntities } from "./goneEntities.ts";
import { findReceiptsUndoneByTrackDelete, type RevertibleReceipt, stageReceiptInverse } from "./stagedInverse.ts";
import { entitiesOf, entityReference } from "./touchedEntities.ts";

export interface ResolvedReceipt extends RevertibleReceipt {
  readonly localSequence: number;
  readonly receipt: LocalMutationReceipt;
}

type RevertPlan =
  { readonly status: "planned"; readonly operations: readonly ProjectOperation[] } | AgentRevertConflict;

/** The operations that take the mutations back, the newest first, each tried on what the ones before it leave. */
export function planRevert(
  live: EngineProjectSnapshot,
  receipts: readonly ResolvedReceipt[],
  { projectId, mode }: AgentRevertRequest,
): RevertPlan {
  const undone = findReceiptsUndoneByTrackDelete(receipts);
  const now = Date.now();
  let snapshot = live;
  const operations: ProjectOperation[] = [];
  for (const resolved of receipts) {
    const { reference, inverse } = resolved;
    if (!isRevertible(inverse) && !undone.has(reference)) {
      throw notAutomatic(inverse.reason || `Receipt "${reference}" does not support revert`);
    }
    const staged = refusalsRejected(() => stageReceiptInverse(snapshot, resolved, mode, now));
    if (staged.status === "conflict") {
      const gone = new Map(findGoneEntities(receipts, live).map(({ entity }) => [entityReference(entity), entity]));
      const touched = entitiesOf(projectId, ...receipts.map(({ receipt }) => receipt));
      const affectedEntities = [
        ...touched.map((entity) => gone.get(entityReference(entity)) ?? entity),
        ...findEntitiesGoingWithTracks(receipts, live),
      ];
      return { status: "conflict", receiptReference: reference, conflicts: staged.conflicts, affectedEntities };
    }
    snapshot = staged.snapshot;
    operations.push(...staged.operations);
  }
  // What goes only with its track is still there when the other inverses are applied, and they may not fit it.
  return { status: "planned", operations: undone.size > 0 ? operationsTo(snapshot, live) : operations };
}

/** All at once from the live project to the one that was staged. */
function operationsTo(staged: EngineProjectSnapshot, live: EngineProjectSnapshot): readonly ProjectOperation[] {
  const change = computeWorkingSnapshotChange(live, staged);
  const inverse = buildGuardedProjectInverse(staged, live, {
    ...change,
    trackIds: change.affectedTrackIds,
    clipIds: change.affectedClipIds,
    automationLaneIds: change.affectedAutomationLaneIds,
  });
  if (inverse.supported) return inverse.inverseOps;
  if (!isRevertible(inverse)) throw notAutomatic(inverse.reason ?? "");
  return planInverseOn(live, inverse).operations;
}

function notAutomatic(reason: string): AgentRevertRejectedError {
  return new AgentRevertRejectedError(`This step cannot be undone automatically. ${reason}`);
}

function refusalsRejected<Result>(body: () => Result): Result {
  try {
    return body();
  } catch (error) {
    const refusal = operationRefusal(error);
    throw refusal ? new AgentRevertRejectedError(refusal.message, { cause: error }) : error;
  }
}
