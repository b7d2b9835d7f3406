import {
  mergeNotes,
  normalizeHistoryMeter,
  notesWrittenBy,
  type OperationMetadata,
  type ProjectState,
  reencodeNotes,
} from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  audioWindowLengthBeats,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  recreateMissingOps,
  secondsToAudioBeats,
  sourceWindowEnd,
  splitWindow,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { linesOf, readNotesMade } from "./carriedNotes.ts";
import { leaveTrack } from "./keptWork.ts";

interface Cut {
  readonly op: OperationOf<"clip.split">;
  /** The clip that is cut, or the one of which that is a piece or a copy. */
  readonly sourceId: string;
}

export interface CutOptions {
  readonly policy: "strict" | "latest";
  /** The clips with which waiting entries do something. */
  readonly usedClips: ReadonlySet<string>;
  /** The project as the user saw it until now. */
  readonly former: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot"> | undefined;
  /** The clips that others have made since the entry was. No other one can be a piece that they have cut off. */
  readonly laterClips: ReadonlySet<string>;
}

/**
 * A clip that others have moved since is cut at the same notes or sounds, unless the entry has placed it itself. Where they
 * have cut it before those, that is a cut in their piece.
 */
export function withMovedCuts(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  { policy, usedClips, ...others }: CutOptions,
): readonly ProjectOperation[] {
  const receipt = ops.some(isSplit) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tempo } = live.project;
  const cuts = listCuts(ops);
  const known = cuts.flatMap((cut) => {
    const position = positionOf(cut.op, ops, receipt.revert.afterSnapshots.clips, tempo);
    return position === undefined ? [] : { ...cut, position };
  });
  return ops.flatMap((op): readonly ProjectOperation[] => {
    const cut = cuts.find((each) => each.op === op);
    const clip = cut && findClip(live, cut.sourceId);
    // Where nothing is left of a piece, the others of the clip say where it was cut.
    const nearest = known.find((each) => each.op === op) ?? known.find(({ sourceId }) => sourceId === cut?.sourceId);
    if (!cut || !clip || !nearest) return [op];
    const position = nearest.position + cut.op.splitBeat - nearest.op.splitBeat;
    const isWhole = cut.op.clipId === cut.sourceId && policy === "latest";
    const piece = isWhole ? pieceAt(live, clip, position, others) : clip;
    const splitBeat = originOf(piece, tempo) + position;
    const { createdClipId } = cut.op;
    const own = receipt.revert.afterSnapshots.clips[createdClipId];
    const isWrittenIn = piece !== clip && ops.some((each) => notesWrittenBy(each)?.clipId === createdClipId);
    const mayLackNotes = piece !== clip && own && !isWrittenIn;
    const ravoscript = mayLackNotes
      ? withWaitingNotes(live, piece, own, metadata, others.former, clip.id)
      : piece.ravoscript;
    const notes: ProjectOperation[] =
      ravoscript === piece.ravoscript ? [] : [{ type: "clip.content.replace", clipId: createdClipId, ravoscript }];
    if (piece !== clip && splitBeat - piece.startBeat < AUDIO_CLIP_BEAT_EPSILON) {
      const before = receipt.revert.beforeSnapshots.clips[clip.id];
      if (!before || !isCutAlike(before, position, piece, tempo)) return [op];
      // Nothing is left to do, unless the user has gone on with the piece.
      const isUsed = usedClips.has(createdClipId);
      if (notes.length === 0 && !isUsed) return [leaveTrack(piece.trackId)];
      // What others have written in their piece since is theirs, and what they had written before goes along with it.
      const isAsCut = !isUsed || ravoscript === clip.ravoscript;
      return isAsCut && (!isWrittenIn || piece.ravoscript === before.ravoscript)
        ? [...takeOver(piece, cut.op), ...notes]
        : [op];
    }
    if (piece !== clip) return [{ ...cut.op, clipId: piece.id, splitBeat }, ...notes];
    return [isAt(splitBeat, cut.op.splitBeat) ? op : { ...cut.op, splitBeat }];
  });
}

/** The clip itself, or the piece of it in which others have left that place of its content. */
function pieceAt(
  live: EngineProjectSnapshot,
  clip: ClipRecord,
  position: number,
  { former, laterClips }: Pick<CutOptions, "former" | "laterClips">,
): ClipRecord {
  const { tempo } = live.project;
  const isNew = ({ id }: ClipRecord) =>
    former !== undefined && !findClip(former.confirmedSnapshot, id) && !findClip(former.workingSnapshot, id);
  let piece = clip;
  for (;;) {
    const end = piece.startBeat + piece.lengthBeats;
    if (originOf(piece, tempo) + position < end - AUDIO_CLIP_BEAT_EPSILON) return piece;
    const contentEnd = end - originOf(piece, tempo);
    // One without a length would go on from itself.
    const goesOn = (each: ClipRecord) =>
      each.asset?.assetId === clip.asset?.assetId &&
      isAt(contentStart(each, tempo), contentEnd) &&
      each.lengthBeats > AUDIO_CLIP_BEAT_EPSILON;
    const isBehind = (each: ClipRecord) => each.trackId === piece.trackId && isAt(each.startBeat, end);
    // They may have moved it since.
    const next =
      live.clips.find((each) => goesOn(each) && isBehind(each) && (laterClips.has(each.id) || isNew(each))) ??
      live.clips.find((each) => goesOn(each) && isNew(each) && each.ravoscript === clip.ravoscript);
    if (!next) return clip;
    piece = next;
  }
}

/**
 * The notes of others' piece, with those that were written in the clip here before it was cut, and still wait: others have cut
 * it without them.
 */
function withWaitingNotes(
  { project }: EngineProjectSnapshot,
  { ravoscript: theirs }: ClipRecord,
  own: ClipRecord,
  metadata: OperationMetadata | undefined,
  former: CutOptions["former"],
  sourceId: string,
): string {
  const meter = normalizeHistoryMeter(project.timeSignature);
  const mine = reencodeNotes(own.ravoscript, readNotesMade(metadata)?.meter.after ?? meter, meter);
  const shared = former && findClip(former.confirmedSnapshot, sourceId);
  const sharedMeter = normalizeHistoryMeter(former?.confirmedSnapshot.project.timeSignature);
  const known = new Set([theirs, reencodeNotes(shared?.ravoscript ?? "", sharedMeter, meter)].flatMap(linesOf));
  const base = linesOf(mine).filter((line) => known.has(line));
  return base.length === linesOf(mine).length ? theirs : mergeNotes(base.join("\n"), mine, theirs, meter);
}

/** Whether others have cut off the very same piece, wherever the clip lies by now. */
function isCutAlike(clip: ClipRecord, position: number, piece: ClipRecord, tempo: ProjectTempo): boolean {
  const splitBeat = originOf(clip, tempo) + position;
  const window = { ...clip, lengthBeats: lengthOf(clip, tempo) };
  const split = splitWindow(window, splitBeat, tempo, { minimumPieceBeats: 0 });
  if (!split.ok) return false;
  const own = { ...piece, ...split.right };
  return (
    isAt(contentStart(own, tempo), contentStart(piece, tempo)) &&
    isAt(own.lengthBeats, piece.lengthBeats) &&
    valuesEqual(soundSettings(own), soundSettings(piece))
  );
}

/** What is set of its sound besides the window. */
const soundSettings = ({ audioState }: ClipRecord) =>
  audioState ? { ...audioState, sourceStartSeconds: 0, sourceDurationSeconds: 0 } : null;

/** Others' piece becomes the entry's own one. */
function takeOver(piece: ClipRecord, { createdClipId, rightClipName }: Cut["op"]): readonly ProjectOperation[] {
  const own = { ...piece, id: createdClipId, name: rightClipName ?? piece.name };
  const ids = { tracks: [], clips: [createdClipId], automationLanes: [] };
  return [{ type: "clip.delete", clipId: piece.id }, ...recreateMissingOps({ tracks: [], clips: [own] }, ids)];
}

/** Whether others have moved a clip that is cut by the waiting operations, or a sound there lasts for other beats. */
export function mustMoveCuts(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const cutIds = new Set(listCuts(operations).map(({ sourceId }) => sourceId));
  return [...cutIds].some((id) => {
    const [earlier, clip] = [findClip(before, id), findClip(after, id)];
    if (!earlier || !clip) return false;
    const [formerTempo, tempo] = [before.project.tempo, after.project.tempo];
    return (clip.audioState && formerTempo !== tempo) || originOf(earlier, formerTempo) !== originOf(clip, tempo);
  });
}

function isSplit(op: ProjectOperation): op is OperationOf<"clip.split"> {
  return op.type === "clip.split";
}

/** Those of clips that lie where others have left them. */
function listCuts(ops: readonly ProjectOperation[]): Cut[] {
  const cuts: Cut[] = [];
  const placed = new Set<string>();
  const sources = new Map<string, string>();
  const derive = (clipId: string, from: string) => {
    if (placed.has(from)) placed.add(clipId);
    sources.set(clipId, sources.get(from) ?? from);
  };
  for (const op of ops) {
    if (isSplit(op)) {
      if (!placed.has(op.clipId)) cuts.push({ op, sourceId: sources.get(op.clipId) ?? op.clipId });
      derive(op.createdClipId, op.clipId);
    } else if (op.type === "clip.duplicate") {
      derive(op.newClipId, op.sourceClipId);
      if (op.startBeat !== undefined) placed.add(op.newClipId);
    } else if (op.type === "track.duplicate") {
      for (const [from, clipId] of Object.entries(op.clipIds)) derive(clipId, from);
    } else if (setsAny(op, PLACE_FIELDS)) {
      for (const { id } of targetsOf(op)) placed.add(id);
    }
  }
  return cuts;
}

const CONTENT_FIELDS = ["contentOffsetBeats", "asset", "audioState"] as const;
const PLACE_FIELDS = ["startBeat", ...CONTENT_FIELDS] as const;

/** Whether the operation places a clip that is there, or says what it shows of its notes or its sound. */
export const setsWindow = (op: ProjectOperation): boolean =>
  op.type !== "clip.duplicate" && setsAny(op, ["lengthBeats", ...PLACE_FIELDS]);

function setsAny(op: ProjectOperation, fields: readonly string[]): boolean {
  const values: object = op.type === "clip.update" ? op.patch : op;
  return fields.some((field) => field in values && values[field as keyof typeof values] !== undefined);
}

/** Where in its content a clip was cut, as the pieces tell that are left. */
function positionOf(
  op: OperationOf<"clip.split">,
  ops: readonly ProjectOperation[],
  pieces: Readonly<Record<string, ClipRecord>>,
  tempo: ProjectTempo,
): number | undefined {
  const isAsCut = (clipId: string, fields: readonly string[]) =>
    !ops.some((each) => setsAny(each, fields) && targetsOf(each).some(({ id }) => id === clipId));
  const right = pieces[op.createdClipId];
  if (right && isAsCut(right.id, CONTENT_FIELDS)) return contentStart(right, tempo);
  const left = pieces[op.clipId];
  const isLast = op === ops.findLast((each) => isSplit(each) && each.clipId === op.clipId);
  if (!left || !isLast || !isAsCut(left.id, ["lengthBeats", ...CONTENT_FIELDS])) return undefined;
  return contentStart(left, tempo) + lengthOf(left, tempo);
}

const isAt = (beat: number, other: number) => Math.abs(beat - other) < AUDIO_CLIP_BEAT_EPSILON;

/** A sound that was placed at another tempo has other beats now. */
const lengthOf = ({ audioState, lengthBeats }: ClipRecord, tempo: ProjectTempo) =>
  audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats;

/** The beat at which its content would begin. */
const originOf = (clip: ClipRecord, tempo: ProjectTempo) => clip.startBeat - contentStart(clip, tempo);

/** How far into its notes or its sound a clip begins, in beats. A reversed sound is counted from its end, below zero. */
function contentStart({ audioState, contentOffsetBeats }: ClipRecord, tempo: ProjectTempo): number {
  if (!audioState) return contentOffsetBeats;
  return audioState.reversed
    ? -secondsToAudioBeats(sourceWindowEnd(audioState), tempo)
    : secondsToAudioBeats(audioState.sourceStartSeconds, tempo);
}
