import { randomUUID } from "node:crypto";
import { type LocalProjectOperation, notesWrittenBy } from "@corvane/agent";
import {
  applyWithFreeNames,
  buildTrackBesideOps,
  type ClipRecord,
  clipsOverlap,
  createdIds,
  type EngineProjectSnapshot,
  exists,
  findClip,
  findTrack,
  firstAvailableDisplayName,
  isDeletion,
  locallyCreatedIds,
  type OperationOf,
  type ProjectOperation,
  recreateMissingOps,
  type TrackRecord,
  targetsOf,
  trackNames,
  withoutMissingTargets,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import type { WaitingEntry } from "./carriedNotes.ts";
import { deletedIds } from "./keptWork.ts";

/** New tracks, by the id of the one that each stands in for. */
export type OwnTracks = ReadonlyMap<string, string>;

/**
 * An entry's operations with their new clips on tracks of their own, each like the one that the clip was made for: others
 * have taken the place there. Null when they make no clip on a track that is there, or that the user sees (`shown`) since
 * a waiting entry makes it, or that the clip has left since. `waiting` are all that are to be applied, and `reached` is the
 * project as the entry finds it. `known` are the tracks that entries before it got: it goes there as well where it has room,
 * or a day of work would lie on dozens of tracks. New ones are added to them.
 */
export function onTracksOfTheirOwn(
  entry: LocalProjectOperation,
  present: EngineProjectSnapshot,
  shown: EngineProjectSnapshot,
  waiting: readonly ProjectOperation[],
  reached: EngineProjectSnapshot,
  known: OwnTracks[],
): readonly ProjectOperation[] | null {
  const ops = withCopiesAsNewClips(entry);
  const divisions = opsDividingClips(entry, waiting);
  const room = opsMakingRoom(entry).union(divisions);
  // A take that was undone needs no track: its deletion may not apply any more, and then it would be back.
  const deleted = deletedIds(waiting);
  const isTakenBack = (op: ProjectOperation) =>
    op.type === "clip.create" && deleted.has(op.clip.id) && !findClip(shown, op.clip.id);
  const rest = ops.filter((op) => !isTakenBack(op));
  // What was cut for it stays cut, as it does where the take was only deleted.
  if (rest.every((op) => room.has(op))) return rest.length > 0 && rest.length < ops.length ? rest : null;
  const made = locallyCreatedIds([...waiting, ...ops]);
  const trackOf = ({ clip }: OperationOf<"clip.create">) =>
    findTrack(present, clip.trackId) ??
    findTrack(shown, clip.trackId) ??
    (clip.id && findClip(shown, clip.id) ? findTrack(reached, clip.trackId) : undefined);
  // Where the new clip was to replace others, these may be gone already.
  const possible = ops.filter(
    (op) =>
      !divisions.has(op) &&
      (!room.has(op) || targetsOf(op).every((target) => made.has(target.id) || exists(present, target))),
  );
  const displaced = new Map<ProjectOperation, TrackRecord>(
    possible.flatMap((op) => {
      const track = op.type === "clip.create" && trackOf(op);
      return track ? [[op, track] as const] : [];
    }),
  );
  if (displaced.size === 0) return null;
  for (const [index, tracks] of [...known, new Map<string, string>()].entries()) {
    const { created, own } = withOwnTracks(tracks, [...displaced.values()], { reached, shown, waiting });
    const moved = possible.map((op): ProjectOperation => {
      const trackId = own.get(displaced.get(op)?.id ?? "");
      return trackId && op.type === "clip.create" ? { ...op, clip: { ...op.clip, trackId } } : op;
    });
    const placed = [...created, ...moved];
    const isFull = [...refusedOps({ ...entry, ops: placed }, reached)].some(({ type }) => type === "clip.create");
    if (index < known.length && isFull) continue;
    known[index] = own;
    return placed;
  }
  return null;
}

interface TrackSurroundings {
  readonly reached: EngineProjectSnapshot;
  readonly shown: EngineProjectSnapshot;
  readonly waiting: readonly ProjectOperation[];
}

/** Makes those that are missing, each like the one that it stands in for, as the user has heard that. */
function withOwnTracks(
  tracks: OwnTracks,
  originals: readonly TrackRecord[],
  { reached, shown, waiting }: TrackSurroundings,
) {
  const own = new Map(tracks);
  const names = trackNames(reached);
  const created = originals.flatMap((track) => {
    if (own.has(track.id)) return [];
    const id = randomUUID();
    own.set(track.id, id);
    const ownName = nameGivenBy(waiting, track.id) ?? track.name;
    const name = firstAvailableDisplayName(ownName, [...names, ownName]);
    names.push(name);
    return buildTrackBesideOps(track, { id, name }, shown);
  });
  return { created, own };
}

/** What others have called the track is no longer its name once the operations are applied. */
const nameGivenBy = (operations: readonly ProjectOperation[], trackId: string): string | undefined =>
  operations
    .flatMap((op) => (op.type === "track.update" && op.trackId === trackId ? (op.updates.name ?? []) : []))
    .at(-1);

/** A copy that has no room can hold notes that its original hasn't got, and so can a piece in which the entry writes. */
function withCopiesAsNewClips({ ops, metadata }: WaitingEntry): readonly ProjectOperation[] {
  const written = new Set(ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? []));
  const remade = new Set<string>();
  const copiedId = (op: ProjectOperation): string | undefined => {
    if (op.type === "clip.duplicate") return op.newClipId;
    const isNew = op.type === "clip.split" && (written.has(op.createdClipId) || remade.has(op.clipId));
    return isNew ? op.createdClipId : undefined;
  };
  const receipt = ops.some(copiedId) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const held = { tracks: [], clips: Object.values(receipt.revert.afterSnapshots.clips) };
  return ops.flatMap((op) => {
    const id = copiedId(op);
    const made = id ? recreateMissingOps(held, { tracks: [], clips: [id], automationLanes: [] }) : [];
    // It is made as the entry has left it: a later place of it would be the one that is taken.
    const isDone = targetsOf(op).some((target) => remade.has(target.id));
    if (id && (made.length > 0 || isDone)) {
      // The clip ends where it was cut all the same, or the piece would be there twice.
      const cut = op.type === "clip.split" && !isDone ? [op, deletionOf(id)] : [];
      remade.add(id);
      return [...cut, ...made];
    }
    return isDone && createdIds(op).length === 0 ? [] : [op];
  });
}

const deletionOf = (clipId: string): ProjectOperation => ({ type: "clip.delete", clipId });

interface EntryPart {
  readonly ops: readonly ProjectOperation[];
  /** What the user has to hear of. */
  readonly lost: readonly ProjectOperation[];
}

/**
 * What applies of an entry whose new clips all have room, or of one without new clips that only lacks what is gone. Null of
 * any other: half an edit may be worse than nothing.
 */
export function partThatApplies(entry: LocalProjectOperation, reached: EngineProjectSnapshot): EntryPart | null {
  const { ops } = entry;
  const refused = refusedOps(entry, reached);
  const makesClip = ({ type }: ProjectOperation) => type === "clip.create" || type === "clip.duplicate";
  if (refused.size === 0 || [...refused].some(makesClip)) return null;
  const possible = new Set(withoutMissingTargets(reached, ops));
  if (!ops.some(makesClip) && !refused.isDisjointFrom(possible)) return null;
  const room = opsMakingRoom(entry);
  const done = new Set(ops.filter((op) => isDeletion(op) && !possible.has(op)));
  const lost = refused.difference(room).difference(done);
  // What was to be deleted may have been meant to go on in what is lost.
  const deletions = lost.size > 0 ? ops.filter((op) => deletedIds([op]).size > 0 && !room.has(op)) : [];
  const gone = refused.union(new Set(deletions));
  const rest = ops.filter((op) => !gone.has(op));
  return rest.length > 0 ? { ops: rest, lost: [...gone.difference(room).difference(done)] } : null;
}

/** The new tracks of an entry that can't be applied, as far as other waiting ones put something on them. */
export function tracksForOthers(
  { ops }: WaitingEntry,
  others: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  const used = new Set(others.flatMap(targetsOf).map(({ id }) => id));
  return ops.filter((op) => op.type === "track.create" && op.track.id !== undefined && used.has(op.track.id));
}

function refusedOps({ ops, operationTime }: LocalProjectOperation, reached: EngineProjectSnapshot) {
  let snapshot = reached;
  const refused = ops.filter((op) => {
    try {
      const apply = (present: EngineProjectSnapshot, operations: readonly ProjectOperation[]) =>
        applyOpsToSnapshot(present, operations, operationTime, "latest");
      snapshot = applyWithFreeNames(snapshot, [op], apply).snapshot;
      return false;
    } catch {
      return true;
    }
  });
  return new Set(refused);
}

/**
 * The operations that divide a clip so that a new one has room in its middle. Without that, the clip goes on as others have
 * left it, and its end would be there twice, unless `waiting` ones have done something with it since.
 */
function opsDividingClips(entry: WaitingEntry, waiting: readonly ProjectOperation[]): ReadonlySet<ProjectOperation> {
  const { ops, metadata } = entry;
  const receipt = readLocalMutationReceipt(metadata);
  if (!receipt) return new Set();
  const [before, after] = [receipt.revert.beforeSnapshots.clips, receipt.revert.afterSnapshots.clips];
  const used = new Set(waiting.flatMap(targetsOf).map(({ id }) => id));
  // One that comes back with the entry goes along, as does one that only waits here, and has to leave that room there.
  const own = new Set([...ops, ...waiting].flatMap(createdIds));
  const cuts = [...opsMakingRoom(entry)].filter((op) => op.type === "clip.update");
  const divided = ops.flatMap((op) => {
    const end = op.type === "clip.create" && !used.has(op.clip.id) && after[op.clip.id];
    const clip = end && Object.values(before).find((each) => !own.has(each.id) && isEndOf(end, each, after[each.id]));
    return clip ? [op, ...cuts.filter(({ clipId }) => clipId === clip.id)] : [];
  });
  return new Set(divided);
}

/** Whether it plays the end of what the clip was, of which the front is left. */
export function isEndOf(end: ClipRecord, clip: ClipRecord, front: ClipRecord | undefined): boolean {
  const endsAt = ({ startBeat, lengthBeats }: ClipRecord) => startBeat + lengthBeats;
  const beginsAt = ({ startBeat, contentOffsetBeats }: ClipRecord) => startBeat - contentOffsetBeats;
  if (front?.trackId !== end.trackId || front.startBeat !== clip.startBeat || endsAt(front) > end.startBeat)
    return false;
  if (Math.abs(endsAt(end) - endsAt(clip)) > 1e-6) return false;
  if (clip.asset) return clip.asset.assetId === end.asset?.assetId;
  return clip.ravoscript === end.ravoscript && beginsAt(clip) === beginsAt(end);
}

/** The operations that cut or delete what lay in the place of the entry's new clips. */
export function opsMakingRoom({ ops, metadata }: WaitingEntry): ReadonlySet<ProjectOperation> {
  const receipt = readLocalMutationReceipt(metadata);
  if (!receipt) return new Set();
  const [before, after] = [receipt.revert.beforeSnapshots.clips, receipt.revert.afterSnapshots.clips];
  const added = Object.values(after).filter(({ id }) => !Object.hasOwn(before, id));
  const made = new Set(ops.flatMap(createdIds));
  const makesRoom = (op: ProjectOperation) => {
    // A piece that others have cut off as well gives way to the entry's own.
    if (op.type === "clip.delete" && !before[op.clipId] && !made.has(op.clipId)) return true;
    const isCut = op.type === "clip.update" && op.patch.lengthBeats !== undefined && op.patch.ravoscript === undefined;
    const clip = isCut || op.type === "clip.delete" ? before[op.clipId] : undefined;
    if (!clip) return false;
    const isInItsPlace = ({ trackId, startBeat, lengthBeats }: ClipRecord) =>
      trackId === clip.trackId && clipsOverlap(startBeat, lengthBeats, clip.startBeat, clip.lengthBeats);
    // One that was moved away is no remainder.
    const rest = after[clip.id];
    return added.some(isInItsPlace) && (!rest || isInItsPlace(rest));
  };
  return new Set(ops.filter(makesRoom));
}
