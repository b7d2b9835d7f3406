import { normalizeHistoryMeter, type OperationMetadata, reencodeNotes, type SavedEntity } from "@corvane/agent";
import {
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findAutomationLane,
  findClip,
  findTrack,
  isDeletion,
  type ProjectOperation,
  type TrackRecord,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { isUndo, takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { FOUND_CLIPS_METADATA_KEY, type FoundClips, readNotesMade, type WaitingEntry } from "./carriedNotes.ts";
import { cutsOn, showSamePart, withSources } from "./cutPieces.ts";
import { leaveTrack } from "./idleOperation.ts";
import { hasNewPoints, keepAutomationOfOthers, mustKeepAutomation, type WithKeptAutomation } from "./keptAutomation.ts";
import { hasNewSample } from "./newSample.ts";
import { linesOf, shownLines } from "./noteLines.ts";

interface WithKeptWork extends WithKeptAutomation {
  readonly tracks: readonly SavedEntity[];
  readonly clips: readonly SavedEntity[];
}

export const deletionsOf = (clips: readonly ClipRecord[]): readonly ProjectOperation[] =>
  clips.map(({ id }) => ({ type: "clip.delete", clipId: id }));

/**
 * Somebody deletes a clip while another person writes in it, or a track while another person records on it or puts a sample
 * of their own into its instrument. Whoever deleted it never saw that work: only what they saw goes, and the rest stays for the others.
 * A clip that others have cut since, into itself and `piecesOf` it, goes or stays as a whole.
 */
export function keepWorkOfOthers(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly ClipRecord[] = () => [],
): WithKeptWork {
  const receipt = ops.some(isDeletion) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { ops, tracks: [], clips: [], lanes: [], effects: [] };
  const deleted = new Set(receipt.deletedClipIds);
  const seen = deleted.union(new Set(receipt.affectedClipIds));
  const hasNewNotes = newNotesSince(live, ops, metadata, deleted);
  const isWorkedIn = (clip: ClipRecord) => [clip, ...piecesOf(clip.id)].some(hasNewNotes);
  // What is made anew at once was never to go.
  const replaced = new Set(ops.flatMap(createdIds));
  const [tracks, clips]: SavedEntity[][] = [[], []];
  const automation = keepAutomationOfOthers(live, ops, receipt.revert);
  const cuts = cutsOn(live);
  const kept = automation.ops.flatMap((op): readonly ProjectOperation[] => {
    const cut = op.type === "clip.split" && cuts.find(op.clipId);
    if (cut) cuts.cut(cut, op);
    if (deletesClip(op)) {
      const clip = replaced.has(op.clipId) ? undefined : cuts.find(op.clipId);
      if (!clip) return [op];
      if (!isWorkedIn(clip)) return [op, ...deletionsOf(piecesOf(clip.id))];
      clips!.push({ id: clip.id, name: clip.name });
      return withoutUndoneNotes(live, clip, metadata);
    }
    const track = deletesTrack(op) && findTrack(live, op.trackId);
    if (!track) return [op];
    const present = live.clips.filter(({ trackId }) => trackId === track.id);
    const isAutomated = live.automationLanes?.some(
      (lane) => lane.trackId === track.id && hasNewPoints(lane, receipt.revert),
    );
    const earlier = receipt.revert.beforeSnapshots.tracks[track.id];
    const isFilled = earlier !== undefined && hasNewSample(earlier, track);
    const pieces = [...deleted].flatMap((id) => piecesOf(id));
    const known = new Set([...seen, ...pieces.map(({ id }) => id)]);
    if (!isAutomated && !isFilled && present.every((clip) => known.has(clip.id) && !hasNewNotes(clip))) return [op];
    tracks!.push({ id: track.id, name: track.name });
    // Automation is of no use without what it moves.
    if (isAutomated) return [leaveTrack(track.id)];
    const gone = present.filter((clip) => deleted.has(clip.id) && !isWorkedIn(clip));
    return gone.length > 0 ? deletionsOf(gone.flatMap((clip) => [clip, ...piecesOf(clip.id)])) : [leaveTrack(track.id)];
  });
  const rest = kept.length > 0 ? kept : ops.slice(0, 1).map((op) => leaveAsItIs(live, op));
  return { ...automation, ops: rest, tracks: tracks!, clips: clips! };
}

/**
 * An undo has to leave a piece in which others have written. What was written there along with the cut goes all the same: all
 * else of it is in the clip that is whole again.
 */
function withoutUndoneNotes(
  live: EngineProjectSnapshot,
  { id, ravoscript }: ClipRecord,
  metadata: OperationMetadata | undefined,
): readonly ProjectOperation[] {
  const made = isUndo(metadata) ? readNotesMade(metadata) : undefined;
  const piece = made?.before[id];
  if (!piece || made?.meter.before !== normalizeHistoryMeter(live.project.timeSignature)) return [];
  const endOf = ({ contentOffsetBeats, lengthBeats }: ClipRecord) => contentOffsetBeats + lengthBeats;
  const isWhole = (clip: ClipRecord) => {
    const cut = made.before[clip.id];
    return cut && endOf(cut) <= piece.contentOffsetBeats && endOf(clip) >= endOf(piece);
  };
  const left = Object.values(made.after);
  const staying = new Set(left.flatMap((clip) => linesOf(clip.ravoscript)));
  const undone = linesOf(piece.ravoscript).filter((line) => !staying.has(line));
  if (undone.length === 0 || !left.some(isWhole)) return [];
  const rest = linesOf(ravoscript).filter((line) => !undone.includes(line));
  return [{ type: "clip.update", clipId: id, patch: { ravoscript: rest.join("\n") } }];
}

/** An entry that has nothing left to do still has to do something: the service takes no empty one. */
function leaveAsItIs(live: EngineProjectSnapshot, op: ProjectOperation): ProjectOperation {
  if (op.type === "automation.lane.delete") {
    const { enabled = true } = findAutomationLane(live, op.laneId)!;
    return { type: "automation.lane.setEnabled", laneId: op.laneId, enabled };
  }
  return leaveTrack(deletesClip(op) ? findClip(live, op.clipId)!.trackId : (op as { trackId: string }).trackId);
}

/**
 * Whether a clip that the entry deletes has notes which nobody on this device had seen then. Those of a piece that only
 * another one shows stay with that.
 */
function newNotesSince(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  deleted: ReadonlySet<string>,
) {
  const made = readNotesMade(metadata);
  const found = metadata?.[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  // A piece that the entry has cut off and deleted at once had the notes of its clip.
  const allSeen =
    made &&
    Object.values(made.before)
      .map(({ ravoscript }) => reencodeNotes(ravoscript, made.meter.before, found?.meter ?? meter))
      .join("\n");
  const lengths = new Map(
    ops.flatMap((op) =>
      op.type === "clip.update" && op.patch.lengthBeats ? [[op.clipId, op.patch.lengthBeats] as const] : [],
    ),
  );
  return (clip: ClipRecord): boolean => {
    const { id, ravoscript } = clip;
    // One of others that gave way to the entry's own was there only later.
    const earlier = made?.before[id];
    const { clips, meter: seenMeter } = earlier
      ? { clips: made!.before, meter: made!.meter.before }
      : (found ?? { clips: {}, meter });
    const seen = clips[id]?.ravoscript ?? allSeen;
    const isLonger = earlier !== undefined && !showSamePart(earlier, clip);
    if (seen === undefined || (seen === ravoscript && !isLonger)) return false;
    // What was cut off it is back since others have undone that.
    const text = reencodeNotes(seen, seenMeter, meter);
    const had = new Set(linesOf(text));
    const heard = isLonger ? new Set(shownLines({ ...earlier, ravoscript: text }, meter)) : had;
    const shown = new Set(shownLines(clip, meter));
    const unseen = linesOf(ravoscript).filter((line) => !(shown.has(line) ? heard : had).has(line));
    if (unseen.length === 0) return false;
    const rest = live.clips.filter((each) => each.id !== id && !deleted.has(each.id));
    /** A clip that the entry makes longer again shows them itself, up to where others have moved its end. */
    const isShownIn = (line: string) => (each: ClipRecord) => {
      const own = made?.after[each.id];
      if (!own) return false;
      const lengthBeats = lengths.get(each.id) ?? own.lengthBeats;
      return shownLines({ ...own, lengthBeats, ravoscript: each.ravoscript }, meter).includes(line);
    };
    return unseen.some((line) => {
      const staying = rest.filter((each) => linesOf(each.ravoscript).includes(line));
      return shown.has(line) ? !staying.some(isShownIn(line)) : staying.length === 0;
    });
  };
}

/** Whether others have put something into what the waiting operations delete. */
export function mustKeepWork(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  if (mustKeepAutomation(before, after, operations)) return true;
  const deleted = deletedIds(operations);
  if (deleted.size === 0) return false;
  const isFilled = (track: TrackRecord) => {
    const earlier = deleted.has(track.id) && findTrack(before, track.id);
    return earlier && earlier !== track && hasNewSample(earlier, track);
  };
  if (after.tracks.some(isFilled)) return true;
  const known = new Map(before.clips.map((clip) => [clip.id, clip]));
  // Also what was put on a track first that was deleted then.
  const touched = operations.flatMap((op) => {
    const ids = targetsOf(op).map(({ id }) => id);
    return ids.some((id) => deleted.has(id)) ? ids : [];
  });
  const going = withSources(touched, operations);
  return after.clips.some((clip) => {
    const earlier = known.get(clip.id);
    if (earlier === clip || !(going.has(clip.id) || deleted.has(clip.trackId))) return false;
    return earlier?.trackId !== clip.trackId || earlier.ravoscript !== clip.ravoscript || !showSamePart(earlier, clip);
  });
}

/**
 * Whether an undo, also of the agent's work, takes a clip away with the operation, and nothing of it was to go on in another one
 * that is missing in the `present` project, or in any when that isn't given.
 */
export function takesClipBack(
  { metadata }: WaitingEntry,
  op: ProjectOperation,
  present?: EngineProjectSnapshot,
): boolean {
  const receipt = deletesClip(op) && takesWorkBack(metadata) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt || !deletesClip(op)) return false;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const clip = beforeSnapshots.clips[op.clipId];
  if (!clip) return false;
  const notes = new Set(linesOf(clip.ravoscript));
  const others = Object.values(afterSnapshots.clips).filter(({ id }) => !present || !findClip(present, id));
  return !others.some(({ asset, ravoscript }) =>
    clip.asset ? asset?.assetId === clip.asset.assetId : linesOf(ravoscript).some((line) => notes.has(line)),
  );
}

/** The tracks, clips and lanes that the operations delete. */
export function deletedIds(operations: readonly ProjectOperation[]): ReadonlySet<string> {
  return new Set(
    operations.flatMap((op) => {
      if (op.type === "automation.lane.delete") return op.laneId;
      return deletesTrack(op) ? op.trackId : deletesClip(op) ? op.clipId : [];
    }),
  );
}

function deletesTrack(op: ProjectOperation): op is Extract<ProjectOperation, { type: "track.delete" }> {
  return op.type === "track.delete";
}

function deletesClip(op: ProjectOperation): op is Extract<ProjectOperation, { type: "clip.delete" }> {
  return op.type === "clip.delete";
}
