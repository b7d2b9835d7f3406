import {
  type AgentRevertConflict,
  type AgentRevertRequest,
  isRevertible,
  planInverseOn,
  type RevertedEntity,
} from "@corvane/agent";
import {
  applyProjectOperations,
  buildGuardedProjectInverse,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  type GuardedInverseConflict,
  operationRefusal,
  type ProjectOperation,
} from "@corvane/project-ops";
import type { LocalMutationReceipt } from "../../mutationReceipt.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { findEntitiesGoingWithTracks, findGoneEntities } from "./goneEntities.ts";
import { findPiecesOfNewClips, type LoggedCut, takeBackInPieces } from "./notesInPieces.ts";
import { findReceiptsUndoneByTrackDelete, stageReceiptInverse } from "./stagedInverse.ts";
import { entitiesOf, entityReference } from "./touchedEntities.ts";
import { type LoggedReceipt, type UndoneReceipt, withoutUndone } from "./withoutUndone.ts";

export interface ResolvedReceipt extends LoggedReceipt {
  readonly receipt: LocalMutationReceipt;
}

type RevertPlan =
  { readonly status: "planned"; readonly operations: readonly ProjectOperation[] } | AgentRevertConflict;

/**
 * The operations that take the mutations back, the newest first, each tried on what the ones before it leave. Those that were
 * taken back already come in the order in which they were.
 */
export function planRevert(
  live: EngineProjectSnapshot,
  recorded: readonly ResolvedReceipt[],
  alreadyUndone: readonly UndoneReceipt[],
  { projectId, mode }: AgentRevertRequest,
  cuts: readonly LoggedCut[] = [],
): RevertPlan {
  const receipts = recorded.map(withoutUndone(alreadyUndone, live, cuts));
  const undone = findReceiptsUndoneByTrackDelete(receipts);
  const now = Date.now();
  let snapshot = live;
  const operations: ProjectOperation[] = [];
  const overwritten: GuardedInverseConflict[] = [];
  for (const resolved of receipts) {
    const { reference, inverse } = resolved;
    if (!isRevertible(inverse) && !undone.has(reference)) {
      throw notAutomatic(inverse.reason || `Receipt "${reference}" does not support revert`);
    }
    const staged = refusalsRejected(() => stageReceiptInverse(snapshot, resolved, mode, now));
    if (staged.status === "conflict") {
      const { conflicts } = staged;
      const others = receipts.slice(receipts.indexOf(resolved));
      const lost = [...conflicts, ...findOverwritten(snapshot, others, now)];
      const pieces = others.flatMap((receipt) => findPiecesOfNewClips(snapshot, receipt, cuts, lost));
      const going = pieces.map(({ id }) => ({ entityType: "clip", entityId: id }) as const);
      const affectedEntities = affectedBy(projectId, receipts, live, [...lost, ...going]);
      return { status: "conflict", receiptReference: reference, conflicts, affectedEntities };
    }
    overwritten.push(...staged.overwritten);
    const going = findPiecesOfNewClips(staged.snapshot, resolved, cuts, overwritten);
    const inPieces = [
      ...takeBackInPieces(staged.snapshot, resolved, cuts),
      ...going.map(({ id }): ProjectOperation => ({ type: "clip.delete", clipId: id })),
    ];
    snapshot = inPieces.length > 0 ? applyProjectOperations(staged.snapshot, inPieces).snapshot : staged.snapshot;
    operations.push(...staged.operations, ...inPieces);
  }
  // What goes only with its track is still there when the other inverses are applied, and they may not fit it.
  return { status: "planned", operations: undone.size > 0 ? operationsTo(snapshot, live) : operations };
}

/** What of others' later edits goes when the mutations are taken back by force, as far as they can be. */
function findOverwritten(
  live: EngineProjectSnapshot,
  receipts: readonly ResolvedReceipt[],
  now: number,
): readonly GuardedInverseConflict[] {
  const overwritten: GuardedInverseConflict[] = [];
  let snapshot = live;
  for (const receipt of receipts) {
    try {
      const staged = stageReceiptInverse(snapshot, receipt, "force", now);
      if (staged.status === "conflict") break;
      snapshot = staged.snapshot;
      overwritten.push(...staged.overwritten);
    } catch (error) {
      if (operationRefusal(error)) break;
      throw error;
    }
  }
  return overwritten;
}

/** What the user is asked about: what would be lost, what is gone for good already, and what comes back. */
function affectedBy(
  projectId: string,
  receipts: readonly ResolvedReceipt[],
  live: EngineProjectSnapshot,
  lost: readonly GuardedInverseConflict[],
): readonly RevertedEntity[] {
  const byReference = (entities: readonly RevertedEntity[]) =>
    new Map(entities.map((entity) => [entityReference(entity), entity]));
  const gone = byReference(findGoneEntities(receipts, live).map(({ entity }) => entity));
  const going = byReference(findEntitiesGoingWithTracks(receipts, live));
  const owners = [...live.clips, ...(live.automationLanes ?? [])].flatMap(({ id, trackId }): RevertedEntity[] =>
    going.has(`clip:${id}`) || going.has(`automation_lane:${id}`) ? [{ entityType: "track", entityId: trackId! }] : [],
  );
  const listed = byReference([...lost, ...owners]);
  const touched = byReference(entitiesOf(projectId, ...receipts.map(({ receipt }) => receipt)));
  const references = new Set([...touched.keys(), ...listed.keys(), ...going.keys()]);
  return [...references].flatMap(
    (reference) => going.get(reference) ?? gone.get(reference) ?? listed.get(reference) ?? [],
  );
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
