/*
 * Carries a project's pending entries over to a new confirmed snapshot and stores the result,
 * together with what the user should be told about it. The cheapest way is tried first: an
 * existing replay or a plain rebuild, and a rebase only when a check asks for it or the rebuild
 * throws. A failure leads to a stored conflict and a retained working snapshot instead of a new
 * one. The change and the news are then worked out between the state before and the state written,
 * so `before` must be the state as read ahead of the advance.
 */
import type {
  ConflictContext,
  LocalProjectOperation,
  ProjectedOutcome,
  ProjectState,
  RebasedWork,
} from "@corvane/agent";
import {
  computeWorkingSnapshotChange,
  confirmedRevision,
  type EngineProjectSnapshot,
  type ProjectProjectionChange,
} from "@corvane/project-ops";
import { reconcileSnapshotAssets } from "../assets/reconcileSnapshotAssets.ts";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { generationAfterReplay, retainWorkingSnapshot } from "../projectState.ts";
import { writeProjectState } from "../projectStateRows.ts";
import { takeInCloudName } from "../projects/cloudDiscovery.ts";
import { hasReplay, moveReplay, type ReplayResult, rebuildWorkingSnapshot, tryReplayPendingOps } from "../replay.ts";
import { clearReplayBasisWhenSettled, retainsStoredWorkingSnapshot } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { mustKeepCopiedTracks } from "./carriedCopies.ts";
import { mustCarryWindowsOver } from "./carriedCuts.ts";
import { mustPlaceEffects } from "./carriedEffects.ts";
import { mustCarryInstrumentsOver } from "./carriedInstruments.ts";
import { mustCarryLanesOver } from "./carriedLanes.ts";
import { mustCarryNotesOver } from "./carriedNotes.ts";
import { rememberCarried } from "./carriedReceipts.ts";
import { mustLeaveMovedClips } from "./carriedRoom.ts";
import { mustCarrySettingsOver } from "./carriedSettings.ts";
import { findChangedMoves } from "./changedMoves.ts";
import { findHiddenNotes } from "./hiddenNotes.ts";
import { mustKeepWork } from "./keptWork.ts";
import { findLostEnds } from "./lostEnds.ts";
import { findLostInstruments } from "./lostInstruments.ts";
import { findLostTrims } from "./lostTrims.ts";
import { findLostWork } from "./lostWork.ts";
import {
  NO_REBASE_NEWS,
  presentNews,
  type RebasedPendingOperations,
  type RebaseNews,
  rebasePendingOperations,
} from "./pendingRebase.ts";
import { clearConflictContextWhenSettled, conflictOfReplay, persistConflict } from "./replayConflict.ts";
import { isHiddenUndoMet, mustReplayUndo } from "./replayedUndo.ts";
import { mustTakeReturnedPartsAlong } from "./returnedParts.ts";
import { mustPlaceTracks } from "./returnedTracks.ts";
import { mustLeaveRoom } from "./roomBesideNews.ts";
import { mustLeaveShownPieces } from "./shownPieces.ts";
import { mayMeetUndone } from "./undoneEntries.ts";

interface ConfirmedAdvance {
  readonly before: ProjectState;
  /** At its revision. */
  readonly confirmedSnapshot: EngineProjectSnapshot;
  /** See `PendingRebaseOptions`. */
  readonly lastSeen?: EngineProjectSnapshot;
  /** See `RebaseOptions`. */
  readonly previousConfirmed?: EngineProjectSnapshot;
  /**
   * Only handed to the computation of the change; it has no say in how the entries are carried
   * over.
   */
  readonly entityBootstrap?: boolean;
  /** Whether an entry was confirmed, which may have been the last one in conflict. */
  readonly confirmsOwn: boolean;
  /** Why the local work doesn't go on, should its replay not say. */
  readonly defaultReason: string;
}

interface AdvancedProject extends ProjectedOutcome, ProjectProjectionChange, RebasedWork {}

/**
 * Moves a project to a new confirmed snapshot and puts the pending entries on top again, within the caller's transaction.
 * Should one of them not apply any more, the user goes on seeing the project as it was, and has to decide.
 */
export function advanceConfirmedSnapshot(
  store: LocalProjectStore,
  { before, confirmedSnapshot, entityBootstrap, confirmsOwn, defaultReason, ...compared }: ConfirmedAdvance,
): { readonly project: AdvancedProject; readonly replayConflict?: ConflictContext } {
  const { projectId } = before;
  const now = Date.now();
  // Runs before the conflict and the project state are written, as its outcome decides both.
  // `compared` holds just `lastSeen` and `previousConfirmed`.
  const carried = carryPendingOver(store, before, confirmedSnapshot, { ...compared, confirmsOwn });
  const { workingSnapshot, failed, isBeside } = carried;
  // Comparing is left out after a failure, when nothing changed under the entries, or when the
  // result is the confirmed snapshot object itself, which has no local work on top.
  const isCompared = !failed && !isBeside && workingSnapshot !== confirmedSnapshot;
  const news = isCompared
    ? {
        ...carried.news,
        ...findHiddenNotes(before, confirmedSnapshot, workingSnapshot),
        ...findChangedMoves(store, before, confirmedSnapshot, workingSnapshot),
        lostTrims: findLostTrims(store, before, workingSnapshot),
      }
    : carried.news;
  // Stays undefined without a failure, so the key is missing from the returned object.
  const replayConflict = failed && conflictOfReplay(confirmedSnapshot, failed, defaultReason, now);
  if (failed && replayConflict) persistConflict(store, projectId, replayConflict, failed.operation.id);

  const revision = confirmedRevision(confirmedSnapshot.revision);
  const retained = retainWorkingSnapshot(before, revision, confirmedSnapshot, now);
  // Even a replay that succeeded isn't shown while the stored working snapshot has to be retained.
  // The confirmed side moves on in either case.
  const isRetained = failed || retainsStoredWorkingSnapshot(store, projectId);
  const state = isRetained
    ? retained
    : { ...retained, workingSnapshot, workingGeneration: generationAfterReplay(before, workingSnapshot) };
  // Skipped when the carried result isn't the one being stored, or when nothing had to be carried
  // over.
  if (!isRetained && !isBeside) {
    rememberCarried(store, confirmedSnapshot);
  }
  writeProjectState(store, state);
  takeInCloudName(store, before.confirmedSnapshot, confirmedSnapshot);
  reconcileSnapshotAssets(store, confirmedSnapshot, now);
  // After a failure both are left alone, or the conflict persisted above could be cleared in the
  // same transaction.
  if (!failed) {
    if (confirmsOwn) clearConflictContextWhenSettled(store, projectId);
    clearReplayBasisWhenSettled(store, projectId);
  }
  // Measured against the snapshot in `state`, not the one carried over: when the old one is
  // retained, a change towards the replayed one would describe something the user doesn't see.
  const change = computeWorkingSnapshotChange(before.workingSnapshot, state.workingSnapshot, { entityBootstrap });
  const project = {
    ...projectedState(state, before.workingGeneration, change, before.workingSnapshot),
    ...change,
    ...presentNews({
      ...news,
      lostEnds: findLostEnds(store, state.workingSnapshot, before.confirmedRevision),
      lostInstruments: findLostInstruments(store, before.workingSnapshot, state.workingSnapshot),
      lostWork: findLostWork(store, before.workingSnapshot, state.workingSnapshot, before.confirmedRevision),
    }),
  };
  return { project, ...(replayConflict && { replayConflict }) };
}

/**
 * With `failed` set, `workingSnapshot` is not what gets stored; `advanceConfirmedSnapshot` then
 * keeps the former one.
 */
interface CarriedPending extends ReplayResult {
  readonly news: RebaseNews;
  /** Whether nothing has changed under the entries. */
  readonly isBeside: boolean;
}

/**
 * Each is asked with the former confirmed snapshot, the new one and the pending operations in one
 * flat list. A single yes is enough for a rebase, and the rest are then not asked.
 */
const MUSTS = [
  mustCarryNotesOver,
  mustCarryLanesOver,
  mustCarrySettingsOver,
  mustCarryInstrumentsOver,
  mustKeepCopiedTracks,
  mustKeepWork,
  mustCarryWindowsOver,
  mustLeaveMovedClips,
  mustLeaveShownPieces,
  mustPlaceEffects,
  mustPlaceTracks,
  mustTakeReturnedPartsAlong,
  mustLeaveRoom,
];

/**
 * Mostly the entries apply as they are, and a rebase would only find that out: after a day without a connection there are
 * thousands, and each confirmation comes by here. Versions that match tell nothing when they were given anew.
 */
function carryPendingOver(
  store: LocalProjectStore,
  before: ProjectState,
  confirmed: EngineProjectSnapshot,
  {
    previousConfirmed,
    lastSeen,
    confirmsOwn,
  }: Pick<ConfirmedAdvance, "previousConfirmed" | "lastSeen" | "confirmsOwn">,
): CarriedPending {
  const { projectId, confirmedSnapshot } = before;
  // Given a `previousConfirmed`, the rebase is certain, so nothing is loaded for the shortcuts
  // below.
  const pending = previousConfirmed ? [] : loadPendingOperationsForFold(store, projectId);
  const isUndoMet = pending.length > 0 && isHiddenUndoMet(store, confirmedSnapshot, pending);
  // A replay already on the new snapshot, such as one carried over by a confirmation, is left as
  // it is. Otherwise the former one is moved if it can be, and the next line reads whether that
  // worked.
  if (pending.length > 0 && !isUndoMet && !hasReplay(confirmed)) moveReplay(confirmedSnapshot, confirmed, pending);
  const isBeside = hasReplay(confirmed);
  // A function, so that these checks over all pending operations run only when no replay could be
  // used.
  const mustChange = () => {
    const ops = pending.flatMap(opsOf);
    return (
      isUndoMet ||
      MUSTS.some((must) => must(confirmedSnapshot, confirmed, ops)) ||
      mustReplayUndo(store, confirmedSnapshot, confirmed, pending) ||
      mayMeetUndone(store, confirmedSnapshot, confirmed, ops)
    );
  };
  // For example, 3 pending entries with a moved replay go straight to the rebuild; without one,
  // they do so only if every check says no.
  const applyAsTheyAre = !previousConfirmed && (isBeside || !mustChange());
  if (applyAsTheyAre) {
    try {
      return { workingSnapshot: rebuildWorkingSnapshot(confirmed, pending), news: NO_REBASE_NEWS, isBeside };
    } catch {
      // One of them doesn't: what to do about it is the rebase's to say.
    }
  }
  // `madeOn` is given only when an own entry was confirmed; in other advances it stays undefined.
  const rebase = rebasePendingOperations(store, projectId, confirmed, {
    previousConfirmed,
    lastSeen,
    former: before,
    madeOn: confirmsOwn ? confirmed : undefined,
  });
  return { ...replayAfterRebase(store, projectId, confirmed, rebase), news: rebase.news, isBeside: false };
}

const opsOf = ({ ops }: LocalProjectOperation) => ops;

/**
 * Builds the working snapshot from the log as the rebase left it, which is why the pending entries
 * are loaded here anew. A conflict stops before any replay and yields the bare confirmed snapshot.
 */
export function replayAfterRebase(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  { conflict, halt }: Pick<RebasedPendingOperations, "conflict" | "halt">,
): ReplayResult {
  if (conflict) {
    return { workingSnapshot: confirmed, failed: { operation: conflict.entry, message: conflict.reason } };
  }
  const replay = tryReplayPendingOps(confirmed, loadPendingOperationsForFold(store, projectId));
  // A halt keeps the snapshot that the replay reached, but its own entry and reason take the place
  // of any failure the replay reported.
  return halt ? { ...replay, failed: { operation: halt.entry, message: halt.reason } } : replay;
}
