import {
  type AgentRevertConflict,
  type AgentRevertMode,
  type AgentRevertRequest,
  isRevertible,
  type NotesSince,
  planInverseOn,
  type RevertedEntity,
} from "@corvane/agent";
import {
  applyProjectOperations,
  buildGuardedProjectInverse,
  type ClipRecord,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  type GuardedInverseConflict,
  type GuardedProjectInverse,
  operationRefusal,
  type ProjectOperation,
  selectById,
} from "@corvane/project-ops";
import type { LocalMutationReceipt } from "../../mutationReceipt.ts";
import { withSourcesIn } from "../sync/cutPieces.ts";
import { deletionsOf } from "../sync/keptWork.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { findEntitiesGoingWithTracks, findGoneEntities } from "./goneEntities.ts";
import { takeNotesAtOnce } from "./notesAtOnce.ts";
import {
  findPiecesInPlace,
  findPiecesLosingNotes,
  findPiecesOfNewClips,
  joinCutClips,
  type LoggedCut,
  newClipIds,
  takeBackInPieces,
  withCutClipsGone,
  withPiecesAlong,
} from "./notesInPieces.ts";
import { type LoggedNotes, notesBetween } from "./notesSince.ts";
import { leavesNotes } from "./overwrittenEdits.ts";
import { findReceiptsUndoneByTrackDelete, stageReceiptInverse } from "./stagedInverse.ts";
import { entitiesOf, entityReference } from "./touchedEntities.ts";
import { type LoggedReceipt, type NotesInTurn, type UndoneReceipt, withoutUndone } from "./withoutUndone.ts";

export interface ResolvedReceipt extends LoggedReceipt {
  readonly receipt: LocalMutationReceipt;
  /** What it holds was sung or played by the user. */
  readonly isRecording?: boolean;
}

interface PlannedRevert {
  readonly status: "planned";
  readonly operations: readonly ProjectOperation[];
  /** The project after them. */
  readonly snapshot: EngineProjectSnapshot;
  readonly leavesNotes: boolean;
}

type RevertPlan = PlannedRevert | AgentRevertConflict;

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
  notes?: NotesInTurn,
): RevertPlan {
  const without = withoutUndone(alreadyUndone, live, cuts, notes);
  const apart = recorded.map(without.change).map((receipt, index, all) => ({
    ...receipt,
    notesSince: notesUntilNext(without.notes(), receipt, all.slice(0, index)),
  }));
  const receipts = takeNotesAtOnce(apart, cuts);
  const undone = findReceiptsUndoneByTrackDelete(receipts);
  const now = Date.now();
  let snapshot = live;
  const operations: ProjectOperation[] = [];
  const overwritten: GuardedInverseConflict[] = [];
  let hasLeftNotes = false;
  for (const resolved of receipts) {
    const { reference, inverse } = resolved;
    if (!isRevertible(inverse) && !undone.has(reference)) {
      throw notAutomatic(inverse.reason || `Receipt "${reference}" does not support revert`);
    }
    const others = receipts.slice(receipts.indexOf(resolved));
    const room = makeRoom(snapshot, others, receipts, cuts, now);
    const staged = refusalsRejected(() => stage(room.snapshot, resolved, cuts, mode, now));
    const losing = mode === "guarded" ? findPiecesLosingNotes(room.snapshot, resolved, cuts).map(clipReference) : [];
    if (staged.status === "conflict" || losing.length > 0 || (mode === "guarded" && room.pieces.length > 0)) {
      const conflicts = [...room.pieces, ...(staged.status === "conflict" ? staged.conflicts : []), ...losing];
      const lost = [...conflicts, ...findOverwritten(snapshot, others, receipts, cuts, now)];
      const pieces = others.flatMap((receipt) => findPiecesOfNewClips(snapshot, receipt, cuts, lost));
      const going = pieces.map(clipReference);
      const affectedEntities = affectedBy(projectId, apart, live, [...lost, ...going], cuts);
      return { status: "conflict", receiptReference: reference, conflicts, affectedEntities };
    }
    overwritten.push(...room.pieces, ...staged.overwritten);
    const inPieces = finishPieces(staged.snapshot, resolved, cuts, overwritten, room);
    // The notes of a clip that was cut come back in its pieces.
    hasLeftNotes ||= inPieces.length === 0 && leavesNotes(inverse, room.snapshot, staged.snapshot);
    snapshot = inPieces.length > 0 ? applyProjectOperations(staged.snapshot, inPieces).snapshot : staged.snapshot;
    operations.push(...room.operations, ...staged.operations, ...inPieces);
  }
  // Together, a take's notes would count as the work of the older change that they were added to.
  const [take] = findTakes(apart, live);
  if (take && mode === "guarded") {
    const affectedEntities = affectedBy(projectId, apart, live, [], cuts);
    return { status: "conflict", receiptReference: take.reference, conflicts: [take.clip], affectedEntities };
  }
  // What goes only with its track is still there when the other inverses are applied, and they may not fit it.
  const planned = undone.size > 0 ? operationsTo(snapshot, live) : operations;
  return { status: "planned", operations: planned, snapshot, leavesNotes: hasLeftNotes };
}

/** With what is gone as it will be when the user says yes: back again, or not. */
export const toldAsForced = (
  conflict: AgentRevertConflict,
  { snapshot }: Pick<PlannedRevert, "snapshot">,
): AgentRevertConflict => ({
  ...conflict,
  affectedEntities: conflict.affectedEntities.map((entity) => {
    const { entityType, entityId, deletedName } = entity;
    const isBack = deletedName !== undefined && isIn(snapshot, entity);
    return isBack ? { entityType, entityId, returningName: deletedName } : entity;
  }),
});

function isIn(
  { tracks, clips, automationLanes = [] }: EngineProjectSnapshot,
  { entityType, entityId }: RevertedEntity,
): boolean {
  if (entityType === "project") return true;
  const entities = { track: tracks, clip: clips, automation_lane: automationLanes }[entityType];
  return entities.some(({ id }) => id === entityId);
}

/** The next newer one that writes in a clip is taken back first, but what was written there after it still holds its work. */
const notesUntilNext = (
  written: readonly LoggedNotes[],
  { localSequence }: LoggedReceipt,
  newer: readonly LoggedReceipt[],
): NotesSince =>
  notesBetween(written, localSequence, (clipId) => {
    const next = newer.findLast(({ inverse: { beforeSnapshots: before, afterSnapshots: after } }) => {
      return before.clips[clipId]?.ravoscript !== after.clips[clipId]?.ravoscript;
    });
    return next?.localSequence ?? Number.POSITIVE_INFINITY;
  });

const stage = (
  snapshot: EngineProjectSnapshot,
  receipt: ResolvedReceipt,
  cuts: readonly LoggedCut[],
  mode: AgentRevertMode,
  now: number,
) => {
  const known = mode === "force" ? withCutClipsGone(snapshot, receipt, cuts) : receipt;
  return stageReceiptInverse(snapshot, withPiecesAlong(snapshot, known, cuts), mode, now);
};

/** What is left to do in the pieces that the clips of a mutation were cut into since, once its inverse is applied. */
const finishPieces = (
  staged: EngineProjectSnapshot,
  receipt: ResolvedReceipt,
  cuts: readonly LoggedCut[],
  overwritten: readonly GuardedInverseConflict[],
  { pieces }: Pick<Room, "pieces">,
): readonly ProjectOperation[] => [
  ...takeBackInPieces(staged, receipt, cuts),
  ...deletionsOf(findPiecesOfNewClips(staged, receipt, cuts, overwritten)),
  ...joinCutClips(staged, receipt, cuts, pieces),
];

const clipReference = ({ id }: Pick<ClipRecord, "id">) => ({ entityType: "clip", entityId: id }) as const;

interface Room {
  readonly snapshot: EngineProjectSnapshot;
  readonly operations: readonly ProjectOperation[];
  readonly pieces: readonly GuardedInverseConflict[];
}

/**
 * For taking back the first of the mutations, the newest. Where clips can't be as they were beside what has come there
 * since, not even by force, these go: the parts that were cut off them, or off what any of all mutations had made longer, and
 * what the other ones have made.
 */
function makeRoom(
  snapshot: EngineProjectSnapshot,
  [resolved, ...older]: readonly ResolvedReceipt[],
  all: readonly ResolvedReceipt[],
  cuts: readonly LoggedCut[],
  now: number,
): Room {
  const made = placesClips(resolved!.inverse) ? older.flatMap(({ inverse }) => newClipIds(inverse)) : [];
  const inPlace = findPiecesInPlace(snapshot, resolved!, cuts, all);
  const pieces = [...new Set([...inPlace, ...selectById(snapshot.clips, made)])];
  const operations = deletionsOf(pieces);
  const asItIs = { snapshot, operations: [], pieces: [] };
  if (pieces.length === 0) return asItIs;
  try {
    stage(snapshot, resolved!, cuts, "force", now);
    return asItIs;
  } catch (error) {
    if (!operationRefusal(error)) throw error;
  }
  return {
    snapshot: applyProjectOperations(snapshot, operations).snapshot,
    operations,
    pieces: pieces.map(clipReference),
  };
}

function placesClips({ beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse): boolean {
  return Object.values(before.clips).some((clip) => {
    const later = after.clips[clip.id];
    return (
      clip.trackId !== later?.trackId || clip.startBeat !== later.startBeat || clip.lengthBeats !== later.lengthBeats
    );
  });
}

/** What of others' later edits goes when the mutations are taken back by force, as far as they can be. */
function findOverwritten(
  live: EngineProjectSnapshot,
  receipts: readonly ResolvedReceipt[],
  all: readonly ResolvedReceipt[],
  cuts: readonly LoggedCut[],
  now: number,
): readonly GuardedInverseConflict[] {
  const overwritten: GuardedInverseConflict[] = [];
  let snapshot = live;
  for (const [index, receipt] of receipts.entries()) {
    try {
      const room = makeRoom(snapshot, receipts.slice(index), all, cuts, now);
      const staged = stage(room.snapshot, receipt, cuts, "force", now);
      if (staged.status === "conflict") break;
      overwritten.push(...room.pieces, ...staged.overwritten);
      // What stayed would be in the way of the next one, whose losses would go untold.
      const inPieces = finishPieces(staged.snapshot, receipt, cuts, overwritten, room);
      snapshot = inPieces.length > 0 ? applyProjectOperations(staged.snapshot, inPieces).snapshot : staged.snapshot;
    } catch (error) {
      if (operationRefusal(error)) break;
      throw error;
    }
  }
  return overwritten;
}

/** The clips that hold what the user has sung or played when the agent asked for it. */
const findTakes = (receipts: readonly ResolvedReceipt[], { clips }: EngineProjectSnapshot) =>
  receipts.flatMap(({ reference, inverse, isRecording }) => {
    const { beforeSnapshots: before, afterSnapshots: after } = inverse;
    const present = isRecording ? selectById(clips, Object.keys(after.clips)) : [];
    return present
      .filter(({ id, ravoscript }) => ravoscript !== before.clips[id]?.ravoscript)
      .map((clip) => ({ reference, clip: { ...clipReference(clip), isRecorded: true } as const }));
  });

/** What the user is asked about: what would be lost, what is gone for good already, and what comes back. */
function affectedBy(
  projectId: string,
  receipts: readonly ResolvedReceipt[],
  live: EngineProjectSnapshot,
  lost: readonly GuardedInverseConflict[],
  cuts: readonly LoggedCut[],
): readonly RevertedEntity[] {
  const byReference = (entities: readonly RevertedEntity[]) =>
    new Map(entities.map((entity) => [entityReference(entity), entity]));
  const goneEntities = findGoneEntities(receipts, live);
  const gone = byReference(goneEntities.map(({ entity }) => entity));
  const made = new Set(receipts.flatMap(({ inverse }) => newClipIds(inverse)));
  // What the changes had cut off a clip, and was deleted since, is heard again once that is whole again.
  const wholes = new Map(
    goneEntities.flatMap(({ entity, isOwn }) => {
      if (!isOwn || entity.deletedName === undefined || !made.has(entity.entityId)) return [];
      const sources = [...withSourcesIn([entity.entityId], cuts).difference(made)].map((id) => clipReference({ id }));
      const whole = sources.find((source) => isIn(live, source) || gone.has(entityReference(source)));
      return whole ? [[entityReference(entity), whole] as const] : [];
    }),
  );
  const goingWithTracks = findEntitiesGoingWithTracks(receipts, live);
  const going = byReference(goingWithTracks.map(({ entity }) => entity));
  const takes = byReference(findTakes(receipts, live).map(({ clip }) => clip));
  const owners = goingWithTracks.map(({ trackId }): RevertedEntity => ({ entityType: "track", entityId: trackId }));
  // What the changes had made and deleted themselves is nobody's loss.
  const listed = byReference([...lost, ...owners, ...wholes.values()].filter((entity) => isIn(live, entity)));
  const touched = byReference(entitiesOf(projectId, ...receipts.map(({ receipt }) => receipt)));
  const references = new Set([...touched.keys(), ...listed.keys(), ...going.keys()]).difference(wholes);
  return [...references].flatMap(
    (reference) => going.get(reference) ?? gone.get(reference) ?? takes.get(reference) ?? listed.get(reference) ?? [],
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

const AUTOMATED_SINCE =
  "An effect or instrument that would go is automated since. Delete that automation, or undo the turn that made it, then try again.";

function refusalsRejected<Result>(body: () => Result): Result {
  try {
    return body();
  } catch (error) {
    const refusal = operationRefusal(error);
    if (!refusal) throw error;
    // The engine's own words are for whoever writes operations.
    const isAutomated = refusal.message.includes("would orphan automation lane");
    throw new AgentRevertRejectedError(isAutomated ? AUTOMATED_SINCE : refusal.message, { cause: error });
  }
}
