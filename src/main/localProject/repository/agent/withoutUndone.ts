import { historyMeterOf, isRevertible, normalizeHistoryMeter, planInverseOn, reencodeNotes } from "@corvane/agent";
import {
  affectedEntityIds,
  applyProjectOperations,
  buildGuardedProjectInverse,
  type ClipRecord,
  computeWorkingSnapshotChange,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  indexById,
  operationRefusal,
  selectById,
  valuesEqual,
} from "@corvane/project-ops";
import { type TakenBack, wasThereAt } from "./committedAgentChanges.ts";
import type { MovedSounds } from "./movedSounds.ts";
import { type LoggedCut, takeBackInPieces, withPiecesAlong } from "./notesInPieces.ts";
import { type LoggedNotes, logWithout, notesBetween } from "./notesSince.ts";
import type { RevertibleReceipt } from "./stagedInverse.ts";
import { meet, together, workOf } from "./touchedWork.ts";

/** A change with its place in the operation log. */
export interface LoggedReceipt extends RevertibleReceipt {
  readonly localSequence: number;
  /** What became of the recordings of which it has set the sound, where that is known. */
  readonly soundsSince?: MovedSounds;
}

/** A change that was taken back. */
export interface UndoneReceipt extends LoggedReceipt, TakenBack {}

/**
 * What changes come to where others that lay under them have been taken back since. What such a change had found was in part
 * the work of those, and would come back with it. The undone ones are given in the order in which they were taken back.
 */
export function withoutUndone(
  undone: readonly UndoneReceipt[],
  live: EngineProjectSnapshot,
  cuts: readonly LoggedCut[] = [],
  { read, known }: NotesInTurn = { read: () => [], known: [] },
): Without {
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  const changes: UndoneReceipt[] = [];
  const changeAt = (index: number): UndoneReceipt => (changes[index] ??= carry(undone[index]!, index));
  const notesWithoutFirst = (count: number): readonly LoggedNotes[] =>
    (known[count] ??= count > 0 ? logWithout(notesWithoutFirst(count - 1), changeAt(count - 1), meter) : read());
  function carry<Receipt extends LoggedReceipt>(receipt: Receipt, count: number): Receipt {
    return undone.slice(0, count).reduce<Receipt>((own, each, index) => {
      const liesUnder = each.localSequence < own.localSequence && wasThereAt(own.localSequence, each);
      if (!liesUnder || !meet(workOf(own), workOf(each))) return own;
      const notesSince = notesBetween(notesWithoutFirst(index), each.localSequence, () => own.localSequence);
      const earlierCuts = cuts.filter(({ localSequence }) => localSequence < own.localSequence);
      const under = { ...changeAt(index), notesSince };
      return withDeletedPartsAlong(withoutOne(own, under, live, earlierCuts), under, live, earlierCuts);
    }, receipt);
  }
  return { change: (receipt) => carry(receipt, undone.length), notes: () => notesWithoutFirst(undone.length) };
}

/** The parts that the change has deleted come back where the undone one has left the rest of their clip, and sound like that. */
function withDeletedPartsAlong<Receipt extends LoggedReceipt>(
  receipt: Receipt,
  undone: LoggedReceipt,
  live: EngineProjectSnapshot,
  cuts: readonly LoggedCut[],
): Receipt {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.inverse;
  const known = undone.inverse.afterSnapshots.clips;
  const deleted = Object.values(before.clips).filter(({ id }) => !after.clips[id] && !known[id]);
  if (deleted.length === 0 || cuts.length === 0) return receipt;
  const there = { ...live, clips: [...live.clips, ...deleted] };
  const { clips: followed } = withPiecesAlong(there, undone, cuts).inverse.beforeSnapshots;
  const ids = deleted.map(({ id }) => id);
  return withClipsFound(receipt, selectById(Object.values(followed), ids));
}

/** The change as if it had found clips in another place, or with another sound. */
export function withClipsFound<Receipt extends LoggedReceipt>(receipt: Receipt, clips: readonly ClipRecord[]): Receipt {
  const { inverse } = receipt;
  const { beforeSnapshots: before } = inverse;
  const found = indexById(clips.filter((clip) => !valuesEqual(clip, before.clips[clip.id])));
  if (found.size === 0) return receipt;
  const inverseOps = inverse.inverseOps.map((op) => {
    const id = op.type === "clip.create" ? op.clip.id : op.type === "clip.update" ? op.clipId : undefined;
    const part = found.get(id ?? "");
    if (!part) return op;
    const { trackId, startBeat, lengthBeats, audioState } = part;
    const place = { trackId, startBeat, lengthBeats, ...(audioState && { audioState }) };
    if (op.type === "clip.create") return { ...op, clip: { ...op.clip, ...place } };
    return op.type === "clip.update" ? { ...op, patch: { ...op.patch, ...place } } : op;
  });
  const beforeSnapshots = { ...before, clips: { ...before.clips, ...Object.fromEntries(found) } };
  return { ...receipt, inverse: { ...inverse, inverseOps, beforeSnapshots } };
}

/** What was written in clips. It takes a while to read, and is seldom needed. */
export interface NotesInTurn {
  readonly read: () => readonly LoggedNotes[];
  /** What it was, and what it would be without the first of the undone changes, the first two, and so on. */
  readonly known: (readonly LoggedNotes[])[];
}

interface Without {
  readonly change: <Receipt extends LoggedReceipt>(receipt: Receipt) => Receipt;
  readonly notes: () => readonly LoggedNotes[];
}

function withoutOne<Receipt extends LoggedReceipt>(
  receipt: Receipt,
  undone: LoggedReceipt,
  live: EngineProjectSnapshot,
  cuts: readonly LoggedCut[],
): Receipt {
  if (![receipt, undone].every(({ inverse }) => isRevertible(inverse))) return receipt;
  if (isOnDeletedTrack(receipt, undone)) return receipt;
  const now = new Date().toISOString();
  const without = (side: "beforeSnapshots" | "afterSnapshots") => {
    const options = { meter: undone.meter, now: () => now, mayLeaveRest: true, notesSince: undone.notesSince };
    const { snapshot } = planInverseOn(projectAt(side, receipt, undone, live), undone.inverse, options);
    const inPieces = takeBackInPieces(snapshot, undone, cuts);
    return inPieces.length > 0 ? applyProjectOperations(snapshot, inPieces).snapshot : snapshot;
  };
  try {
    const [before, after] = [without("beforeSnapshots"), without("afterSnapshots")];
    const change = computeWorkingSnapshotChange(before, after);
    const inverse = buildGuardedProjectInverse(before, after, affectedEntityIds(change));
    return isRevertible(inverse) ? { ...receipt, inverse, meter: historyMeterOf(before, after) } : receipt;
  } catch (error) {
    if (operationRefusal(error)) return receipt;
    throw error;
  }
}

/** Without a move that was undone first, its clips are on a track that was gone by then. Nothing of its deletion is in them. */
function isOnDeletedTrack({ inverse }: RevertibleReceipt, undone: RevertibleReceipt): boolean {
  const { beforeSnapshots: found, afterSnapshots: left } = undone.inverse;
  const { clips, tracks } = inverse.afterSnapshots;
  return Object.values(clips).some(
    ({ trackId: id }) => Object.hasOwn(found.tracks, id) && !Object.hasOwn({ ...left.tracks, ...tracks }, id),
  );
}

/**
 * As the change had found or left it, with no more clips and automation than the two have touched. What only the undone one had
 * touched is as that had left it: the present project has it taken back already.
 */
function projectAt(
  side: "beforeSnapshots" | "afterSnapshots",
  receipt: RevertibleReceipt,
  undone: RevertibleReceipt,
  live: EngineProjectSnapshot,
): EngineProjectSnapshot {
  const { inverse, meter } = receipt;
  const time = meter && { timeSignature: side === "beforeSnapshots" ? meter.before : meter.after };
  const project = inverse[side].project ?? { ...live.project, ...time };
  const found = undone.inverse.beforeSnapshots;
  const left = withNotesInMeter(undone, normalizeHistoryMeter(project.timeSignature));
  const entitiesOf = <Entity extends { readonly id: string }>(
    pick: (of: EntitySnapshots) => ById<Entity>,
  ): Entity[] => {
    const own = { ...pick(inverse.beforeSnapshots), ...pick(inverse.afterSnapshots) };
    const others = Object.values(pick(left)).filter(({ id }) => !Object.hasOwn(own, id));
    return [...Object.values(pick(inverse[side])), ...others];
  };
  const known = {
    ...inverse.beforeSnapshots.tracks,
    ...inverse.afterSnapshots.tracks,
    ...found.tracks,
    ...left.tracks,
  };
  const work = together([workOf(receipt), workOf(undone)]);
  // Only where tracks come, go or move do those matter that the two haven't touched.
  const others = live.tracks.filter(({ id }) => !Object.hasOwn(known, id) && (work.isOfOrder || work.ids.has(id)));
  const tracks = [...others, ...entitiesOf((of) => of.tracks)].sort((one, other) => one.orderIndex - other.orderIndex);
  const trackIds = new Set<string | null>([null, ...tracks.map(({ id }) => id)]);
  return {
    ...live,
    project,
    tracks,
    clips: entitiesOf((of) => of.clips).filter(({ trackId }) => trackIds.has(trackId)),
    automationLanes: entitiesOf((of) => of.automationLanes).filter(({ trackId }) => trackIds.has(trackId)),
  };
}

/** What the change had left, as it was written once the project had another meter. */
function withNotesInMeter({ inverse, meter }: RevertibleReceipt, present: string): EntitySnapshots {
  const { afterSnapshots: left } = inverse;
  const clips = Object.entries(left.clips).map(([id, clip]) => {
    return [id, { ...clip, ravoscript: reencodeNotes(clip.ravoscript, meter?.after ?? present, present) }];
  });
  return { ...left, clips: Object.fromEntries(clips) };
}

type ById<Entity> = Readonly<Record<string, Entity>>;
