import {
  type ConflictContext,
  type DroppedOperation,
  type LocalProjectOperation,
  notesWrittenBy,
  type ProjectedOutcome,
  type ProjectState,
  type ReseedFromCloudInput,
  type SavedEntity,
} from "@corvane/agent";
import {
  confirmedRevision,
  createdIds,
  EMPTY_PROJECT_PROJECTION_CHANGE,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  TARGET_KIND_ORDER,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";
import { reconcileSnapshotAssets } from "../assets/reconcileSnapshotAssets.ts";
import { GUARD_POLICY_METADATA_KEY } from "../edits/guardPolicy.ts";
import { findOperationByClientOpId, loadPendingOperationsForFold } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { generationAfterReplay } from "../projectState.ts";
import { requireProjectState, writeProjectState } from "../projectStateRows.ts";
import { takeInCloudName } from "../projects/cloudDiscovery.ts";
import { storableSnapshot } from "../records/storedSnapshot.ts";
import { pinSnapshotRevision, tryReplayPendingOps } from "../replay.ts";
import { setReplayBasis } from "../replayBasis.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { markOwnOperationConfirmed } from "./acceptedOperations.ts";
import type { SavedWork } from "./carriedEntry.ts";
import { findWrittenClips } from "./carriedNotes.ts";
import { rememberCarried } from "./carriedReceipts.ts";
import { findHiddenNotes } from "./hiddenNotes.ts";
import { takesClipBack } from "./keptWork.ts";
import { type OwnTracks, onTracksOfTheirOwn, opsMakingRoom, partThatApplies, tracksForOthers } from "./ownTrack.ts";
import {
  allSaved,
  droppedOperation,
  type PendingRebaseOptions,
  type RebaseNews,
  rebasePendingOperations,
} from "./pendingRebase.ts";
import { conflictOfReplay } from "./replayConflict.ts";
import { giveUpEntry, rewriteEntry } from "./rewrittenEntries.ts";
import { shareFoundPieces } from "./samePieces.ts";

// What the ways out of a project that can't sync have in common.

/** Local work doesn't go on: thrown to undo everything that the recovery has written. */
export class RecoveryConflict extends Error {
  override readonly name = "RecoveryConflict";
  readonly conflict: ConflictContext;
  /** The one that can't be applied. */
  readonly entry: LocalProjectOperation;
  /** The project as that one found it. */
  readonly reached: EngineProjectSnapshot;
  /** What its operations in `entry` do for others' work, of which the user is to be told should they go on. */
  readonly saved: SavedWork | undefined;

  constructor(
    conflict: ConflictContext,
    entry: LocalProjectOperation,
    reached: EngineProjectSnapshot,
    saved?: SavedWork,
  ) {
    super(conflict.reason);
    this.saved = saved;
    this.conflict = conflict;
    this.entry = entry;
    this.reached = reached;
  }
}

/** Recovers as a whole or not at all, in which case the project stays exactly as it was. */
export function tryRecovery<Outcome>(
  store: LocalProjectStore,
  body: () => Outcome,
): Outcome | { readonly status: "conflict"; readonly conflict: ConflictContext } {
  try {
    return inTransaction(store, body);
  } catch (error) {
    if (error instanceof RecoveryConflict) return { status: "conflict", conflict: error.conflict };
    throw error;
  }
}

/** For a recovery that was done before. */
export function unchangedProject(store: LocalProjectStore, projectId: string): ProjectedOutcome {
  return projectedState(requireProjectState(store, projectId), null, EMPTY_PROJECT_PROJECTION_CHANGE);
}

/** The hosted service's copy as it is to be confirmed here. */
export function cloudConfirmed(cloud: EngineProjectSnapshot): EngineProjectSnapshot {
  return pinSnapshotRevision(storableSnapshot(cloud), confirmedRevision(cloud.revision));
}

/** What the service has accepted is part of its copy, up to the copy's revision, and must not be applied again. */
export function confirmCommitted(
  store: LocalProjectStore,
  { projectId, revision: latest }: EngineProjectSnapshot,
  committed: NonNullable<ReseedFromCloudInput["committed"]>,
  now: number,
): void {
  for (const { clientOpId, revision } of committed) {
    if (revision > latest) continue;
    const entry = findOperationByClientOpId(store, projectId, clientOpId);
    if (entry?.status !== "pending" && entry?.status !== "conflict") continue;
    markOwnOperationConfirmed(store, entry.id, confirmedRevision(revision), "http", now);
  }
}

/** From now on the entries that wait apply whatever versions there are: the user wants them as they are. */
export function forceUnsettledLatest(store: LocalProjectStore, projectId: string): void {
  statement(
    store,
    `UPDATE project_operation_log SET metadata_json = json_set(COALESCE(metadata_json, '{}'), ?, 'latest')
     WHERE project_id = ? AND status = 'pending'`,
  ).run(`$.${GUARD_POLICY_METADATA_KEY}`, projectId);
}

interface SettledProject {
  readonly state: ProjectState;
  readonly news: RebaseNews;
}

/** Puts the pending entries on top of a confirmed snapshot and stores both. Fails with `RecoveryConflict`. */
export function settleWorking(
  store: LocalProjectStore,
  before: ProjectState,
  confirmed: EngineProjectSnapshot,
  defaultReason: string,
  options: PendingRebaseOptions = {},
): SettledProject {
  const { projectId } = before;
  const now = Date.now();
  setReplayBasis(store, projectId, "confirmed");
  const rebase = rebasePendingOperations(store, projectId, confirmed, { former: before, ...options });
  const stopped = rebase.conflict ?? rebase.halt;
  const { workingSnapshot, failed } = stopped
    ? { workingSnapshot: confirmed, failed: { operation: stopped.entry, message: stopped.reason } }
    : tryReplayPendingOps(confirmed, loadPendingOperationsForFold(store, projectId));
  if (failed) {
    const conflict = conflictOfReplay(confirmed, failed, defaultReason, now);
    const { reached, savedByStopped } = rebase;
    throw stopped
      ? new RecoveryConflict(conflict, failed.operation, reached, savedByStopped)
      : new RecoveryConflict(conflict, failed.operation, workingSnapshot);
  }
  const state: ProjectState = {
    projectId,
    confirmedRevision: confirmedRevision(confirmed.revision),
    confirmedSnapshot: confirmed,
    workingSnapshot,
    workingGeneration: generationAfterReplay(before, workingSnapshot),
    updatedAt: now,
  };
  writeProjectState(store, state);
  rememberCarried(store, confirmed);
  takeInCloudName(store, before.confirmedSnapshot, confirmed);
  reconcileSnapshotAssets(store, confirmed, now);
  return { state, news: { ...rebase.news, ...findHiddenNotes(before, confirmed, workingSnapshot) } };
}

interface PartlySettledProject extends SettledProject {
  /** Nothing had to be given up. What others have deleted as well, or replaced, is in the news all the same. */
  readonly isComplete: boolean;
}

/**
 * The same, but gives up each entry that can't be applied, and only those. New clips are tried on a track of their own first,
 * and without what was done together with them and doesn't apply: a recording exists nowhere else.
 */
export function settleWhatApplies(
  store: LocalProjectStore,
  before: ProjectState,
  confirmed: EngineProjectSnapshot,
  defaultReason: string,
  options: PendingRebaseOptions = {},
): PartlySettledProject {
  const losses: LocalProjectOperation[] = [];
  const saved: SavedWork[] = [];
  const moved = new Set<string>();
  const ownTrackIds = new Set<string>();
  const knownTracks: OwnTracks[] = [];
  const goneIds: string[] = [];
  const tellLoss = (entry: LocalProjectOperation, lost: readonly ProjectOperation[]) => {
    // What had to give way to a new clip stays as it is without that one.
    const room = opsMakingRoom(entry);
    losses.push({ ...entry, ops: lost.filter((op) => !room.has(op)) });
  };
  // How much there was of an entry at its last try: with less each time, this ends.
  const sizes = new Map<string, number>();
  for (;;) {
    try {
      const { state, news } = inTransaction(store, () =>
        settleWorking(store, before, confirmed, defaultReason, options),
      );
      // A clip that was deleted here can be back by now: where its deletion only made room, and its move was given up.
      const seen = [before.workingSnapshot, confirmed, state.workingSnapshot];
      const givenUp = losses.flatMap((entry) => {
        const ops = entry.ops.filter((op) => isMissed(op, seen));
        return ops.length > 0 ? [droppedOperation({ ...entry, ops }, confirmed, before.workingSnapshot)] : [];
      });
      const droppedOperations = byEntry([...givenUp, ...news.droppedOperations]);
      const ownTracks = state.workingSnapshot.tracks.filter(({ id }) => ownTrackIds.has(id));
      return {
        state,
        isComplete: givenUp.length === 0,
        news: {
          ...news,
          ...allSaved([...saved, news]),
          ownTracks: ownTracks.map(named),
          droppedOperations,
          undoneClientOpIds: [...news.undoneClientOpIds, ...goneIds],
        },
      };
    } catch (error) {
      if (!(error instanceof RecoveryConflict)) throw error;
      const { entry, reached } = error;
      const { id } = entry;
      const stored = loadPendingOperationsForFold(store, before.projectId);
      shareFoundPieces(
        store,
        confirmed,
        stored.flatMap(({ ops }) => ops),
      );
      const goOnWith = (ops: readonly ProjectOperation[]) => {
        // Carried over, they have the others' meter: so must the clips that they are compared with the next time.
        const isCarried = !valuesEqual(stored.find((each) => each.id === id)?.ops, entry.ops);
        rewriteEntry(store, id, ops, isCarried ? findWrittenClips(reached, ops, entry.metadata) : undefined);
        if (error.saved) saved.push(error.saved);
      };
      const part = partThatApplies(entry, reached);
      if (part && part.ops.length < (sizes.get(id) ?? Number.POSITIVE_INFINITY)) {
        sizes.set(id, part.ops.length);
        goOnWith(part.ops);
        tellLoss(entry, part.lost);
        continue;
      }
      const entries = loadPendingOperationsForFold(store, before.projectId);
      const waiting = entries.flatMap(({ ops }) => ops);
      const onOwnTracks = moved.has(id)
        ? null
        : onTracksOfTheirOwn(entry, confirmed, before.workingSnapshot, waiting, reached, knownTracks);
      if (onOwnTracks) {
        moved.add(id);
        for (const op of onOwnTracks) {
          if (op.type === "track.create" && op.track.id && !entry.ops.includes(op)) ownTrackIds.add(op.track.id);
        }
        sizes.delete(id);
        goOnWith(onOwnTracks);
      } else {
        const others = entries.filter((each) => each.id !== id).flatMap(({ ops }) => ops);
        const tracks = tracksForOthers(entry, others);
        // A clip that was undone goes, whatever else of the undo has no room any more.
        const kept = entry.ops.flatMap((op) =>
          tracks.includes(op) || takesClipBack(entry, op) ? [op] : notesIn(reached, op),
        );
        const lost = entry.ops.filter((op) => !kept.includes(op));
        if (kept.length > 0 && lost.length > 0) goOnWith(kept);
        else {
          giveUpEntry(store, id);
          goneIds.push(entry.clientOpId ?? id);
        }
        tellLoss(entry, lost.length > 0 ? lost : entry.ops);
      }
    }
  }
}

/** What the operation writes in a clip that is there: its notes exist nowhere else, wherever the clip was to go with them. */
function notesIn(reached: EngineProjectSnapshot, op: ProjectOperation): readonly ProjectOperation[] {
  const notes = notesWrittenBy(op);
  if (!notes?.clipId || createdIds(op).length > 0 || !findClip(reached, notes.clipId)) return [];
  if (op.type === "clip.content.replace" && op.lengthBeats === undefined) return [op];
  return [{ type: "clip.content.replace", clipId: notes.clipId, ravoscript: notes.text }];
}

/** Nobody misses what was done to a clip that is gone for the user as for the others, such as one of which only a copy is left. */
function isMissed(op: ProjectOperation, seen: readonly EngineProjectSnapshot[]): boolean {
  const targets = targetsOf(op).filter(({ kind }) => kind === "clip");
  const clipIds = [...targets.map(({ id }) => id), ...(op.type.startsWith("clip.") ? createdIds(op) : [])];
  return clipIds.length === 0 || clipIds.some((id) => seen.some((snapshot) => findClip(snapshot, id)));
}

/** The same, but fails with the first `RecoveryConflict` where something would have to be given up. */
export function settleWithoutLoss(
  store: LocalProjectStore,
  before: ProjectState,
  confirmed: EngineProjectSnapshot,
  defaultReason: string,
): SettledProject {
  const options = { allowDrops: false };
  try {
    return inTransaction(store, () => settleWorking(store, before, confirmed, defaultReason, options));
  } catch (error) {
    if (!(error instanceof RecoveryConflict)) throw error;
    const settled = settleWhatApplies(store, before, confirmed, defaultReason, options);
    if (!settled.isComplete) throw error;
    return settled;
  }
}

const named = ({ id, name }: SavedEntity): SavedEntity => ({ id, name });

/** Once for each entry, with all that it has lost on the way. */
function byEntry(dropped: readonly DroppedOperation[]): DroppedOperation[] {
  return Array.from(
    Map.groupBy(dropped, ({ clientOpId }) => clientOpId),
    ([clientOpId, losses]) => {
      const kinds = new Set(losses.flatMap(({ entityKinds }) => entityKinds));
      const parts = losses.flatMap((loss) => loss.parts);
      return { clientOpId, entityKinds: TARGET_KIND_ORDER.filter((kind) => kinds.has(kind)), parts };
    },
  );
}
