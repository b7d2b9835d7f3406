/*
 * Folds the history of the hosted service into the confirmed project and puts the edits that wait
 * on this device back on top. The list is first cut into rounds where a change to a recording has
 * to come in by itself. Each round folds its operations one by one over the confirmed snapshot,
 * confirms or logs each, and hands the result on for the replay of what still waits. Rounds share
 * nothing but the store, so a later one starts from the revision, snapshot and waiting edits that
 * the former left. Revisions go up without gaps, except where a whole snapshot jumps ahead.
 */
import { randomUUID } from "node:crypto";
import {
  type ApplyRemoteCatchUpInput,
  type LocalProjectOperation,
  normalizeHistoryMeter,
  type ProjectState,
  type RemoteCatchUpOperation,
  type RemoteCatchUpOutcome,
  reencodeNotes,
} from "@corvane/agent";
import {
  type ClipRecord,
  type ConfirmedRevision,
  computeWorkingSnapshotChange,
  createdIds,
  EMPTY_PROJECT_PROJECTION_CHANGE,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  requireConfirmedRevision,
  selectById,
  targetsOf,
} from "@corvane/project-ops";
import { findOperationByClientOpId, loadPendingOperationsForFold, nextLocalSequence } from "../operationLog.ts";
import { projectedState } from "../projectedOutcome.ts";
import { getOrInitializeProjectState } from "../projectSeed.ts";
import { storableSnapshot } from "../records/storedSnapshot.ts";
import { applyOpsToSnapshot, pinSnapshotRevision } from "../replay.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { insertSettledEntry, markOwnOperationConfirmed, SLIPPED_SOUNDS_METADATA_KEY } from "./acceptedOperations.ts";
import { movesEnd } from "./carriedEnds.ts";
import { advanceConfirmedSnapshot } from "./confirmedAdvance.ts";
import { slippedSounds } from "./heardSounds.ts";
import { deletedIds } from "./keptWork.ts";
import { linesOf } from "./noteLines.ts";
import { applyAcceptedOps, assertContiguous, rememberEdit, takeInRemoteHistory } from "./remoteHistory.ts";
import { SHARED_CHANGES_METADATA_KEY, sharedChanges } from "./sharedChanges.ts";
import { leaveUnsentUndone } from "./undoneEntries.ts";

/** Takes in what the hosted service has and this device hasn't, whoever made it. */
export function applyRemoteCatchUp(store: LocalProjectStore, input: ApplyRemoteCatchUpInput): RemoteCatchUpOutcome {
  const operations = input.operations.map((operation) => ({
    ...operation,
    revision: requireConfirmedRevision(operation.revision),
  }));
  return takeInRemoteHistory(store, input.projectId, () => takeInParts(store, { ...input, operations }));
}

/**
 * What waits here was made with recordings as they were heard then. Where others have turned one of them around, or joined what was
 * cut, that comes in by itself, as it does while there is a connection: taken together, nothing tells which part is which. What they
 * have deleted and brought back was never gone for who works with it here.
 */
function takeInParts(store: LocalProjectStore, input: ApplyRemoteCatchUpInput): RemoteCatchUpOutcome {
  // Read before the first round: joined outcomes are measured from what the page had then, not
  // from a state between two rounds.
  const before = getOrInitializeProjectState(store, input.projectId);
  const outcomes: RemoteCatchUpOutcome[] = [];
  let rest = input.operations;
  // Runs once even for an empty list, so that the `known` edit is still compared and undone work
  // still looked for. For a list that isn't empty the count is at least 1, so the loop ends.
  do {
    const count = countTogether(store, input.projectId, rest);
    outcomes.push(applyRemoteCatchUpTx(store, { ...input, operations: rest.slice(0, count) }));
    rest = rest.slice(count);
  } while (rest.length > 0);
  return outcomes.length === 1 ? outcomes[0]! : asOne(before, outcomes);
}

/** How many of the operations, from the first one on, can be taken in together. */
function countTogether(
  store: LocalProjectStore,
  projectId: string,
  operations: readonly RemoteCatchUpOperation[],
): number {
  // A single operation can't be split, and without waiting edits there is nothing to keep apart.
  // Both give the full length, which is 0 for an empty list.
  const pending = operations.length > 1 ? loadPendingOperationsForFold(store, projectId) : [];
  if (pending.length === 0) return operations.length;
  const { confirmedSnapshot } = getOrInitializeProjectState(store, projectId);
  const own = new Set(pending.flatMap(({ ops }) => ops.flatMap(targetsOf)).map(({ id }) => id));
  const returning = new Set(operations.flatMap(({ ops }) => ops.flatMap(createdIds)));
  // A cut must not fall between a deletion and the return of the same id, or the clip would be
  // gone for one round. When it is deleted at index 1 and created again at index 3, counts 2 and 3
  // are refused, while 1 and 4 are fine.
  const isWholeUntil = (count: number): boolean => {
    const gone = deletedIds(operations.slice(0, count).flatMap(({ ops }) => ops));
    return !operations.slice(count).some(({ ops }) => ops.flatMap(createdIds).some((id) => gone.has(id)));
  };
  // Compares with the confirmed snapshot from before all of these operations. An update counts
  // only if it turns the direction of the sound, a deletion only if the clip has sound and none of
  // the operations creates it again.
  const changesParts = (op: ProjectOperation): boolean => {
    if (op.type !== "clip.update" && op.type !== "clip.delete") return false;
    const sound = findClip(confirmedSnapshot, op.clipId)?.audioState;
    if (op.type === "clip.delete") return sound !== undefined && !returning.has(op.clipId);
    return !!op.patch.audioState && op.patch.audioState.reversed !== sound?.reversed;
  };
  // The first place to cut before. If it is index 3, the three operations ahead of it go in now.
  // In the next round the same one stands at index 0, and if it still qualifies, the count of 1
  // lets it go alone. The check uses the same count that is returned.
  const apart = operations.findIndex(
    ({ ops }, index) =>
      ops.some(changesParts) &&
      ops.flatMap(targetsOf).some(({ id }) => own.has(id)) &&
      isWholeUntil(Math.max(index, 1)),
  );
  return apart < 0 ? operations.length : Math.max(apart, 1);
}

/** The page is told of all parts at once. */
function asOne(
  { workingSnapshot, workingGeneration }: ProjectState,
  outcomes: readonly RemoteCatchUpOutcome[],
): RemoteCatchUpOutcome {
  const { state } = outcomes.at(-1)!;
  const entityBootstrap = outcomes.some((outcome) => outcome.entityBootstrap);
  // Worked out afresh from the first snapshot to the last, since the change of a later round
  // starts from a state that the page never got.
  const change = computeWorkingSnapshotChange(workingSnapshot, state.workingSnapshot, { entityBootstrap });
  // Lists are joined in the order of the rounds: `confirmedClientOpIds` of ["a"] and ["b"] become
  // ["a", "b"]. Fields that aren't lists keep the value of the last round that has them.
  const lists = outcomes.flatMap((outcome) => Object.entries(outcome).filter(([, value]) => Array.isArray(value)));
  const news = Object.entries(Object.groupBy(lists, ([name]) => name));
  // Later sources win, so the order matters: the projection and the change over the whole span
  // must come after the single outcomes, and the sum of the counts after all of them.
  return Object.assign(
    {},
    ...outcomes,
    Object.fromEntries(news.map(([name, found = []]) => [name, found.flatMap(([, list]) => list)])),
    projectedState(state, workingGeneration, change, workingSnapshot),
    change,
    { appliedCount: outcomes.reduce((sum, { appliedCount }) => sum + appliedCount, 0) },
  );
}

/**
 * Takes in one round. Log entries are written while the snapshot is still folded in memory, and
 * the new confirmed state is handed on once, at the end. An operation that throws midway leaves
 * the entries before it written, so the caller has to be able to roll them back.
 */
export function applyRemoteCatchUpTx(
  store: LocalProjectStore,
  { projectId, operations, known }: ApplyRemoteCatchUpInput,
): RemoteCatchUpOutcome {
  const before = getOrInitializeProjectState(store, projectId);
  const unchanged = () => {
    const change = EMPTY_PROJECT_PROJECTION_CHANGE;
    return { ...projectedState(before, before.workingGeneration, change), ...change, appliedCount: 0 };
  };
  // Comes before all folding: if the log has another edit at the revision the caller knows, the
  // operations belong to a different history and none may be applied.
  if (known) {
    if (isOtherEdit(store, projectId, known)) return { ...unchanged(), isOtherHistory: true };
    if (known.revision === before.confirmedRevision) rememberLatestEdit(store, projectId, known);
  }
  const fresh = operations.filter(({ revision }) => revision > before.confirmedRevision);
  const entityBootstrap = fresh.some(isBootstrap);
  const previousConfirmed = entityBootstrap
    ? guardComparisonBasis(store, projectId, before.confirmedSnapshot, fresh)
    : undefined;

  let revision = before.confirmedRevision;
  let confirmedSnapshot = before.confirmedSnapshot;
  let lastSeen = before.confirmedSnapshot;
  let appliedCount = 0;
  const confirmedClientOpIds: string[] = [];
  for (const operation of fresh) {
    // The filter above compared with the revision at the start, this compares with the one
    // reached. After a snapshot at 10, a second operation at 10 is skipped and 11 goes on.
    if (operation.revision <= revision) continue;
    if (!isBootstrap(operation)) assertContiguous(revision, operation.revision);
    const applied = applyRemoteOperation(store, projectId, operation, confirmedSnapshot, revision);
    if (applied.isOwn && operation.clientOpId) confirmedClientOpIds.push(operation.clientOpId);
    // Needs the confirmed snapshot from before this operation, so it has to run before the next
    // line replaces it.
    lastSeen = withLastClips(lastSeen, confirmedSnapshot, applied.snapshot, operation.ops);
    confirmedSnapshot = applied.snapshot;
    revision = operation.revision;
    appliedCount += 1;
  }
  // Also looked for when no operation was fresh, so undone edits alone can lead to a replay. A
  // round that confirms own edits leaves it out.
  const undone =
    confirmedClientOpIds.length === 0 ? leaveUnsentUndone(store, before.confirmedSnapshot, confirmedSnapshot) : [];
  if (appliedCount === 0 && undone.length === 0) return unchanged();

  const { project, replayConflict } = advanceConfirmedSnapshot(store, {
    before,
    confirmedSnapshot,
    lastSeen,
    previousConfirmed,
    entityBootstrap,
    confirmsOwn: confirmedClientOpIds.length > 0,
    defaultReason: "Replay failed after remote catch-up",
  });
  const undoneClientOpIds = [...undone, ...(project.undoneClientOpIds ?? [])];
  return {
    ...project,
    ...(undoneClientOpIds.length > 0 && { undoneClientOpIds }),
    appliedCount,
    ...(confirmedClientOpIds.length > 0 && { confirmedClientOpIds }),
    ...(replayConflict && { replayConflict }),
  };
}

type KnownEdit = NonNullable<ApplyRemoteCatchUpInput["known"]>;

/** Whether the log has another one at its revision. */
function isOtherEdit(store: LocalProjectStore, projectId: string, { revision, clientOpId }: KnownEdit): boolean {
  if (!clientOpId || findOperationByClientOpId(store, projectId, clientOpId)?.remoteRevision === revision) return false;
  // Entries without a client id can't tell one history from another, so they don't count, and
  // neither does a revision that has no entry.
  const query = statement(
    store,
    `SELECT 1 FROM project_operation_log
     WHERE project_id = ? AND remote_revision = ? AND client_op_id IS NOT NULL`,
  );
  return query.get(projectId, revision) !== undefined;
}

/** A whole snapshot leaves none in the log by which another history could be told. What it did is in the snapshot. */
function rememberLatestEdit(store: LocalProjectStore, projectId: string, { revision, clientOpId }: KnownEdit): void {
  if (!clientOpId || findOperationByClientOpId(store, projectId, clientOpId)) return;
  // With no operations the entry changes nothing. It only gives `isOtherEdit` an id to compare at
  // this revision next time.
  const operation = { revision, clientOpId, ops: [], source: "http", occurredAt: Date.now() } as const;
  insertRemoteOperation(store, projectId, operation, revision);
}

/**
 * The first snapshot, with the clips that the operations delete as the later one has them: others had changed them before. Of a
 * piece that goes as its clip gets all of it back, only the notes that are there `after` that: the others were undone with it.
 */
function withLastClips(
  first: EngineProjectSnapshot,
  later: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): EngineProjectSnapshot {
  const deleted = deletedIds(ops);
  if (deleted.size === 0) return first;
  // Notes are taken from the later snapshot but put into the first, so they have to be written
  // anew for the meter of the first.
  const [from, to] = [later, first].map(({ project }) => normalizeHistoryMeter(project.timeSignature));
  const grown = selectById(
    after.clips,
    ops.filter(movesEnd).map(({ clipId }) => clipId),
  );
  const endOf = ({ contentOffsetBeats, lengthBeats }: ClipRecord) => contentOffsetBeats + lengthBeats;
  const notesOf = (piece: ClipRecord): string => {
    // Looks for the clip that took the piece back: it ended where the piece begins or before, and
    // now reaches the piece's end. With a clip that ended at 4 and now ends at 8, a piece with
    // offset 4 and length 4 matches.
    const whole = grown.find((clip) => {
      const earlier = findClip(later, clip.id);
      return earlier && endOf(earlier) <= piece.contentOffsetBeats && endOf(clip) >= endOf(piece);
    });
    const left = whole && new Set(linesOf(whole.ravoscript));
    return left
      ? linesOf(piece.ravoscript)
          .filter((line) => left.has(line))
          .join("\n")
      : piece.ravoscript;
  };
  // A clip also goes when its track does. Clips that the first snapshot doesn't have are not added
  // to it.
  const last = new Map(
    later.clips
      .filter(({ id, trackId }) => deleted.has(id) || deleted.has(trackId))
      .map((clip) => [clip.id, { ...clip, ravoscript: reencodeNotes(notesOf(clip), from!, to!) }]),
  );
  return { ...first, clips: first.clips.map((clip) => last.get(clip.id) ?? clip) };
}

function isBootstrap({ ops, entityBootstrapSnapshot }: RemoteCatchUpOperation): boolean {
  return ops.length === 0 && entityBootstrapSnapshot !== undefined;
}

interface AppliedRemoteOperation {
  readonly snapshot: EngineProjectSnapshot;
  /** Whether it confirmed an entry that this device had made. */
  readonly isOwn: boolean;
}

/**
 * Folds one operation into the snapshot and records it: an own entry is marked confirmed, any
 * other is logged as remote. The order of revisions is for the caller to check.
 */
export function applyRemoteOperation(
  store: LocalProjectStore,
  projectId: string,
  operation: RemoteCatchUpOperation,
  confirmed: EngineProjectSnapshot,
  confirmedRevision: ConfirmedRevision,
): AppliedRemoteOperation {
  const { revision, clientOpId, ops, source, occurredAt = Date.now(), entityBootstrapSnapshot } = operation;
  const known = clientOpId ? findOperationByClientOpId(store, projectId, clientOpId) : null;
  // An edit that is settled already has its effect in the snapshot. Only the revision moves on, so
  // a repeated delivery adds nothing.
  if (known && !isUnsettled(known)) return { snapshot: pinSnapshotRevision(confirmed, revision), isOwn: false };

  const snapshot = isBootstrap(operation)
    ? pinSnapshotRevision(storableSnapshot(entityBootstrapSnapshot!), revision)
    : applyAcceptedOps(confirmed, { revision, ops, occurredAt }, known);
  // The service may name an own edit without repeating its operations. Then those in the log stand
  // in for them.
  rememberEdit(
    store,
    [confirmed, snapshot],
    ops.length > 0 ? ops : (known?.ops ?? []),
    known,
    clientOpId ?? `${revision}`,
  );
  if (known) markOwnOperationConfirmed(store, known.id, revision, source, occurredAt);
  else {
    const slipped = slippedSounds(confirmed, snapshot, ops);
    const shared = sharedChanges(confirmed, snapshot, ops);
    const metadata = {
      ...operation.metadata,
      ...(slipped.length > 0 && { [SLIPPED_SOUNDS_METADATA_KEY]: slipped }),
      ...(shared.length > 0 && { [SHARED_CHANGES_METADATA_KEY]: shared }),
    };
    insertRemoteOperation(store, projectId, { ...operation, metadata, occurredAt }, confirmedRevision);
  }
  return { snapshot, isOwn: known !== null };
}

/**
 * Tombstoned is among them because the service may have accepted an edit before it was given up
 * here. Its return must still confirm it.
 */
export const OWN_UNSETTLED_STATUSES = ["pending", "conflict", "tombstoned"] as const;

function isUnsettled({ status }: LocalProjectOperation): boolean {
  return OWN_UNSETTLED_STATUSES.some((unsettled) => unsettled === status);
}

export function insertRemoteOperation(
  store: LocalProjectStore,
  projectId: string,
  operation: RemoteCatchUpOperation & { readonly occurredAt: number },
  baseRevision: ConfirmedRevision,
): void {
  const { revision, clientOpId, ops, source, metadata, occurredAt } = operation;
  insertSettledEntry(store, {
    id: randomUUID(),
    projectId,
    localSequence: nextLocalSequence(store, projectId),
    clientOpId,
    baseRevision,
    remoteRevision: revision,
    source,
    status: "remote",
    ops,
    metadata,
    createdAt: occurredAt,
    operationTime: occurredAt,
  });
}

/**
 * The former confirmed snapshot with the own work that came back as part of a whole snapshot. What differs from this was
 * changed by others.
 */
export function guardComparisonBasis(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  fresh: readonly RemoteCatchUpOperation[],
): EngineProjectSnapshot {
  let basis = confirmed;
  for (const { clientOpId } of fresh.filter(isBootstrap)) {
    const own = clientOpId ? findOperationByClientOpId(store, projectId, clientOpId) : null;
    if (!own || !isUnsettled(own) || own.ops.length === 0) continue;
    // A snapshot may hold own work that doesn't apply to the former state. Then what was built up
    // so far serves as the basis, rather than failing the catch-up.
    try {
      basis = applyOpsToSnapshot(basis, own.ops, own.operationTime, "latest").snapshot;
    } catch {
      return basis;
    }
  }
  return basis;
}
