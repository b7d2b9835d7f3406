import {
  CLOUD_COPY_UNAVAILABLE,
  type ProjectState,
  type RecoveryOutcome,
  type ResolveConflictInput,
} from "@corvane/agent";
import {
  type ClipRecord,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  retimeAudioClipToTempo,
  selectById,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { findChangedMoves } from "./changedMoves.ts";
import { clearConflictContext } from "./conflictContext.ts";
import { discardConflictedOperationsTx, restoreConflictedToPending } from "./conflictedOperations.ts";
import { findLostInstruments } from "./lostInstruments.ts";
import { findLostTrims } from "./lostTrims.ts";
import { findLostWork } from "./lostWork.ts";
import { recreateMissingFrom } from "./missingFromCloudEntry.ts";
import { presentNews, type RebaseNews } from "./pendingRebase.ts";
import {
  cloudConfirmed,
  confirmCommitted,
  forceUnsettledLatest,
  settleWhatApplies,
  settleWithoutLoss,
  settleWorking,
  tryRecovery,
  unchangedProject,
} from "./recovery.ts";

/** Settles a conflict as the user has decided. */
export function resolveConflict(store: LocalProjectStore, input: ResolveConflictInput): RecoveryOutcome {
  const key = `resolve:${input.projectId}:${input.requestKey}`;
  if (store.recoveryOutcomes.has(key)) return { status: "resolved", ...unchangedProject(store, input.projectId) };
  const resolve = input.action === "keep-local" ? keepLocalTx : restoreCloudTx;
  const outcome = tryRecovery(store, () => resolve(store, input));
  // Only now that it is committed: a request that failed at that has to be carried out when it comes again.
  if (outcome.status === "resolved") store.recoveryOutcomes.set(key, { reapplied: 0, recreated: 0, discarded: 0 });
  return outcome;
}

/** Ends the key of a request that may give up what can't be applied: the user has seen why, and wants all the rest. */
const FORCED_KEY_END = ":force";

/** Has the local work sent again, on top of whatever others have made since. */
function keepLocalTx(store: LocalProjectStore, { projectId, requestKey }: ResolveConflictInput): RecoveryOutcome {
  const before = requireProjectState(store, projectId);
  const { confirmedSnapshot } = before;
  restoreConflictedToPending(store, projectId);
  // Also those that weren't in conflict: made on top of one that was, they may expect versions that now never come.
  forceUnsettledLatest(store, projectId);
  recreateMissingFrom(store, before, confirmedSnapshot, `${requestKey}:recreate`, Date.now());
  const waiting = loadPendingOperations(store, projectId);
  const seenRevision = Math.min(before.confirmedRevision, ...waiting.map(({ baseRevision }) => baseRevision));
  const settle = requestKey.endsWith(FORCED_KEY_END) ? settleWhatApplies : settleWithoutLoss;
  const settled = settle(store, before, confirmedSnapshot, "Local changes could not be kept");
  clearConflictContext(store, projectId);
  const { state, news } = settled;
  return {
    status: "resolved",
    ...projectedState(
      state,
      before.workingGeneration,
      computeWorkingSnapshotChange(before.workingSnapshot, state.workingSnapshot),
    ),
    ...presentNews({ ...news, ...findLosses(store, before, state.workingSnapshot, seenRevision) }),
  };
}

/** What came in during the conflict is confirmed already, but the user has never seen it: the edits tell how they have found the clips. */
function findLosses(
  store: LocalProjectStore,
  before: ProjectState,
  working: EngineProjectSnapshot,
  seenRevision: number,
): Partial<RebaseNews> {
  const { projectId, confirmedSnapshot: confirmed, workingSnapshot: shown } = before;
  const found = new Map<string, ClipRecord>();
  let { tempo } = shown.project;
  for (const { metadata } of loadPendingOperations(store, projectId).toReversed()) {
    const { clips = {}, project } = readLocalMutationReceipt(metadata)?.revert.beforeSnapshots ?? {};
    for (const clip of Object.values(clips)) found.set(clip.id, clip);
    if (project) tempo = project.tempo;
  }
  const known = selectById(
    shown.clips,
    confirmed.clips.map(({ id }) => id),
  );
  const clips = known.map((clip) => retimeAudioClipToTempo(found.get(clip.id) ?? clip, tempo));
  const seen = { workingSnapshot: shown, confirmedSnapshot: { ...confirmed, clips } };
  return {
    ...findChangedMoves(store, seen, confirmed, working),
    lostTrims: findLostTrims(store, seen, working),
    lostInstruments: findLostInstruments(store, shown, working),
    lostWork: findLostWork(store, shown, working, seenRevision),
  };
}

function restoreCloudTx(
  store: LocalProjectStore,
  { projectId, snapshot, committed = [] }: ResolveConflictInput,
): RecoveryOutcome {
  const before = requireProjectState(store, projectId);
  if (!snapshot || snapshot.revision < before.confirmedRevision) {
    return { status: "unavailable", reason: CLOUD_COPY_UNAVAILABLE };
  }
  const cloud = cloudConfirmed(snapshot);
  confirmCommitted(store, cloud, committed, Date.now());
  discardConflictedOperationsTx(store, projectId);
  const { state } = settleWorking(store, before, cloud, "Cloud version could not be restored");
  const change = computeWorkingSnapshotChange(before.workingSnapshot, state.workingSnapshot, { entityBootstrap: true });
  return { status: "resolved", ...projectedState(state, before.workingGeneration, change) };
}
